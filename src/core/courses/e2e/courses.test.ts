/*
 * Drives the app in a browser against a simulated site, from enrolling to downloads, lost
 * connections, long lists, payment and touch. Each test signs in, some after preparing the site's
 * data through `site.world`; `site.faults` disturbs calls and `site.calls` records their names.
 * The helpers above the tests do steps that several of them share. Elements are mostly found by
 * role and visible name, so a changed text in the app can break a test.
 */
import type { Locator, Page } from '@playwright/test';

import { expect, test } from '../../../testing/e2e';
import { moveFinger } from '../../../testing/touch';

/**
 * Starts where the search button is in view, right after signIn for instance, and ends on whatever
 * the course's button in the results opens.
 */
async function openFromSearch(app: Page, text: string, name: string): Promise<void> {
  await app.getByRole('button', { name: 'Search courses' }).click();
  await app.getByPlaceholder('Search').fill(text);
  await app.getByPlaceholder('Search').press('Enter');
  await app.getByRole('button', { name }).click();
}

/** Reads a dialog and accepts it. */
async function accept(app: Page, text: string): Promise<void> {
  // The text picks the right dialog when another one may still be open.
  const dialog = app.getByRole('alertdialog').filter({ hasText: text });
  await dialog.getByRole('button', { name: 'OK' }).click();
  // Waiting until it is gone keeps the next call from pressing the button of a dialog that is
  // closing.
  await expect(dialog).toHaveCount(0);
}

/** The user's courses as a page of their own, which the front page leads to. */
async function openMyCourses(app: Page): Promise<Locator> {
  await app.getByRole('tab', { name: 'Site home' }).click();
  await app.getByRole('button', { name: 'My courses' }).click();

  return app.locator('page-core-courses-my-courses');
}

test('a user enrols with the key of a course, after a wrong one', async ({ app, site, signIn }) => {
  await signIn('omar');
  await openFromSearch(app, 'baltic', 'History of the Baltic');

  // An impatient user taps twice.
  await app.getByRole('button', { name: 'Enrol me' }).dblclick();
  // A second dialog from the double tap would make the locator ambiguous and fail the test here.
  await accept(app, 'Enrol in this course?');

  const key = app.getByLabel('Enrolment key');
  await key.fill('resin');
  await key.press('Enter');
  await expect(app.getByText('This is not the right key.')).toBeVisible();
  // The wrong key stays in the field, so that the user can correct it.
  await expect(key).toHaveValue('resin');
  await key.fill('amber');
  await key.press('Enter');

  await expect(app.getByRole('button', { name: 'Contents', exact: true })).toBeFocused();
  await expect(app.getByRole('button', { name: 'Contents', exact: true })).toBeInViewport();
  await expect(app.getByRole('button', { name: 'Enrol me' })).toHaveCount(0);
  // One call without a key, one with `resin` and one with `amber` make 3; a fourth could come from
  // the double tap.
  expect(site.calls.filter((name) => name === 'core_courses_create_self_enrolment')).toHaveLength(3);

  await app.getByRole('tab', { name: 'Dashboard' }).first().click();
  await expect(app.getByRole('button', { name: 'History of the Baltic', exact: true })).toBeVisible();
});

test('those who run a hidden course open it from the search', async ({ app, site, signIn }) => {
  // Set before signIn, so the app doesn't get to see the course as visible first.
  site.world.getCourse(21)!.visible = false;
  await signIn('jonas');
  await openFromSearch(app, 're', 'Life on coral reefs');
  await expect(app.locator('page-core-course-section')).toBeVisible();
});

test('a course opened from the search shows how far the user has come', async ({ app, signIn }) => {
  await signIn();
  await openFromSearch(app, 'thousand', 'Mathematics in a thousand steps');
  // Limited to the section page, since pages below it in the stack may hold progress bars too.
  await expect(app.locator('page-core-course-section').getByRole('progressbar')).toBeVisible();
});

test('whoever a teacher has just enrolled finds the way in', async ({ app, site, signIn }) => {
  await signIn();
  await expect(app.getByRole('button', { name: 'Cell biology', exact: true })).toBeVisible();
  // Happens on the site alone, after the app has already shown its list.
  site.world.enrol(site.world.getCourse(25)!, 'mina', 'student');
  // The list of a moment ago still counts for the screen that has asked for it.
  await app.waitForTimeout(4000);
  await openFromSearch(app, 'ethics', 'Ethics of research');
  await expect(app.getByRole('button', { name: 'Contents', exact: true })).toBeVisible();
  // By now the Contents button is there, so this count is taken from the loaded page and not from
  // an empty one.
  await expect(app.getByText("You can't enrol yourself")).toHaveCount(0);
  await app.getByRole('button', { name: 'Contents', exact: true }).click();
  await expect(app.locator('page-core-course-section')).toBeVisible();
});

