import type { CoreUserSummaryRecord } from '@core/user/server';

/** Something that people can be good at. */
export interface AddonCompetencyRecord {
  id: number;
  /** Plain text, as everything here that isn't called a site text. */
  shortname: string;
  idnumber: string;
  /** Site text. */
  description?: string;
}

/** Where a competency stands in its framework. */
export interface AddonCompetencyPathRecord {
  framework: { id: number; name: string };
  /** The competencies above it, from the top, and itself as the last. */
  ancestors: { id: number; name: string; last: boolean }[];
  /** The user may look at the framework. */
  showlinks: boolean;
  /** What the address of the framework's page on the site begins with, and the context that it takes. */
  pluginbaseurl: string;
  pagecontextid: number;
}

export interface AddonCompetencySummaryRecord {
  competency: AddonCompetencyRecord;
  comppath: AddonCompetencyPathRecord;
  relatedcompetencies: AddonCompetencyRecord[];
}

/** How good somebody is at something. */
export interface AddonCompetencyUserCompetencyRecord {
  /** Nothing before the first rating. */
  proficiency?: boolean | null;
  /** The rating, in the words of the site. */
  gradename?: string;
  /** Whether somebody is asked to look at it again, in the words of the site. */
  statusname?: string;
}

/** What is rated, as it is now, as a learning plan ended with it, or in a course. */
export interface AddonCompetencyRatings {
  usercompetency?: AddonCompetencyUserCompetencyRecord;
  usercompetencyplan?: AddonCompetencyUserCompetencyRecord;
  usercompetencycourse?: AddonCompetencyUserCompetencyRecord;
}

/** An activity in which a competency is learned. */
export interface AddonCompetencyModuleRecord {
  /** Id of the course module. */
  id: number;
  /** Site text. */
  name: string;
  url: string;
  iconurl?: string;
}

/** Why somebody is rated as they are. */
export interface AddonCompetencyEvidenceRecord {
  id: number;
  /** Nobody when the site has done it. */
  actionuser?: CoreUserSummaryRecord;
  /** In seconds. */
  timemodified: number;
  gradename?: string;
  description?: string;
  note?: string;
}

/** A competency of a user, in a learning plan or in a course. */
export interface AddonCompetencyUserCompetencySummaryRecord extends AddonCompetencyRatings {
  user: CoreUserSummaryRecord;
  competency: AddonCompetencySummaryRecord;
  evidence: AddonCompetencyEvidenceRecord[];
  /** In a course only. */
  coursemodules?: AddonCompetencyModuleRecord[];
}

export interface AddonCompetencyPlanRecord {
  id: number;
  userid: number;
  name: string;
  /** Site text. */
  description?: string;
  /** 0: draft, 1: active, 2: complete, 3: waiting for review, 4: in review. */
  status: number;
  /** The same in the words of the site. */
  statusname: string;
  /** In seconds; 0 for none. */
  duedate: number;
  /** What it was made from. */
  template?: { shortname: string };
}

export interface AddonCompetencyPlanCompetencyRecord extends AddonCompetencyRatings {
  competency: AddonCompetencyRecord;
}

export interface AddonCompetencyPlanDetailsRecord {
  plan: AddonCompetencyPlanRecord;
  competencies: AddonCompetencyPlanCompetencyRecord[];
  competencycount: number;
  proficientcompetencycount: number;
  proficientcompetencypercentage: number;
  /** The same, ready to be shown. */
  proficientcompetencypercentageformatted: string;
}

export interface AddonCompetencyCourseCompetencyRecord extends AddonCompetencyRatings {
  competency: AddonCompetencyRecord;
  comppath: AddonCompetencyPathRecord;
  /** What may follow for the competency when the course is completed. */
  ruleoutcomeoptions: { text: string; selected: boolean }[];
  coursemodules: AddonCompetencyModuleRecord[];
  /** The user's learning plans that hold it. `name` is site text. */
  plans?: { id: number; name: string; url: string; userid: number }[];
}

export interface AddonCompetencyCourseStatisticsRecord {
  competencycount: number;
  proficientcompetencycount: number;
  proficientcompetencypercentage: number;
  /** The user is rated in the course. */
  canbegradedincourse: boolean;
  canmanagecoursecompetencies: boolean;
  /** What most participants still have to learn. */
  leastproficientcount: number;
  leastproficient: AddonCompetencyRecord[];
}

export interface AddonCompetencyCourseCompetenciesRecord {
  statistics: AddonCompetencyCourseStatisticsRecord;
  /** The user who asks rates others in the course. */
  cangradecompetencies: boolean;
  settings: { pushratingstouserplans: boolean };
  competencies: AddonCompetencyCourseCompetencyRecord[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    core_competency_get_user_plans: { params: { userid: number }; answer: { plans: AddonCompetencyPlanRecord[] } };
    core_competency_get_plan: { params: { planid: number }; answer: AddonCompetencyPlanDetailsRecord };
    core_competency_get_competency_in_plan: {
      params: { planid: number; competencyid: number };
      answer: AddonCompetencyUserCompetencySummaryRecord;
    };
    core_competency_get_competency_in_course: {
      params: { courseid: number; competencyid: number; userid: number };
      answer: AddonCompetencyUserCompetencySummaryRecord;
    };
    core_competency_get_competency: { params: { competencyid: number }; answer: AddonCompetencySummaryRecord };
    core_competency_get_course_competencies: {
      params: { courseid: number; userid: number };
      answer: AddonCompetencyCourseCompetenciesRecord;
    };
  }
}
