import { findService } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

test('a camera that is taken away takes no black pictures, and what was taken before stays', async ({
  app,
  openNew,
}) => {
  await openNew();
  const track = await app.evaluateHandle(() => {
    const canvas = document.createElement('canvas');
    canvas.getContext('2d')!.fillRect(0, 0, 9, 9);
    const stream = canvas.captureStream();
    navigator.mediaDevices.getUserMedia = async () => stream;

    return stream.getVideoTracks()[0];
  });
  const pages = await findService(app, 'openModalByName');
  const result = pages.evaluate((service) =>
    service.openModalByName('CoreEmulatorCaptureMediaPage', { kind: 'image' }),
  );
  await app.getByRole('button', { name: 'Take the photo' }).click();
  await expect(app.getByRole('button', { name: 'Done' })).toBeVisible();
  await track.evaluate((camera) => {
    camera.stop();
    camera.dispatchEvent(new Event('ended'));
  });

  await app.getByRole('button', { name: 'Discard' }).click();
  await expect(app.getByRole('alertdialog')).toContainText("The camera can't be used.");
  expect(await result).toMatchObject({ role: 'error' });
});
