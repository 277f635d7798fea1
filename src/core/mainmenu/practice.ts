import { definePractice } from '@site/practice';

import { page } from '../login/practice';

/** Pages to which the more page leads. */
export default definePractice({
  pages: {
    '/': (_, response, { world }) =>
      page(response, world.siteName, '<p>Welcome to our school. Your courses wait for you in the app.</p>'),

    '/help': (_, response) =>
      page(
        response,
        'Help',
        '<h2>My course is missing</h2><p>Ask your teacher to enrol you.</p><h2>I have forgotten my password</h2><p>The login page sends you a new one.</p>',
      ),

    '/hours': (_, response) =>
      page(
        response,
        'Opening hours',
        '<p>Library: Monday to Friday, 8:00 to 18:00</p><p>Office: Monday to Thursday, 9:00 to 12:00</p>',
      ),

    '/lunch': (_, response) => page(response, 'Lunch', '<p>Today: lentil soup, bread and an apple</p>'),
  },
});
