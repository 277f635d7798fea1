import { expect, test } from '../../../testing/e2e';

test.beforeEach(async ({ app, site, openNew }) => {
  await openNew();
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
});

test('a person registers, after the site has refused a name and a password', async ({ app, site }) => {
  site.publicConfig['recaptchapublickey'] = 'key';
  // An answer is good for one attempt.
  const proveToBeHuman = async (): Promise<void> => {
    await app.getByRole('button', { name: 'Open', exact: true }).click();
    await app.frameLocator('core-recaptcha-modal iframe').getByLabel('I am human').click();
    await expect(app.locator('core-recaptcha-modal')).toHaveCount(0);
  };

  await app.getByRole('button', { name: 'Create an account' }).click();
  // The page below has fields of the same names.
  const page = app.locator('page-core-login-email-signup');
  await app.getByLabel('How old are you?').fill('17.9');
  await app.getByLabel('Which country').selectOption('BR');
  await app.getByRole('button', { name: 'Go on' }).click();

  await app.getByRole('button', { name: 'Create my account' }).click();
  await expect(app.getByText('Enter your user name.')).toBeVisible();

  await page.getByLabel('User name').fill(' Mina ');
  await page.getByRole('textbox', { name: 'Password' }).fill('practice');
  await app.getByLabel('E-mail address', { exact: false }).first().fill('nova@example.org');
  await app.getByLabel('E-mail address (again)').fill('Nova@example.org');
  await expect(app.getByText('The two addresses are not the same.')).toBeVisible();
  await app.getByLabel('E-mail address (again)').fill('nova@example.org');
  await app.getByLabel('First name').fill('<b>Nova</b>');
  await app.getByLabel('Last name').fill('Lima');
  await app.getByLabel('Student number').fill('1234');
  await app.getByLabel('House').selectOption('Birch');
  await app.getByLabel('Birthday').fill('2007-02-03');
  await app.getByLabel('I agree').check();
  await expect(app.getByLabel('Country')).toHaveValue('BR');

  const create = app.getByRole('button', { name: 'Create my account' });
  await create.click();
  await expect(app.getByText('Some fields are missing')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await proveToBeHuman();
  await create.click();
  await expect(app.getByText('This user name is taken.')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await page.getByLabel('User name').fill(' Nova ');
  await proveToBeHuman();
  await create.click();
  await expect(app.getByText('The password needs at least')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await page.getByRole('textbox', { name: 'Password' }).fill('practice1');
  await proveToBeHuman();
  // The browser sends the form again by itself, which must not make the new name a taken one.
  site.faults.set('auth_email_signup_user', { kind: 'lost' });
  await create.dblclick();

  await expect(app.getByText('nova@example.org')).toBeVisible();
  expect(site.calls.filter((name) => name === 'auth_email_signup_user')).toHaveLength(4);
  expect(site.world.getUser('nova')).toMatchObject({
    firstname: 'Nova',
    country: 'BR',
    customprofilefields: [
      { type: 'text', name: 'profile_field_studentnumber', value: '1234' },
      { type: 'menu', name: 'profile_field_house', value: 'Birch' },
      { type: 'datetime', name: 'profile_field_birthday', value: Date.UTC(2007, 1, 3, 12) / 1000 },
      { type: 'checkbox', name: 'profile_field_news', value: '1' },
      { type: 'textarea', name: 'profile_field_about', value: '' },
    ],
  });
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await expect(app.getByPlaceholder('User name')).toBeVisible();
});

test('a minor learns whom to ask', async ({ app }) => {
  await app.getByRole('button', { name: 'Create an account' }).dblclick();
  await expect(app.locator('page-core-login-email-signup')).toHaveCount(1);
  // The page below has fields of the same names.
  const page = app.locator('page-core-login-email-signup');
  await app.getByLabel('How old are you?').fill('12');
  await app.getByLabel('Which country').selectOption('BR');
  await app.getByRole('button', { name: 'Go on' }).click();
  await expect(app.getByText('office@example.org')).toBeVisible();
  await expect(page.getByLabel('User name')).toHaveCount(0);
});

test('a forgotten password is asked for by name or by address', async ({ app }) => {
  await app.getByPlaceholder('User name').fill('jonas');
  await app.getByRole('button', { name: 'Forgotten' }).click();
  const page = app.locator('page-core-login-forgotten-password');
  const field = page.getByRole('textbox', { name: 'User name' });
  await expect(field).toHaveValue('jonas');
  await app.getByRole('button', { name: 'Search' }).click();
  await expect(app.getByText('Your account has no e-mail address.')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();

  await app.getByLabel('E-mail address').check();
  await app.getByRole('textbox', { name: 'E-mail address' }).fill('mina@example.org');
  await app.getByRole('button', { name: 'Search' }).click();
  await expect(app.getByText('If the site knows you')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await expect(app.getByPlaceholder('Password')).toBeVisible();
});