test('somebody whom the site lets in without an enrolment finds the way in', async ({ app, site, signIn }) => {
  site.world.getCourse(25)!.guestAccess = true;
  await signIn();
  await openFromSearch(app, 'ethics', 'Ethics of research');
  await app.getByRole('button', { name: 'Contents', exact: true }).click();
  await expect(app.locator('page-core-course-section')).toBeVisible();
});

test('a full course and a lost connection say so, and the user can try again', async ({ app, site, signIn }) => {
  await signIn();
  await openFromSearch(app, 'laboratory', 'Laboratory practice for six');
  const enrol = async (): Promise<void> => {
    await app.getByRole('button', { name: 'Enrol me' }).click();
    await accept(app, 'Enrol in this course?');
  };

  // The first of three tries: the site answers, but refuses because no place is left.
  await enrol();
  await accept(app, 'This course is full.');

  // This fault applies to all calls, unlike the later one, which names a single call.
  site.faults.set('*', { kind: 'drop' });
  await enrol();
  await accept(app, "can't be reached");

  // The next time it breaks behind the site's back, which has done its part already.
  site.faults.clear();
  site.faults.set('core_courses_create_self_enrolment', { kind: 'lost' });
  // Leaves self enrolment on without the limit that caused the refusal above, so the site can now
  // do its part.
  site.world.getCourse(22)!.selfEnrolment = {};
  await enrol();
  await expect(app.getByRole('button', { name: 'Contents', exact: true })).toBeVisible();
});

test('starred and hidden courses stay so', async ({ app, signIn }) => {
  await signIn();
  let page = await openMyCourses(app);
  // A function, since `page` gets a new value after the reload and the locator has to follow it.
  const baltic = (): Locator => page.getByRole('article').filter({ hasText: 'History of the Baltic' });
  const choose = async (option: string): Promise<void> => {
    await baltic().getByRole('button', { name: 'Options for' }).click();
    await app.getByRole('button', { name: option }).click();
  };

  await choose('Star this course');
  await expect(baltic().getByRole('img', { name: 'Starred' })).toBeVisible();
  await choose('Hide from my lists');
  await expect(page.getByRole('button', { name: 'Hidden courses (1)' })).toBeVisible();
  // The card has left the visible list and the hidden courses are still folded away, so none is
  // found.
  await expect(baltic()).toHaveCount(0);

  // The reload drops what the app holds in memory, so the star and the hiding have to come from
  // what was saved.
  await app.reload();
  page = await openMyCourses(app);
  await page.getByRole('button', { name: 'Hidden courses (1)' }).click();
  await expect(baltic().getByRole('img', { name: 'Starred' })).toBeVisible();
  await choose('Show in my lists again');
  // A pattern without the number, so that a button with any count would be found.
  await expect(page.getByRole('button', { name: /Hidden courses/ })).toHaveCount(0);
  await expect(baltic()).toBeVisible();
});

test('a course is downloaded from its card and opened from it', async ({ app, context, signIn }) => {
  await signIn();
  const card = app.getByRole('article').filter({ hasText: 'History of the Baltic' });
  await card.getByRole('button', { name: 'Options for History of the Baltic' }).click();
  await app.getByRole('button', { name: 'Download course' }).click();
  // Going offline before the download is done would cut it short, so this waits for the mark.
  await expect(card.getByText('On this device')).toBeVisible();

  await context.setOffline(true);
  // The double tap must open the course just once: a single goBack below has to lead back to the
  // card.
  await card.getByRole('button', { name: 'History of the Baltic', exact: true }).dblclick();
  await app.locator('page-core-course-section').getByRole('tab', { name: 'Participants' }).click();
  await expect(app.locator('core-user-participants').getByRole('heading', { name: 'Ada Okafor' })).toBeVisible();
  await app.goBack();
  await expect(card).toBeVisible();
});

