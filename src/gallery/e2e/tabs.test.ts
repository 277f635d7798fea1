import { expect, galleryTest as test } from '../../testing/e2e';
import { moveFinger } from '../../testing/touch';

test('tabs build what is opened, keep it, and follow the tabs that come and go', async ({ app, open }) => {
  await open('Tabs');
  const labels = app.getByRole('tablist').last().getByRole('tab');
  const tab = (name: string) => app.getByRole('tab', { name, exact: true });

  // The first one has no label, so the next one is open.
  await expect(tab('Contents')).toHaveAttribute('aria-selected', 'true');
  await expect(labels).toHaveText(['Contents', /Participants\s*3/, 'Closed', 'Competencies and learning plans']);
  await app.getByRole('textbox', { name: 'Note' }).fill('half a thought');
  await app.getByText('Line 2', { exact: true }).click();
  await app.keyboard.press('End');
  await expect(app.getByText('Line 60', { exact: true })).toBeInViewport();

  await tab('Participants').click();
  await expect(app.getByText('Everybody in the course')).toBeVisible();
  await app.keyboard.press('Tab');
  await app.keyboard.press('End');
  await expect(app.getByText('Participant 60', { exact: true })).toBeInViewport();
  await expect(app.getByRole('textbox', { name: 'Note' })).toBeHidden();
  await tab('Closed').click({ force: true });
  await expect(app.getByText('Everybody in the course')).toBeVisible();
  await expect(app.getByText('Never built')).toHaveCount(0);

  // By keyboard, to a tab that lies beyond the end of the bar.
  await tab('Participants').focus();
  await app.keyboard.press('ArrowRight');
  await expect(tab('Competencies and learning plans')).toBeFocused();
  await app.keyboard.press('Enter');
  await app.getByRole('button', { name: 'Switch grades' }).click();
  await expect(labels).toHaveText(['Contents', /Participants/, 'Grades', 'Closed', 'Competencies and learning plans']);

  await tab('Contents').click();
  await expect(app.getByRole('textbox', { name: 'Note' })).toHaveValue('half a thought');
  await expect(app.getByText('changed 4 times')).toBeVisible();
});

test('the main menu shows its tabs by name to those who cannot see the icons', async ({ app, signIn }) => {
  await signIn();
  const menu = app.getByRole('navigation', { name: 'Main menu' });

  await expect(menu.getByRole('tab')).toHaveCount(3);
  await expect(menu.getByRole('tab', { name: 'Notes' })).toHaveAccessibleDescription('2');
  await menu.getByRole('tab', { name: 'Gallery' }).focus();
  await app.keyboard.press('ArrowRight');
  await app.keyboard.press('ArrowRight');
  await app.keyboard.press('Space');
  await expect(menu.getByRole('tab', { name: 'More' })).toHaveAttribute('aria-selected', 'true');
  await expect(app.getByRole('heading', { name: 'More' })).toBeVisible();
  await app.goBack();
  await expect(app.getByRole('heading', { name: 'Gallery' })).toBeVisible();
  await expect(menu.getByRole('tab', { name: 'Gallery' })).toBeFocused();
});

test('a tab that loses its button to the keyboard of a tablet keeps what is being typed in it', async ({
  app,
  signIn,
}) => {
  await app.setViewportSize({ width: 1024, height: 768 });
  await signIn();
  const button = app.getByRole('tab', { name: 'Notes' });
  await button.click();
  await app.getByLabel('Reply').fill('Half a sentence');

  await app.setViewportSize({ width: 1024, height: 150 });
  await expect(button).toBeHidden();
  await expect(app.getByLabel('Reply')).toHaveValue('Half a sentence');
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByRole('button', { name: 'Notes' })).toBeAttached();
  await app.goBack();

  await app.setViewportSize({ width: 1024, height: 768 });
  await expect(button).toHaveAttribute('aria-selected', 'true');
  await expect(app.getByLabel('Reply')).toHaveValue('Half a sentence');
});

test.describe('tabs inside a page', () => {
  test.use({ hasTouch: true, isMobile: true });

  test('scroll by themselves: lists build what is seen, and a finger refreshes at the top only', async ({
    app,
    open,
  }) => {
    await open('Tabs in a page');
    const tab = (name: string) => app.getByRole('tab', { name, exact: true }).click();
    const people = app.locator('ion-item').filter({ hasText: /^Person/ });
    const posts = app.locator('ion-item').filter({ hasText: /^Post/ });
    const refreshed = (times: number) => expect(app.getByText(`Refreshed ${times} times`)).toBeVisible();

    await expect(people.first()).toBeVisible();
    expect(await people.count()).toBeLessThan(150);

    await moveFinger(app, 700, 300);
    await expect(people.first()).not.toBeInViewport();
    await moveFinger(app, 400, 440);
    await refreshed(0);
    await moveFinger(app, 300, 800);
    await expect(people.first()).toBeInViewport();
    await refreshed(0);
    await moveFinger(app, 400, 780);
    await refreshed(1);

    await tab('Posts');
    await expect(posts.first()).toBeVisible();
    const before = await posts.count();
    expect(before).toBeLessThan(100);
    await posts.last().scrollIntoViewIfNeeded();
    await expect.poll(() => posts.count()).toBeGreaterThan(before);
  });

  test('hold a list with its entries beside it', async ({ app, open }) => {
    await open('Tabs in a page');
    await app.getByRole('tab', { name: 'Discussions' }).click();
    await app.getByRole('button', { name: 'Discussion 3' }).click();
    await expect(app.getByRole('heading', { name: 'About Discussion 3' })).toBeVisible();
    await expect(app.getByRole('button', { name: 'Discussion 3' })).toBeHidden();
    await app.goBack();

    await app.setViewportSize({ width: 1280, height: 800 });
    await app.getByRole('button', { name: 'Discussion 2' }).click();
    await expect(app.getByRole('heading', { name: 'About Discussion 2' })).toBeVisible();
    await expect(app.getByRole('button', { name: 'Discussion 3' })).toBeVisible();
    await expect(app.getByRole('button', { name: 'Refresh' })).toHaveCount(1);
  });
});
