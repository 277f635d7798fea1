import { definePractice } from '@site/practice';
import type { PracticeContext } from '@site/practice';

import type { AddonBlockTimelineEventRecord } from './server';

const DAY = 86400;
/** What falls due. It leads to the activity that its name begins with, or to the course where the site has none. */
const DUE: [days: number, modname: string, name: string, action: string, courseId: number][] = [
  [-3, 'assign', 'Portrait of a town is due', 'Add submission', 2],
  [0.4, 'quiz', 'Quiz: membranes closes', 'Attempt quiz', 2],
  [1, 'forum', 'Questions about week 3', 'Reply', 2],
  [28 / 24, 'assign', 'Essay outline is due', 'Add submission', 3],
  [2.5, 'workshop', 'A letter to nobody closes', 'Assess', 3],
  [40, 'quiz', 'Exam: cell biology', 'Attempt quiz', 2],
];

function eventsOf({ site, world, user }: PracticeContext): AddonBlockTimelineEventRecord[] {
  return DUE.map(([days, modulename, name, action, courseId], index) => {
    const activity = world.getModules(modulename).find((module) => name.startsWith(module.name));
    const course = world.getCourse(activity?.course ?? courseId)!;
    const url = `${site.url}/${activity ? `module?id=${activity.id}` : `course?id=${course.id}`}`;

    return {
      id: 900 + index,
      name,
      url,
      timesort: world.now + Math.round(days * DAY),
      modulename,
      course: { id: course.id, fullnamedisplay: course.fullname },
      action: { name: action, url, actionable: days < 7, showitemcount: action === 'Reply', itemcount: 2 },
    };
  }).filter(({ course }) => world.getCourse(course.id)!.participants.has(user.id));
}

function since(daysback: number, { world }: PracticeContext): (event: AddonBlockTimelineEventRecord) => boolean {
  return ({ timesort }) => timesort >= world.now - daysback * DAY;
}

export default definePractice({
  functions: {
    core_calendar_get_action_events: ({ courseid, daysback, aftereventid, limitnum }, context) => {
      const events = eventsOf(context)
        .filter(since(daysback, context))
        .filter(({ course }) => !courseid || course.id === courseid);
      const start = aftereventid ? events.findIndex(({ id }) => id === aftereventid) + 1 : 0;

      return { events: events.slice(start, start + limitnum), canloadmore: start + limitnum < events.length };
    },

    core_calendar_get_action_events_by_courses: ({ courseids, daysback, limitnum }, context) => {
      const events = eventsOf(context).filter(since(daysback, context));

      return {
        courses: courseids.map((courseid) => {
          const own = events.filter(({ course }) => course.id === courseid);

          return { courseid, events: own.slice(0, limitnum), canloadmore: own.length > limitnum };
        }),
      };
    },
  },
});
