import { expect, test } from '../../testing/e2e';

test('the page runs nothing but its files', async ({ app, signIn }) => {
  await signIn();
  const ran = await app.evaluate(async () => {
    const attempts = window as unknown as Record<string, boolean>;
    document.body.insertAdjacentHTML('beforeend', '<img src="data:," onerror="handler = true">');
    document.body.append(Object.assign(document.createElement('script'), { text: 'inline = true' }));
    await new Promise((resolve) => setTimeout(resolve, 200));
    // Only now, since what a test runs by itself may do more.
    try {
      attempts['made'] = new Function('return true')();
    } catch {}

    return ['handler', 'inline', 'made'].filter((name) => attempts[name]);
  });

  expect(ran).toEqual([]);
});

test('no other page can show the application inside itself', async ({ app, address, site }) => {
  await app.goto(site.url);
  const loaded = await app.evaluate(
    (src) =>
      new Promise<string>((resolve) => {
        const frame = document.createElement('iframe');
        frame.onload = () => resolve('loaded');
        frame.src = src;
        document.body.append(frame);
      }),
    address,
  );

  expect(loaded).toBe('loaded');
  // In its place stands the browser's own error.
  expect(app.frames().map((frame) => frame.url())).toEqual([
    expect.stringContaining(site.url),
    'chrome-error://chromewebdata/',
  ]);
});
