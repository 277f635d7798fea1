import { type JSHandle, type Page, expect } from '@playwright/test';

/**
 * Gives a service of the application that runs in the page, for what no user can do. The optimised build has no class
 * names, so the service is found by a method that only it has.
 */
export function findService(page: Page, method: string): Promise<JSHandle> {
  return page.evaluateHandle(async (name) => {
    const main = [...document.scripts].find(({ src }) => /\/main-\w+\.js$/.test(src))!.src;
    const { application } = await import(main);
    const { injector } = await application;
    for (;;) {
      const service = [...injector.records.keys()].find((token) => token.prototype && name in token.prototype);
      if (service) {
        return injector.get(service);
      }
      // Its code may still be loading.
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  }, method);
}

/** Opens a course from the dashboard, also after a reload. */
export async function tapCourse(page: Page, name: string): Promise<void> {
  await page.getByRole('article').filter({ hasText: name }).getByRole('button', { name, exact: true }).first().click();
}

/** Opens a second tab, which takes the data, and goes on there with what was half-written. */
export async function continueInAnotherTab(page: Page): Promise<Page> {
  const second = await page.context().newPage();
  await second.goto(page.url());
  await second.getByRole('button', { name: 'Use it here' }).click();
  await second.getByRole('tab', { name: 'More' }).click();
  await second.getByRole('button', { name: 'Not sent yet' }).click();
  await second.getByRole('button', { name: 'Continue' }).click();

  return second;
}

/**
 * Comes back from another tab and types on at once: the letter comes as soon as the dialog has closed, and on a busy page
 * before anything is drawn.
 */
export async function useHereAndType(page: Page): Promise<void> {
  await page.locator('core-database-state dialog').evaluate((dialog: HTMLDialogElement) => {
    dialog.close = () => {
      delete (dialog as Partial<HTMLDialogElement>).close;
      dialog.close();
      queueMicrotask(() => document.execCommand('insertText', false, '?'));
    };
  });
  await page.getByRole('button', { name: 'Use it here' }).click();
}

/** Waits until the user could leave the page without being asked, because everything typed has been kept. */
export async function expectKept(page: Page): Promise<void> {
  await expect
    .poll(() => page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true }))))
    .toBe(true);
}

/** Waits until the device has stored a text, without doing anything that would store it. */
export async function expectStored(page: Page, text: string): Promise<void> {
  const sites = await findService(page, 'getSiteDb');
  await expect
    .poll(() =>
      sites.evaluate(async (service) => JSON.stringify(await (await service.getSiteDb()).getRecords('offline_work'))),
    )
    .toContain(text);
}

/** Waits until the device has stored an answer of the site, which some screens read in the background. */
export async function expectRead(page: Page, name: string): Promise<void> {
  const sites = await findService(page, 'getSiteDb');
  await expect
    .poll(() =>
      sites.evaluate(
        async (service, text) => (await service.getSiteDb()).countRecordsSelect('wscache', 'instr(id, ?)', [text]),
        name,
      ),
    )
    .toBeGreaterThan(0);
}
