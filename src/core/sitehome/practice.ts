/*
 * Supplies the front page of the practice site: the answer that lists its lines, two sections with
 * texts, and a news forum. The answer looks the forum up in the world that `setup` has filled.
 */
import { definePractice } from '@site/practice';

import type {} from './server';

export default definePractice({
  functions: {
    // The last name is one that `isLinkOffered` doesn't know, so `getItems` has to drop it: six
    // names go in, five come out.
    core_sitehome_get_items: (_, { world }) => ({
      items: [
        'news',
        'enrolled-course-list',
        'all-course-list',
        'categories',
        'course-search',
        'a-later-version-knows-this',
      ],
      newsforumid: world.getModules('forum', [world.siteCourseId])[0]?.instance,
    }),
  },

  setup(world) {
    const home = world.getCourse(world.siteCourseId)!;
    home.sections = [
      {
        id: 100,
        section: 0,
        name: '',
        summary: '<p>Opening hours of the library: 8 to 18, Saturdays 10 to 14.</p>',
        modules: [],
      },
      {
        id: 101,
        section: 1,
        name: '',
        summary: `<h2>Welcome to ${world.siteName}</h2><p>Term ends on Friday. The <b>lab</b> stays open until noon.</p>`,
        modules: [],
      },
    ];
    world.addModule(home.id, 0, { modname: 'forum', name: 'Site news', description: '' });
  },
});
