import { expect, test } from 'vitest';

import { AddonModChatModule } from '@addon/mod/chat/chat.module';
import { AddonModChatPrefetchHandler } from '@addon/mod/chat/providers/prefetch-handler';
import { AddonModFeedbackModule } from '@addon/mod/feedback/feedback.module';
import { AddonModFeedbackPrefetchHandler } from '@addon/mod/feedback/providers/prefetch-handler';
import type { CoreCourseModuleBasePrefetchHandler } from '@core/course/classes/module-prefetch-handler';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../testing/services';

test.each([
  ['chat', AddonModChatModule, AddonModChatPrefetchHandler, 'mod_chat_get_sessions'],
  ['feedback', AddonModFeedbackModule, AddonModFeedbackPrefetchHandler, 'mod_feedback_get_analysis'],
] as const)(
  'who is in no group takes a %s with separate groups along, without what the groups have said',
  async (modname, feature, handler, refused) => {
    const site = await PracticeSite.start({ content: [`addon/mod/${modname}`] });
    const services = createServices();
    services.get(CoreFeaturesProvider).add([feature]);
    const sites = services.get(CoreSitesProvider);
    const module = site.world.getModules(modname)[0];
    site.world.getModule(module.id)!.module.groupmode = 1;
    // An assistant may read what others have said, within a group.
    const { siteUrl, token } = await sites.getUserToken(site.url, 'jonas', 'practice');
    const siteId = await sites.newSite(siteUrl, token);

    await services
      .get<CoreCourseModuleBasePrefetchHandler>(handler)
      .prefetch(module as any, module.course, true, undefined, siteId);

    expect(site.calls).toContain(refused);
    await site.stop();
  },
);
