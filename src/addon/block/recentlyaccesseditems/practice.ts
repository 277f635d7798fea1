/*
 * Answers with activities that the user may open, taken from the courses they take part in.
 */
import { definePractice, mayOpen } from '@site/practice';

import type {} from './server';

export default definePractice({
  functions: {
    // Each section gives two activities at most, and the answer stops at six: sections with 5, 1
    // and 4 give 2, 1 and 2. The time of access is made up from the id, so a higher id counts as
    // opened earlier.
    core_course_get_recent_items: (_, context) => ({
      items: context.world.courses
        .filter(({ participants }) => participants.has(context.user.id))
        .flatMap((course) =>
          course.sections.flatMap(({ modules }) =>
            modules
              .filter(({ id }) => mayOpen(id, context))
              .slice(0, 2)
              .map((module) => ({
                id: module.id,
                cmid: module.id,
                name: module.name,
                courseid: course.id,
                coursename: course.fullname,
                modname: module.modname,
                viewurl: `${context.site.url}/module?id=${module.id}`,
                timeaccess: context.world.now - module.id,
              })),
          ),
        )
        .slice(0, 6),
    }),
  },
});
