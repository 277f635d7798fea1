/*
 * Adds an e-mail output plugin to the practice world, with one handler for
 * AddonMessageOutputDelegate. The handler names the method address, which answers with a template
 * and the data that the template needs.
 */
import { addPlugin } from '@core/siteplugins/practice/plugins';
import { inLanguages } from '@core/siteplugins/practice/texts';
import { definePractice } from '@site/practice';

/** The site's e-mails have settings of their own. */
export default definePractice({
  content(world) {
    addPlugin(world, {
      component: 'message_email',
      addon: 'email',
      version: 1,
      lang: inLanguages({
        pluginname: ['E-mail address', 'E-Mail-Adresse', 'البريد الإلكتروني'],
        goesto: ['E-mails go to {{$a}}.', 'E-Mails gehen an {{$a}}.', 'تُرسل الرسائل إلى {{$a}}.'],
      }),
      handlers: {
        output: { delegate: 'AddonMessageOutputDelegate', method: 'address', displaydata: { icon: 'mail' } },
      },
      methods: {
        // The user's address travels beside the markup and not in it: the template reads it from
        // otherData and hands it to the translation as $a.
        address: (_args, { user }) => ({
          templates: [
            { html: `<p class="core-padding">{{ 'plugin.email.goesto' | translate: { $a: otherData.email } }}</p>` },
          ],
          otherdata: { email: user.email },
        }),
      },
    });
  },
});
