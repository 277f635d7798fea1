import type { CoreSiteFile } from '@classes/attachment';
import type { CoreListPart } from '@providers/loader/list-loader';

/** Whether something is asked for: a text, files, feedback. */
export type AddonModWorkshopPart = 'no' | 'optional' | 'required';

export interface AddonModWorkshopRecord {
  id: number;
  course: number;
  coursemodule: number;
  name: string;
  /** See `AddonModWorkshopProvider.PHASE_SETUP` and the others. */
  phase: number;
  /** Name of the grading strategy. */
  strategy: string;
  /** The best grades that there are for a submission, and for assessing others. */
  grade: number;
  gradinggrade: number;
  /** Site texts. */
  conclusion?: string;
  instructauthors?: string;
  instructreviewers?: string;
  /** What a submission consists of beside its title. */
  submissiontext: AddonModWorkshopPart;
  submissionfiles: AddonModWorkshopPart;
  nattachments: number;
  /** Of one file, in bytes. */
  maxbytes: number;
  submissionfiletypes: string;
  /** What a reviewer says beside the answers to the criteria. */
  overallfeedback: AddonModWorkshopPart;
  /** 0: it takes no files. */
  overallfeedbackfiles: number;
  overallfeedbackmaxbytes: number;
  /** When the site takes no more submissions, in seconds; 0 for never. */
  submissionend: number;
  assessmentend: number;
}

/** What the user may do now. */
export interface AddonModWorkshopAccessRecord {
  canviewallsubmissions?: boolean;
  canallocate?: boolean;
  canoverridegrades?: boolean;
  /** The user belongs to those who write, and to those who assess. */
  cansubmit?: boolean;
  canassess?: boolean;
  /** As long as there is none, and as soon as there is one. */
  creatingsubmissionallowed?: boolean;
  modifyingsubmissionallowed?: boolean;
  assessingallowed?: boolean;
}

export interface AddonModWorkshopTaskRecord {
  /** "submit": to write one's own submission. */
  code: string;
  title: string;
  /** Markup. */
  details?: string;
  link?: string;
  /** Missing: there is nothing to complete; "": not yet; "1": done; "info": only to be known. */
  completed?: string | number | boolean | null;
}

export interface AddonModWorkshopPhaseRecord {
  code: number | string;
  title: string;
  tasks: AddonModWorkshopTaskRecord[];
  actions: { type: string; url: string }[];
  /** Set by the plan: where the workshop is switched to this phase. */
  switchUrl?: string;
}

/** Missing where the site doesn't tell who it was. */
export interface AddonModWorkshopPerson {
  userid?: number;
  userfullname?: string;
  userpictureurl?: string;
}

export interface AddonModWorkshopSubmissionRecord extends AddonModWorkshopPerson {
  /** Missing as long as the site doesn't have it. */
  id?: number;
  workshopid: number;
  /** Markup. */
  title: string;
  /** Site text. Lists leave it out. */
  content?: string;
  /** The same as its author has written it, where the site's filters have changed it. */
  written?: string;
  attachmentfiles?: CoreSiteFile[];
  /** In seconds; missing as long as the site doesn't have it. */
  timemodified?: number;
  published?: boolean;
  submissiongrade?: number | string | null;
  submissiongradeover?: number | string | null;
  gradinggrade?: number | string | null;
  /** What a teacher says to the author. */
  feedbackauthor?: string;
  feedbackby?: AddonModWorkshopPerson;
  /** Those that it gets, and those that its author gives, each with how many of them are done. */
  reviewedby?: AddonModWorkshopAssessmentRecord[];
  reviewedbycount?: number;
  reviewerof?: AddonModWorkshopAssessmentRecord[];
  reviewerofcount?: number;
  /** The author's, where a list may be narrowed to one. */
  groupids?: number[];
  /** Set by the application: what waits to be sent. */
  offline?: boolean;
  deleted?: boolean;
}

/**
 * One that the site has. Outside of lists it comes with all that its author has written: what is missing wasn't, and goes
 * when the author changes the rest.
 */
export interface AddonModWorkshopSiteSubmission extends AddonModWorkshopSubmissionRecord {
  id: number;
  timemodified: number;
}

/** An assessment, with who has written it. */
export interface AddonModWorkshopAssessmentRecord extends AddonModWorkshopPerson {
  id: number;
  /** In place of `id`, in lists that number their rows. */
  assessmentid?: number;
  /** Nothing until the reviewer has given one. */
  grade?: number | string | null;
  gradinggrade?: number | string | null;
  gradinggradeover?: number | string | null;
  weight?: number | string;
  /** What the reviewer says to the author: site text. */
  feedbackauthor?: string;
  feedbackattachmentfiles?: CoreSiteFile[];
  /** What a teacher says to the reviewer. */
  feedbackreviewer?: string;
  feedbackreviewerby?: AddonModWorkshopPerson;
  form?: AddonModWorkshopAssessmentFormRecord;
  /** What is assessed. */
  submission?: AddonModWorkshopSiteSubmission;
  /** Set by the application: it waits to be sent, or the site has refused it. */
  offline?: boolean;
  refused?: boolean;
  /** Set by the application: the user's own. */
  ownAssessment?: boolean;
}

