import type { CoreWSWarning } from '@classes/server';
import type { CoreBlockAnswer } from '@core/block/server';

/** A user as lists of other things name them. */
export interface CoreCourseContactRecord {
  id: number;
  fullname: string;
  userpictureurl?: string;
}

export interface CoreCourseCustomFieldRecord {
  name: string;
  shortname: string;
  type: string;
  value: string;
}

export interface CoreCourseOverviewFileRecord {
  filename: string;
  filepath?: string;
  fileurl: string;
  filesize?: number;
  /** In seconds. It tells whether a copy on the device is current. */
  timemodified: number;
  mimetype?: string;
}

/** One way to enrol in a course, as lists mark it. */
export interface CoreCourseEnrolmentMark {
  /** A translation key or a ready text. */
  name: string;
  icon?: string;
  img?: string;
}

/**
 * A course, as every list and screen knows it. The server's fields are in lower case, the client's own in camel case.
 * A record is handed on from screen to screen, never copied, so that all of them show the same state.
 */
export interface CoreCourseRecord {
  id: number;
  /** May hold markup in several languages, as `displayname`, `shortname` and `categoryname` may. */
  fullname?: string;
  displayname?: string;
  shortname?: string;
  categoryid?: number;
  categoryname?: string;
  summary?: string;
  format?: string;
  /** In seconds; 0 when there is none. */
  startdate?: number;
  enddate?: number;
  /** 0: only those who run the course see it. */
  visible?: number;
  contacts?: CoreCourseContactRecord[];
  customfields?: CoreCourseCustomFieldRecord[];
  overviewfiles?: CoreCourseOverviewFileRecord[];
  /** Types of the ways into the course, such as "self". */
  enrolmentmethods?: string[];
  /** Address of the course on the site. */
  url?: string;
  enablecompletion?: boolean | number;
  courseformatoptions?: { coursedisplay?: number; [name: string]: unknown };
  /** Only false means that the user's completion is not tracked. */
  completionusertracked?: boolean;
  /** The user has finished the course. */
  completed?: boolean;
  /** In percent; missing or negative when there is none. */
  progress?: number | null;
  /** The user has taken the course out of the own lists. */
  hidden?: boolean;
  isfavourite?: boolean;
  /** When the user was last in the course, in seconds. */
  lastaccess?: number;

  courseImage?: string;
  imageThumb?: string;
  isEnrolled?: boolean;
  enrollment?: CoreCourseEnrolmentMark[];
  /** Upcoming events, where a list shows them with the course. */
  events?: any[];
  canLoadMore?: boolean;
}

/** In answers: other screens may know no more of a course than its id. */
export type CoreCourseAnswer = CoreCourseRecord & Required<Pick<CoreCourseRecord, 'format' | 'fullname'>>;

export interface CoreCourseCategoryRecord {
  id: number;
  name: string;
  /** Id of the category above; 0 at the top. */
  parent?: number;
  description?: string;
  coursecount?: number;
}

/** A way into a course that the course offers. */
export interface CoreCourseEnrolmentMethodRecord {
  /** Id of the enrolment instance. */
  id: number;
  courseid: number;
  /** "self", "guest", "paypal", or the name of another method that this application can't use. */
  type: string;
  name: string;
  enabled: boolean;
  /** Payment: the page of the site that starts it, the one that it comes back to, and the course that it leads to. */
  enrolurl?: string;
  returnurl?: string;
  courseurl?: string;
}

export interface CoreCourseGuestInfoRecord {
  id: number;
  enabled: boolean;
  passwordrequired: boolean;
}

/** Named features of a course, and whether the user has them there. */
export type CoreCourseUserOptions = Record<string, boolean>;

export interface CoreCourseUserOptionsRecord {
  courseid: number;
  options: { name: string; available: boolean }[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The courses that the user is enrolled in, those taken out of the lists included. */
    core_courses_get_user_courses: { params: Record<string, never>; answer: { courses: CoreCourseAnswer[] } };
    /** Without a field: every course of the site that the user may know of. */
    core_courses_get_courses: { params: { field?: string; value?: string }; answer: { courses: CoreCourseAnswer[] } };
    core_courses_search_courses: {
      params: { text: string; page: number; perpage: number };
      answer: { courses: CoreCourseAnswer[]; total: number };
    };
    core_courses_get_categories: {
      params: { categoryid: number; addsubcategories: boolean };
      answer: { categories: CoreCourseCategoryRecord[] };
    };
    core_courses_get_enrolment_methods: {
      params: { courseid: number };
      answer: { methods: CoreCourseEnrolmentMethodRecord[] };
    };
    core_courses_get_guest_info: { params: { instanceid: number }; answer: CoreCourseGuestInfoRecord };
    /** A wrong or missing key is refused with the error code "enrolinvalidkey". */
    core_courses_create_self_enrolment: {
      params: { courseid: number; instanceid: number; password: string };
      answer: { enrolled: boolean; warnings?: CoreWSWarning[] };
    };
    core_courses_get_navigation_options: {
      params: { courseids: number[] };
      answer: { courses: CoreCourseUserOptionsRecord[] };
    };
    core_courses_get_administration_options: {
      params: { courseids: number[] };
      answer: { courses: CoreCourseUserOptionsRecord[] };
    };
    core_courses_update_favourites: {
      params: { courses: { id: number; favourite: boolean }[] };
      answer: { warnings?: CoreWSWarning[] };
    };
    core_courses_update_hidden: {
      params: { courses: { id: number; hidden: boolean }[] };
      answer: { warnings?: CoreWSWarning[] };
    };
    core_courses_get_dashboard_blocks: {
      params: Record<string, never>;
      answer: { blocks: CoreBlockAnswer[] };
    };
  }
}
