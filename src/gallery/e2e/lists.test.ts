import { expect, galleryTest as test } from '../../testing/e2e';

test('a list loads each page once, waits for the user after an error, and can be searched', async ({ app, open }) => {
  await open('Lists');
  const people = app.locator('ion-item').filter({ hasText: /^Person/ });
  const end = () => app.locator('core-infinite-loading').scrollIntoViewIfNeeded();

  await expect(people).toHaveCount(20);
  await end();
  await expect(people).toHaveCount(40);
  await end();
  const again = app.getByRole('button', { name: 'Try again' });
  await expect(again).toBeVisible();
  await again.dblclick();
  await expect(people).toHaveCount(60);
  await end();
  await expect(people).toHaveCount(70);
  await expect(people).toHaveText(Array.from({ length: 70 }, (_, index) => `Person ${index + 1}`));
  await expect(app.getByRole('button', { name: /Load more|Try again/ })).toHaveCount(0);

  const field = app.getByRole('searchbox', { name: 'Name' });
  const clear = app.getByRole('button', { name: 'Clear the search' });
  await expect(clear).toBeHidden();
  await field.fill('a ');
  await expect(clear).toBeDisabled();
  await field.press('Enter');
  await expect(people).toHaveCount(70);
  await field.fill('Ada ');
  await field.press('Enter');
  await expect(app.getByText('Nobody is called Ada', { exact: true })).toBeVisible();
  await app.getByRole('button', { name: 'Clear the search' }).click();
  await expect(field).toHaveValue('');
  await expect(people.first()).toBeVisible();
});

test('ten thousand rows open at once and follow the user to the end', async ({ app, signIn }) => {
  await signIn();
  const button = app.getByRole('button', { name: 'Long list' });
  const first = app.getByText('Person 1', { exact: true });
  // Nothing covers it any more.
  await button.click({ trial: true });
  await button.press('Enter');
  await expect(app.getByRole('heading', { name: 'Long list' })).toBeFocused();
  await expect(first).toBeInViewport();
  await app.keyboard.press('PageDown');
  await expect(first).not.toBeInViewport();
  await app.keyboard.press('Home');
  await expect(first).toBeInViewport();
  await app.goBack();

  // As soon as the first one can be seen.
  const drawn = await button.evaluate(async (element: HTMLElement) => {
    element.click();
    while (!document.querySelector('page-gallery-long-list ion-item')?.getClientRects().length) {
      await new Promise(requestAnimationFrame);
    }

    return document.querySelectorAll('page-gallery-long-list ion-item').length;
  });
  expect(drawn).toBeLessThan(100);

  const list = app.locator('page-gallery-long-list ion-item');
  await app
    .locator('page-gallery-long-list ion-content')
    .evaluate((element: HTMLIonContentElement) => element.scrollToBottom());
  await expect(app.getByText('Person 10000', { exact: true })).toBeVisible();
  expect(await list.count()).toBeLessThan(100);
});

test('whoever scrolls in a list that is read again in that moment sees what they have scrolled to', async ({
  app,
  open,
}) => {
  await open('Long list');
  // Where all rows are equally high, no wrong guess moves the screen.
  await app.addStyleTag({ content: 'page-gallery-long-list p { display: none }' });
  const person = (number: number) => app.getByText(`Person ${number}`, { exact: true });
  const content = app.locator('page-gallery-long-list ion-content');

  // The last rows are built, but don't count yet.
  await content.evaluate(async (element: HTMLIonContentElement) => {
    const scroller = await element.getScrollElement();
    const bringUp = (): void => {
      const rows = [...element.querySelectorAll('ion-item')];
      rows.find((row) => row.textContent!.includes('Person 9990'))!.click();
    };
    scroller.addEventListener('scroll', bringUp, { once: true });
    scroller.scrollTop = scroller.scrollHeight;
  });
  await expect(person(9989)).toBeInViewport();
  await expect(person(9990)).not.toBeAttached();
  await expect(person(10000)).toBeInViewport();

  // The list hasn't heard yet that it was scrolled.
  await content.evaluate(async (element: HTMLIonContentElement) => {
    const scroller = await element.getScrollElement();
    scroller.scrollTop -= scroller.clientHeight;
    element.querySelector('ion-item')!.click();
  });
  await expect(person(9985)).toBeInViewport();
  await expect(person(10000)).not.toBeInViewport();

  // The list is as high as before a jump, so nothing has told it how high the rows there are.
  await content.evaluate(async (element: HTMLIonContentElement) => {
    const scroller = await element.getScrollElement();
    scroller.scrollTop = scroller.scrollHeight / 2;
  });
  await expect(person(5005)).toBeInViewport();
  const { y } = (await person(5005).boundingBox())!;
  await content.evaluate((element) => [...element.querySelectorAll('ion-item')].at(-1)!.click());
  expect(Math.abs((await person(5005).boundingBox())!.y - y)).toBeLessThan(2);
});

test('what plays in a long list is heard while the user scrolls on', async ({ app, open }) => {
  await open('Long list');
  const row = app.locator('page-gallery-long-list ion-item', { hasText: /^Person 2$/ });
  const isPlaying = () => app.evaluate(() => !document.querySelector('video')?.paused);
  const scroll = (share: number) =>
    app.locator('page-gallery-long-list ion-content').evaluate(async (content: HTMLIonContentElement, part) => {
      const scroller = await content.getScrollElement();
      scroller.scrollTop = part * scroller.scrollHeight;
    }, share);
  await row.evaluate((element) => {
    const film = document.createElement('video');
    film.muted = true;
    film.srcObject = document.createElement('canvas').captureStream();
    element.append(film);
    // It has no end, and no picture either.
    void film.play().catch(() => undefined);
    // Being taken out of the page would stop it.
    film.addEventListener('pause', () => film.remove());
  });

  for (const share of [0.5, 1, 0]) {
    await scroll(share);
    await expect(row).toBeVisible({ visible: !share });
    expect(await isPlaying()).toBe(true);
  }
  await expect(row).toBeInViewport();
  await expect(app.locator('page-gallery-long-list ion-item').nth(1)).toHaveText('Person 2');
});