test('what was seen before is there without a connection, and the rest comes back with it', async ({
  app,
  context,
  signIn,
}) => {
  await signIn();
  await openFromSearch(app, 'reefs', 'Life on coral reefs');
  // Checked first, so that the disabled button below is an effect of the lost connection.
  await expect(app.getByRole('button', { name: 'Enrol me' })).toBeEnabled();

  await context.setOffline(true);
  await expect(app.getByRole('button', { name: 'Enrol me' })).toBeDisabled();
  await expect(app.getByText('You can enrol as soon as you have a connection.')).toBeVisible();
  await app.goBack();
  await app.getByPlaceholder('Search').fill('photo');
  await app.getByPlaceholder('Search').press('Enter');
  // The text `photo` hasn't been searched for in this test yet, so there is no earlier answer to
  // show.
  await accept(app, 'You need a connection to the internet for this.');
  await app.goBack();
  await expect(app.getByRole('button', { name: 'Cell biology', exact: true })).toBeVisible();

  // A fresh start without a connection, and a page that was never open before.
  await app.reload();
  await app.getByRole('button', { name: 'Search courses' }).click();
  // A quick hand is done before the next frame enables the button of the form.
  await app.getByPlaceholder('Search').focus();
  // `reefs` was searched for before the connection went, so its result has to be there again after
  // the reload.
  await app.keyboard.type('reefs');
  await app.keyboard.press('Enter');
  await app.getByRole('button', { name: 'Life on coral reefs' }).click();
  // Nothing is tapped after this: the page has to notice the connection by itself.
  await context.setOffline(false);
  await expect(app.getByRole('button', { name: 'Enrol me' })).toBeEnabled();
});

test('a user with 500 courses waits for nothing', async ({ app, signIn }) => {
  await signIn('vera');
  await expect(app.getByRole('button', { name: 'Algebra 1975', exact: true })).toBeVisible();

  const page = await openMyCourses(app);
  await page.getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Filter my courses' }).click();
  await expect(page.getByPlaceholder('Filter my courses')).toBeFocused();
  await app.keyboard.type('jazz 198');
  await expect(page.getByText('10 of 500 courses')).toBeVisible();
  // A grid starts with 9 cards, so the tenth needs it to go past its first batch.
  await expect(page.getByRole('article')).toHaveCount(10);
});

test('a course that is paid for in the browser is open when the user comes back', async ({ app, context, signIn }) => {
  await signIn();
  await openFromSearch(app, 'photo', 'Photography at night');
  // Listens before the tap, as the new page could open before a later listener is in place.
  // Awaiting the promise here would keep the tap from happening.
  const opened = context.waitForEvent('page');
  await app.getByRole('button', { name: 'Go to the payment' }).click();
  const payment = await opened;
  await payment.getByRole('button', { name: 'Pay' }).click();
  await payment.getByText('Thank you').waitFor();
  await payment.close();

  // The browser of the tests never takes the focus away from a page.
  await app.evaluate(() => dispatchEvent(new Event('focus')));
  await expect(app.getByRole('button', { name: 'Contents', exact: true })).toBeVisible();
});

test.describe('with a finger', () => {
  test.use({ hasTouch: true, isMobile: true });

  test('the dashboard is pulled down to load it again, and a ring in the middle says so', async ({
    app,
    site,
    signIn,
  }) => {
    await signIn();
    await expect(app.getByRole('button', { name: 'Cell biology', exact: true })).toBeVisible();
    // What comes late stands above the courses, which keep their place.
    const scrollUp = (): Promise<boolean> =>
      app.evaluate(async () => {
        // Several pages can be in the document at once, so all of their contents go to the top.
        const contents = [...document.querySelectorAll('ion-content')];
        await Promise.all(contents.map((content) => content.scrollToTop(0)));
        // Leaves time for late blocks to move the content once more before it is measured.
        await new Promise((resolve) => setTimeout(resolve, 500));
        const parts = await Promise.all(contents.map((content) => content.getScrollElement()));

        return parts.every(({ scrollTop }) => !scrollTop);
      });
    // Repeated until the contents are still at the top after the wait, since a pull from further
    // down would scroll instead of loading again.
    await expect.poll(scrollUp).toBe(true);
    // The delay keeps the ring in view long enough to be measured.
    site.faults.set('*', { kind: 'late', ms: 1500 });
    // Empties the list in place, so that the last check doesn't find a call from before the pull.
    site.calls.length = 0;
    await moveFinger(app, 300, 560);
    const ring = (await app.locator('.refresher-refreshing-icon').filter({ visible: true }).boundingBox())!;
    // With 0 digits toBeCloseTo allows less than half a pixel to either side of 195.
    expect(ring.x + ring.width / 2).toBeCloseTo(195, 0);
    await expect(app.locator('.refresher-refreshing-icon').filter({ visible: true })).toHaveCount(0);
    // The ring alone could turn without a request; this shows that the blocks were asked for
    // again.
    expect(site.calls).toContain('core_courses_get_dashboard_blocks');
  });
});
