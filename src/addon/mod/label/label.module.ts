import type { CoreFeature } from '@providers/features';

/** Labels are texts between the activities of a course. They stand there to be read and open nothing. */
export const AddonModLabelModule: CoreFeature = {
  handlers: {
    CoreCourseModuleDelegate: {
      name: 'AddonModLabel',
      modName: 'label',
      getData: ({ description, name }) => ({ title: description || name, class: 'core-mod-label' }),
    },
  },
};
