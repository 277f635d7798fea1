import { isDevice } from './environment';

/** The bar with the clock lies outside the page, and should look as if it belonged to it. */
export function paintStatusBar(): void {
  if (!isDevice()) {
    return;
  }
  const color = getComputedStyle(document.documentElement).getPropertyValue('--page');
  const bar = window.statusbar as { setBackgroundColor?(color: string): void };
  if (bar?.setBackgroundColor) {
    bar.setBackgroundColor(color);
  } else {
    // iOS looks into the page.
    document.querySelector('meta[name="theme-color"]')?.remove();
    document.head.append(Object.assign(document.createElement('meta'), { name: 'theme-color', content: color }));
  }
}
