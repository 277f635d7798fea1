import { definePractice } from '@site/practice';

import type {} from './server';

export default definePractice({
  functions: {
    core_course_get_recent_items: (_, { site, world, user }) => ({
      items: world.courses
        .filter(({ participants }) => participants.has(user.id))
        .flatMap((course) =>
          course.sections.flatMap(({ modules }) =>
            modules.slice(0, 2).map((module) => ({
              id: module.id,
              cmid: module.id,
              name: module.name,
              courseid: course.id,
              coursename: course.fullname,
              modname: module.modname,
              viewurl: `${site.url}/module?id=${module.id}`,
              timeaccess: world.now - module.id,
            })),
          ),
        )
        .slice(0, 6),
    }),
  },
});
