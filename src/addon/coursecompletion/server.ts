/** Something that a student has to reach to complete a course. */
export interface AddonCourseCompletionCriterionRecord {
  /** The group that it belongs to. Site text, as everything in `details`. */
  title: string;
  /** Ready to be shown: whether it is met, in the words of the site. */
  status: string;
  /** When it was met, in seconds; 0 or missing for not yet. */
  timecompleted?: number;
  details: {
    criteria: string;
    requirement: string;
    /** How far the user has come. */
    status: string;
  };
}

/** How far a user has come with a course. */
export interface AddonCourseCompletionStatusRecord {
  /** Whether the site follows what this user has completed in the course. Nothing else counts when it doesn't. */
  tracked: boolean;
  completed: boolean;
  /** The user who asks can end the course by saying so. */
  canselfcomplete: boolean;
  /** 1: all criteria are required, 2: any one of them is enough. */
  aggregation: number;
  completions: AddonCourseCompletionCriterionRecord[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** Only those who teach there see that of others. */
    core_completion_get_course_status: {
      params: { courseid: number; userid: number };
      answer: AddonCourseCompletionStatusRecord;
    };
    /** The user says that the course is done for them. Changes nothing when they have said so before. */
    core_completion_complete_course: { params: { courseid: number }; answer: AddonCourseCompletionStatusRecord };
  }
}
