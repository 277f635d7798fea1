import AxeBuilder from '@axe-core/playwright';
import { type Page, expect } from '@playwright/test';

/** Lets the automatic check of accessibility look at the screen as it is, in light and in dark. */
export async function expectAccessible(page: Page, name: string): Promise<void> {
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    await expect(page.locator('html.dark')).toHaveCount(colorScheme === 'dark' ? 1 : 0);
    const { violations } = await new AxeBuilder({ page }).analyze();
    const found = violations.flatMap(({ id, nodes }) =>
      nodes
        .filter(({ html }) => !isScrolledByTitle(id, html))
        .map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
    );

    expect.soft(found, `${name}, ${colorScheme}`).toEqual([]);
  }
}

/** A page without anything to press is scrolled with the keys from its title, where the focus is (`CorePageView`). */
function isScrolledByTitle(rule: string, html: string): boolean {
  return rule === 'scrollable-region-focusable' && html.includes('inner-scroll');
}
