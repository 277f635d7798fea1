import type { CoreFeature } from '@providers/features';

export const AddonBlockStarredCoursesModule: CoreFeature = {
  handlers: {
    CoreBlockDelegate: {
      name: 'AddonBlockStarredCourses',
      blockName: 'starredcourses',
      getDisplayData: async () => ({
        title: 'addon.block_starredcourses.pluginname',
        class: 'addon-block-starredcourses',
        component: (await import('./component/starredcourses')).AddonBlockStarredCoursesComponent,
      }),
    },
  },
};
