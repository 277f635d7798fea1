import type { CoreSiteFile } from '@classes/attachment';
import type { CoreUserSummaryRecord } from '@core/user/server';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_assign_get_assignments: {
      params: { courseids: number[] };
      answer: { assignments: AddonModAssignAssignRecord[] };
    };
    /** `userid` 0: whoever calls. */
    mod_assign_get_submission_status: {
      params: { assignid: number; userid: number };
      answer: AddonModAssignSubmissionStatusRecord;
    };
    /**
     * Saves the submission of whoever calls, hands it in, or both. Refused with "submissionmodified" when its content has
     * changed since `timemodified`, unless that was an earlier save with the same `editid`, whose answer may have got lost.
     */
    mod_assign_save_submission: {
      params: {
        assignid: number;
        /** What the plugins have to say. Without it what is there stays. */
        plugindata?: AddonModAssignPluginData;
        /** Of the submission that was edited; 0 for none. */
        timemodified: number;
        editid: string;
        submit: boolean;
        acceptstatement: boolean;
      };
      /** What is the case now. */
      answer: AddonModAssignSubmissionStatusRecord;
    };
    /** Whose submissions whoever calls may see, in the order of their names. */
    mod_assign_get_submissions: {
      params: { assignid: number };
      answer: {
        submissions: AddonModAssignParticipantRecord[];
        /** There are more, whose submissions are none of their business. */
        hidesparticipants?: boolean;
      };
    };
    /** The same as `mod_assign_get_submission_status` for up to 50 of them. */
    mod_assign_get_submission_statuses: {
      params: { assignid: number; userids: number[] };
      answer: { statuses: { userid: number; status: AddonModAssignSubmissionStatusRecord }[] };
    };
    /**
     * Changes what is given and leaves the rest. Refused with "grademodified" when it was graded elsewhere since
     * `timemodified`, or when there is an attempt after the one that was graded, unless that was an earlier save with the
     * same `editid`, whose answer may have got lost. So it is for a whole team when another member's grade is newer than
     * `teammodified`.
     */
    mod_assign_save_grade: {
      params: AddonModAssignGradeValues & {
        assignid: number;
        userid: number;
        /** Which of the user's attempts the grader has read, from 0. */
        attemptnumber: number;
        /** Of the grade that was changed; 0 for none. */
        timemodified: number;
        /** With `applytoall`: the newest grade of the other members that the grader has seen. */
        teammodified?: number;
        editid: string;
      };
      answer: AddonModAssignSubmissionStatusRecord;
    };
  }
}

/** The fields that submission plugins send, by name. */
export type AddonModAssignPluginData = Record<string, unknown>;

export interface AddonModAssignAssignRecord {
  id: number;
  cmid: number;
  course: number;
  name: string;
  /** Site text. */
  intro?: string;
  introattachments?: CoreSiteFile[];
  /** In seconds; 0 for none. */
  allowsubmissionsfromdate?: number;
  duedate?: number;
  cutoffdate?: number;
  /** Users hand in as teams. */
  teamsubmission?: boolean | number;
  /** Nobody hands in who is in no team, or in several. */
  preventsubmissionnotingroup?: boolean | number;
  /** False where nothing is handed in here, such as for a talk. */
  submissionsenabled?: boolean;
  /** What is saved stays a draft until the user hands it in. */
  submissiondrafts: boolean | number;
  requiresubmissionstatement: boolean | number;
  /** Site text. */
  submissionstatement?: string;
  /** Graders don't know whose submission they see. */
  blindmarking?: boolean | number;
  /** -1 for any number, which is also meant where nothing is said and a submission can be reopened. */
  maxattempts?: number;
  /** "none" unless given. */
  attemptreopenmethod?: 'none' | 'manual' | 'untilpass';
  /** Settings of the submission and feedback plugins: of each that is used at least one, such as `enabled`. */
  configs?: AddonModAssignConfigRecord[];
  /** What the user who asks may do. Who may do neither sees nothing but the description. */
  canviewallsubmissions: boolean;
  canviewownsubmission: boolean;
}

export interface AddonModAssignConfigRecord {
  subtype: 'assignsubmission' | 'assignfeedback';
  plugin: string;
  name: string;
  value: string;
}

export type AddonModAssignSubmissionStatus = 'new' | 'draft' | 'submitted' | 'reopened';

/** What one user or one team has handed in. */
export interface AddonModAssignSubmissionRecord {
  id: number;
  status?: AddonModAssignSubmissionStatus | '';
  /** From 0. A grade names the attempt that was read. */
  attemptnumber: number;
  /** In seconds. Each change gets a later time. */
  timemodified: number;
  plugins: AddonModAssignPluginRecord[];
}

