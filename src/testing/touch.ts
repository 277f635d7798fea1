import type { Page } from '@playwright/test';

/** Moves a finger straight over the screen, from one height to another, as pull-to-refresh wants it. */
export async function moveFinger(app: Page, from: number, to: number, x = 200): Promise<void> {
  const screen = await app.context().newCDPSession(app);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...ys: number[]) =>
    screen.send('Input.dispatchTouchEvent', { type, touchPoints: ys.map((y) => ({ x, y })) });
  const step = from < to ? 20 : -20;

  await touch('touchStart', from);
  for (let y = from + step; step > 0 ? y <= to : y >= to; y += step) {
    await touch('touchMove', y);
  }
  await touch('touchEnd');
  await screen.detach();
}
