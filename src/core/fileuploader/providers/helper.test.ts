// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';

import { File as DeviceFiles } from '@platform/plugins';
import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreFileProvider } from '@providers/file';

import { CoreFileUploaderHelperProvider } from './helper';
import { type CoreChosenFile, CoreFileSources } from './sources';

function createHelper(chosen: CoreChosenFile) {
  const sources = { getAvailable: async () => [{ choose: async () => chosen }] };
  const services = createServices([{ provide: CoreFileSources, useValue: sources }]);
  useKeysAsTexts(services);

  return { services, helper: services.get(CoreFileUploaderHelperProvider) };
}

it('a picture of an album gets a name that programs understand', async () => {
  const { helper, services } = createHelper({ url: 'content://media/image%3A1234' });
  const files = services.get(CoreFileProvider);
  const album = await files.writeFile('album/1234', 'picture');
  vi.spyOn(services.get(DeviceFiles), 'resolveLocalFilesystemUrl').mockResolvedValueOnce(
    Object.assign(album, {
      name: 'image:1234',
      file: (done: (file: unknown) => void) => done({ size: 7, type: 'image/jpeg' }),
    }),
  );

  const copy = await helper.chooseFile(-1, ['image/jpeg']);
  expect(copy.name).toBe('image-1234.jpg');
  expect(await files.readFile(copy.fullPath!)).toBe('picture');
});

it('a name that is too long for a file system keeps its extension', async () => {
  const { helper } = createHelper(new File(['text'], `${'ن'.repeat(200)}.txt`));
  expect((await helper.chooseFile(-1)).name).toBe(`${'ن'.repeat(98)}.txt`);
});

it.each([
  ['too large', 5, [], 'core.fileuploader.maxbytesfile'],
  ['of another type', -1, ['image/*'], 'core.fileuploader.invalidfiletype'],
])('a file that is %s is refused', async (_, maxSize, mimetypes, message) => {
  const { helper } = createHelper(new File(['a long text'], 'notes.txt', { type: 'text/plain' }));
  await expect(helper.chooseFile(maxSize, mimetypes)).rejects.toThrow(message);
});