/** One that the user is to write, in the list of those. */
export interface AddonModWorkshopAssignedAssessment extends AddonModWorkshopAssessmentRecord {
  submission: AddonModWorkshopSiteSubmission;
}

/** One that can be read and changed: with its form, and all that its reviewer has written. */
export interface AddonModWorkshopWholeAssessment extends AddonModWorkshopAssessmentRecord {
  form: AddonModWorkshopAssessmentFormRecord;
}

export interface AddonModWorkshopCriterionRecord {
  /** Plain text. */
  dimtitle: string;
  description?: string;
  /** To choose a grade from. */
  grades?: { value: number | string; label: string }[];
  /** What can be said of it, with the values -1 and 1. */
  grade0?: string;
  grade1?: string;
  /** The levels of a rubric. */
  fields?: { levelid: number | string; definition: string }[];
}

export interface AddonModWorkshopAssessmentFormRecord {
  fields: AddonModWorkshopCriterionRecord[];
  /** How many of them are shown. */
  dimenssionscount: number;
  /** What the reviewer has answered, as it was sent. */
  data?: Record<string, any>;
}

/** Ready texts. */
export interface AddonModWorkshopUserGradesRecord {
  submissionlongstrgrade?: string;
  assessmentlongstrgrade?: string;
}

/** A workshop, with what it is for the user now. */
export interface AddonModWorkshopPlace {
  workshop: AddonModWorkshopRecord;
  access: AddonModWorkshopAccessRecord;
  /** In the order of the plan. */
  phases: AddonModWorkshopPhaseRecord[];
  /** The user's own. */
  submission?: AddonModWorkshopSiteSubmission;
  /** Once the workshop is closed. */
  usergrades?: AddonModWorkshopUserGradesRecord;
}

/** A submission with all that surrounds it. */
export interface AddonModWorkshopSubmissionInfo {
  submission: AddonModWorkshopSiteSubmission;
  canedit: boolean;
  candelete: boolean;
  /** The user may grade it and say something to its author; and choose whether everybody may read it in the end. */
  canevaluate: boolean;
  canpublish: boolean;
}

/** "published": what everybody may read; "report": the participants' work, for those who may see all of it. */
export type AddonModWorkshopList = 'published' | 'report';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_workshop_get_workshop: { params: { cmid: number }; answer: AddonModWorkshopPlace };
    /** Those of a group, or of all: 0. */
    mod_workshop_get_submissions: {
      params: { workshopid: number; list: AddonModWorkshopList; groupid: number; from: number; count: number };
      answer: CoreListPart<AddonModWorkshopSiteSubmission>;
    };
    /** What the user is to assess, without texts and forms. */
    mod_workshop_get_reviewer_assessments: {
      params: { workshopid: number };
      answer: { assessments: AddonModWorkshopAssignedAssessment[] };
    };
    mod_workshop_get_submission: { params: { submissionid: number }; answer: AddonModWorkshopSubmissionInfo };
    mod_workshop_get_assessment: { params: { assessmentid: number }; answer: AddonModWorkshopWholeAssessment };
    /** At most 20 at once, each with the assessments that the user may read. Those that are gone are left out. */
    mod_workshop_get_whole_submissions: {
      params: { submissionids: number[] };
      answer: { submissions: (AddonModWorkshopSubmissionInfo & { assessments: AddonModWorkshopWholeAssessment[] })[] };
    };

    /**
     * Everybody has one submission at most: this writes it, or changes what is named of it. Who deletes it may have it
     * back as it was (`deleted: false`).
     */
    mod_workshop_save_submission: {
      params: { workshopid: number; title?: string; content?: string; itemid?: number; deleted?: boolean };
      answer: { submission?: AddonModWorkshopSiteSubmission };
    };
    /** `data` is what the grading strategy makes of the answers. What isn't named stays as it is. */
    mod_workshop_save_assessment: {
      params: {
        assessmentid: number;
        data: Record<string, any>;
        feedbackauthor?: string;
        itemid?: number;
        weight?: number;
      };
      answer: AddonModWorkshopWholeAssessment;
    };
    /** A grade of null takes back that in place of the calculated one. What isn't named stays as it is. */
    mod_workshop_evaluate_submission: {
      params: { submissionid: number; published?: boolean; gradeover?: number | null; feedbackauthor?: string };
      answer: AddonModWorkshopSubmissionInfo;
    };
    mod_workshop_evaluate_assessment: {
      params: { assessmentid: number; weight?: number; gradinggradeover?: number | null; feedbackreviewer?: string };
      answer: AddonModWorkshopWholeAssessment;
    };
  }
}
