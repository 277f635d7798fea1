import type { CoreSiteFile } from '@classes/attachment';
import type { CoreUserSummaryRecord } from '@core/user/server';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_assign_get_assignments: {
      params: { courseids: number[] };
      answer: { assignments: AddonModAssignAssignRecord[] };
    };
    /** `userid` 0: whoever calls. `groupid`: whose submissions the summary counts, 0 for all. */
    mod_assign_get_submission_status: {
      params: { assignid: number; userid: number; groupid: number };
      answer: AddonModAssignSubmissionStatusRecord;
    };
    /**
     * Saves the submission of whoever calls, hands it in, or both. Refused with "submissionmodified" when it has changed
     * since `timemodified`, unless that was an earlier save with the same `editid`, whose answer may have got lost.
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
  /** What is saved stays a draft until the user hands it in. */
  submissiondrafts?: boolean | number;
  requiresubmissionstatement?: boolean | number;
  /** Site text. */
  submissionstatement?: string;
  /** Graders don't know whose submission they see. */
  blindmarking?: boolean | number;
  /** -1 for any number. */
  maxattempts?: number;
  attemptreopenmethod?: 'none' | 'manual' | 'untilpass';
  /** Settings of the submission and feedback plugins. */
  configs?: AddonModAssignConfigRecord[];
  /** What the user who asks may do. */
  canviewallsubmissions?: boolean;
  canviewownsubmission?: boolean;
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
  /** From 0. */
  attemptnumber?: number;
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
  feedback?: AddonModAssignFeedbackRecord;
  /** For who may see all submissions. */
  gradingsummary?: AddonModAssignGradingSummaryRecord;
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

/** Numbers of participants, or of teams. */
export interface AddonModAssignGradingSummaryRecord {
  participantcount: number;
  submissiondraftscount: number;
  submissionsenabled: boolean;
  submissionssubmittedcount: number;
  submissionsneedgradingcount: number;
  /** Suffix of a translation key; empty for no warning. */
  warnofungroupedusers?: string;
}
