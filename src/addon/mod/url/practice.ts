import { definePractice, enterModule } from '@site/practice';

import type { AddonModUrlRecord } from './server';

export default definePractice({
  functions: {
    mod_url_get_url: ({ cmid }, context) => {
      const { module, course } = enterModule(cmid, context);
      const { externalurl, ...data } = module.data as Partial<AddonModUrlRecord>;

      return {
        url: {
          id: module.instance,
          cmid: module.id,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
          displaydescription: true,
          ...data,
          externalurl: externalurl!.replace('@@SITE@@', context.site.url),
        },
      };
    },
  },

  content(world) {
    const { id } = world.shareCourse({ fullname: 'A shelf for everything' });
    const add = (name: string, data: Partial<AddonModUrlRecord>, description?: string): void => {
      world.addModule(id, 0, { modname: 'url', name, description, data });
    };
    const film = 'shelf/gulls.svg';
    world.addFile(
      film,
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 120"><rect width="320" height="120" fill="#bfe3ee"/><path d="M60 60q20-30 40 0q20-30 40 0M170 40q15-22 30 0q15-22 30 0" fill="none" stroke="#234" stroke-width="6"/></svg>',
      'image/svg+xml',
      { isPublic: true },
    );
    add(
      'Tide tables',
      { externalurl: 'https://example.org/tides?harbour=Bergen&days=7' },
      '<p>For the week of the trip.</p>',
    );
    add('Gulls', { externalurl: `@@SITE@@/pluginfile/${film}`, display: 'embed' });
    add('A page that wants no frame', { externalurl: 'https://example.org/', display: 'frame', refusesframes: true });
    add('The school in the web', { externalurl: '@@SITE@@/tides', display: 'frame' });
  },
});
