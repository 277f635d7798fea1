import { definePractice } from '@site/practice';
import type { PracticeContext } from '@site/practice';

import type { AddonBlockTimelineEventRecord } from './server';

const DAY = 86400;
/** Days from today, course and text of what falls due. */
const DUE: [days: number, courseId: number, name: string, action: string][] = [
  [-3, 2, 'Lab report: osmosis', 'Add submission'],
  [-1, 3, 'Map of the Hanse is due', 'Add submission'],
  [0.4, 2, 'Quiz: membranes closes', 'Attempt quiz'],
  [1, 2, 'Questions about week 3', 'Reply'],
  [1.1, 3, 'Essay outline is due', 'Add submission'],
  [6, 3, 'Peer review: a song from the border', 'Assess'],
  [40, 2, 'Exam: cell biology', 'Attempt quiz'],
];

function eventsOf({ site, world, user }: PracticeContext): AddonBlockTimelineEventRecord[] {
  return DUE.filter(([, courseId]) => world.getCourse(courseId)!.participants.has(user.id)).map(
    ([days, courseId, name, action], index) => ({
      id: 900 + index,
      name,
      url: `${site.url}/course?id=${courseId}`,
      timesort: world.now + Math.round(days * DAY),
      modulename: /quiz|exam/i.test(name) ? 'quiz' : /questions/i.test(name) ? 'forum' : 'assign',
      course: { id: courseId, fullnamedisplay: world.getCourse(courseId)!.fullname },
      action: {
        name: action,
        url: `${site.url}/course?id=${courseId}`,
        actionable: days < 7,
        showitemcount: index === 3,
        itemcount: 2,
      },
    }),
  );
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