/** What one plugin holds, of a submission or of its feedback. */
export interface AddonModAssignPluginRecord {
  type: string;
  /** Ready to be shown. */
  name: string;
  texts?: {
    name: string;
    /** Site text. */
    text: string;
    /** The same as its author wrote it, before the site's filters. */
    source?: string;
  }[];
  fileareas?: { area: string; files: CoreSiteFile[] }[];
}

export interface AddonModAssignSubmissionStatusRecord {
  /** Whose submission it is; missing while the viewer may not know. */
  user?: CoreUserSummaryRecord;
  submission?: AddonModAssignSubmissionRecord;
  lastattempt?: AddonModAssignLastAttemptRecord;
  /** What was handed in before the submission was reopened. */
  previousattempt?: AddonModAssignSubmissionRecord;
  /** To who may grade it, it names its plugins as soon as something was given, also those that have nothing. */
  feedback?: AddonModAssignFeedbackRecord;
  /** For who may grade it. */
  grading?: AddonModAssignGradingRecord;
  outcomes?: AddonModAssignOutcomeGradeRecord[];
  /** Members of the team who have yet to hand in: numbers in place of those whom the viewer may not know. */
  memberstosubmit?: (CoreUserSummaryRecord | number)[];
}

export interface AddonModAssignLastAttemptRecord {
  /** In seconds; 0 for none. */
  extensionduedate?: number;
  locked?: boolean;
  /** Of whoever calls, now. */
  canedit?: boolean;
  cansubmit?: boolean;
  /** Whether the owner may still edit what is handed in. */
  caneditowner?: boolean;
  /** "notgraded", "graded", or a state of the marking workflow. */
  gradingstatus?: string;
  submissiongroup?: number;
  submissiongroupname?: string;
  usergroups?: number[];
}

export interface AddonModAssignFeedbackRecord {
  /** Site text. */
  gradefordisplay?: string;
  advancedgrade?: AddonModAssignAdvancedGradeRecord;
  /** In seconds. */
  gradeddate?: number;
  grader?: CoreUserSummaryRecord;
  plugins?: AddonModAssignPluginRecord[];
}

/** How a grade came about: one row for each criterion. */
export interface AddonModAssignAdvancedGradeRecord {
  criteria: { name: string; level: string; score?: number; remark?: string }[];
}

/** How many there are, in a group or in all. */
export interface AddonModAssignGradingSummaryRecord {
  /** Of participants, or of teams. */
  participantcount: number;
  submissiondraftscount: number;
  submissionsenabled: boolean;
  submissionssubmittedcount: number;
  submissionsneedgradingcount: number;
  /** Suffix of a translation key; empty for no warning. */
  warnofungroupedusers?: string;
}

/** What a grader changes. */
export interface AddonModAssignGradeValues {
  /** On a scale the number of the level, from 1; null for no grade. */
  grade?: number | null;
  /** The chosen option, from 1, by item number; 0 for none. */
  outcomes?: { itemnumber: number; value: number }[];
  /** What the feedback plugins have to say. */
  plugindata?: AddonModAssignPluginData;
  /** The same for every member of the team. */
  applytoall?: boolean;
  addattempt?: boolean;
}

/** What a grader has to know. */
export interface AddonModAssignGradingRecord {
  /** "simple", or an advanced method, by which nobody grades here. */
  method: string;
  maxgrade: number;
  /** Names of the levels, the lowest first, in place of a number. */
  scale?: string[];
  /** Given here, and what the course's grades say: numbers, or levels from 1. */
  grade?: number | null;
  gradebookgrade?: number | null;
  /** The course's grades don't let it be changed. */
  locked?: boolean;
  /** In seconds. Each change gets a later time; 0 without a grade. */
  timemodified: number;
  /** What the other members of the team have been given, which a grade for all of them replaces. */
  team?: {
    /** Of the newest, in seconds. */
    timemodified: number;
    given: { name: string; grade: string; hascomment: boolean }[];
  };
  /** The user may save something here. */
  cansave: boolean;
  canaddattempt?: boolean;
  /** The page of the site where the submission is graded. */
  url?: string;
}

export interface AddonModAssignOutcomeGradeRecord {
  name: string;
  itemnumber: number;
  options: string[];
  /** From 1; 0 for none. */
  selected: number;
  locked?: boolean;
}

/** One of the people, as the list of submissions names them. */
export interface AddonModAssignParticipantRecord {
  /** The user, or a number that stands for one whom the viewer may not know. */
  submitid: number;
  blindid?: number;
  userfullname?: string;
  profileimageurl?: string;
  /** Of the user's team. */
  groupname?: string;
  /** In which the user is. */
  groupids: number[];
  status: AddonModAssignSubmissionStatus;
  gradingstatus: string;
  needsgrading: boolean;
}
