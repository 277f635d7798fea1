/*
 * Answers the request for a course's blocks with fixed records, chosen by course alone, so that
 * tests know what to expect.
 */
import { definePractice } from '@site/practice';

import type {} from './server';

/** The blocks that stand beside the practice site's courses. */
export default definePractice({
  functions: {
    // The site's own course gets five blocks, course 2 a single one and any other an empty list.
    // Only the notice carries its contents; the others are just a name and an instance.
    core_block_get_course_blocks: ({ courseid }, { world }) => ({
      blocks:
        courseid === world.siteCourseId
          ? [
              { name: 'site_main_menu', visible: true, instanceid: 81 },
              { name: 'activity_modules', visible: true, instanceid: 82 },
              // Types that the application doesn't know take no room.
              { name: 'weather', visible: true, instanceid: 83 },
              { name: 'lab', visible: true, instanceid: 85 },
              {
                name: 'notice',
                visible: true,
                instanceid: 86,
                contents: { title: 'Notice', content: '<p>Bring <b>boots</b> on Friday.</p>' },
              },
            ]
          : courseid === 2
            ? [{ name: 'activity_modules', visible: true, instanceid: 84 }]
            : [],
    }),
  },
});
