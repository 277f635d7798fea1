import type { Page } from '@playwright/test';

declare global {
  /** How often the application has sent the browser through its history without having arrived. */
  var travels: number;
}

/**
 * The application shows a page some milliseconds before the browser has taken the step in its history. Nobody goes back
 * sooner than that, and neither do tests.
 */
export async function goBackOnceArrived(page: Page): Promise<void> {
  await page.addInitScript(() => {
    globalThis.travels = 0;
    const go = history.go.bind(history);
    history.go = (by) => {
      globalThis.travels++;
      const arrive = (): void => {
        removeEventListener('popstate', arrive, true);
        clearTimeout(timer);
        globalThis.travels--;
      };
      addEventListener('popstate', arrive, true);
      // The browser sends no event when it has no such entry.
      const timer = setTimeout(arrive, 500);
      go(by);
    };
  });
  const goBack = page.goBack.bind(page);
  page.goBack = async (options) => {
    await page.waitForFunction(() => !globalThis.travels);

    return goBack(options);
  };
}
