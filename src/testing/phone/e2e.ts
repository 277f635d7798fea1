import { ANDROID_WWW } from '../../../tools/phone';
import { test } from '../e2e';
import { signInByHand } from '../sessions';
import { Phone } from './phone';

interface OnPhone {
  /** The application has just been installed on it. */
  phone: Phone;
  signInOnPhone(username?: string): Promise<void>;
  openCourseOnPhone(name: string): Promise<void>;
}

/** For tests of what a phone does differently. Everything else is quicker to test in a browser. */
export const phoneTest = test.extend<OnPhone>({
  phone: async ({ app }, use) => {
    const phone = await Phone.start(app, ANDROID_WWW);
    await use(phone);
    phone.dispose();
  },

  signInOnPhone: async ({ phone, site }, use) =>
    use(async (username = 'mina') => {
      await phone.open();
      await signInByHand(phone.page, site, username);
    }),

  openCourseOnPhone: async ({ phone, signInOnPhone }, use) =>
    use(async (name) => {
      await signInOnPhone();
      await phone.page.getByRole('article').getByRole('button', { name, exact: true }).first().click();
      await phone.page.locator('page-core-course-section').waitFor();
    }),
});
