import AxeBuilder from '@axe-core/playwright';
import { type Page, expect } from '@playwright/test';

/** Lets the automatic check of accessibility look at the screen as it is, in light and in dark. */
export async function expectAccessible(page: Page, name: string): Promise<void> {
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    await expect(page.locator('html.dark')).toHaveCount(colorScheme === 'dark' ? 1 : 0);
    await page.evaluate(settleColours);
    // Otherwise each check opens a page of its own, which takes longer than the check.
    const { violations } = await new AxeBuilder({ page }).setLegacyMode().analyze();
    const found = violations.flatMap(({ id, nodes }) =>
      nodes
        .filter(({ html }) => !isScrolledByTitle(id, html))
        .map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
    );

    expect.soft(found, `${name}, ${colorScheme}`).toEqual([]);
  }
}

/** The labels of fields fade into the other colours, also for users who want no movements. */
async function settleColours(): Promise<void> {
  const parts = Array.from(document.querySelectorAll('*'), ({ shadowRoot }) => shadowRoot ?? []).flat();
  const changes = [document, ...parts].flatMap((root) => root.getAnimations());
  // Some never end, such as those of a spinner.
  const short = changes.filter((change) => change instanceof CSSTransition);
  await Promise.allSettled(short.map(({ finished }) => finished));
}

/** A page without anything to press is scrolled with the keys from its title, where the focus is (`CorePageView`). */
function isScrolledByTitle(rule: string, html: string): boolean {
  return rule === 'scrollable-region-focusable' && html.includes('inner-scroll');
}
