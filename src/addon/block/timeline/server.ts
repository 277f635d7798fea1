/** Something of the user's activities that falls due at a given time. */
export interface AddonBlockTimelineEventRecord {
  id: number;
  name: string;
  url: string;
  /** In seconds. */
  timesort: number;
  /** The activity that the event belongs to. */
  cmid?: number;
  modulename?: string;
  course: { id: number; fullnamedisplay: string };
  action?: { name: string; url: string; actionable: boolean; showitemcount: boolean; itemcount: number };

  /** Added here: the picture of the activity's type. */
  iconUrl?: string;
}

export interface AddonBlockTimelinePageRecord {
  events: AddonBlockTimelineEventRecord[];
  /** Whether there are more behind the last of them. */
  canloadmore: boolean;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The user's events in order of time, from `daysback` days ago on; of one course where one is given. */
    core_calendar_get_action_events: {
      params: { courseid?: number; daysback: number; aftereventid?: number; limitnum: number };
      answer: AddonBlockTimelinePageRecord;
    };
    /** The first events of each of several courses. Courses without events may be left out. */
    core_calendar_get_action_events_by_courses: {
      params: { courseids: number[]; daysback: number; limitnum: number };
      answer: { courses: (AddonBlockTimelinePageRecord & { courseid: number })[] };
    };
  }
}
