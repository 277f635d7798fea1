/*
 * Offers the block that a site calls timeline, but only where the web service for action events
 * exists, and imports its component when the display data is asked for.
 */
import type { CoreFeature } from '@providers/features';

export const AddonBlockTimelineModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockTimeline',
      blockName: 'timeline',
      isEnabled: (site) => site.wsAvailable('core_calendar_get_action_events'),
      getDisplayData: async () => ({
        title: 'addon.block_timeline.pluginname',
        class: 'addon-block-timeline',
        component: (await import('./component/timeline')).AddonBlockTimelineComponent,
      }),
    },
  },
};
