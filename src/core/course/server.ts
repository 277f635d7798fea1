import type { CoreWSWarning } from '@classes/server';
import type { CoreOfflineItem } from '@providers/offline/queue';

import type { CoreCourseModuleHandlerData } from './providers/module-delegate';

declare module '@classes/server' {
  interface ServerFunctions {
    /** The sections of a course with their modules, as the user may see them. */
    core_course_get_contents: {
      params: { courseid: number };
      answer: { sections: CoreCourseSectionRecord[]; warnings?: CoreWSWarning[] };
    };
    /** With all files, which a course may leave out. */
    core_course_get_module: {
      params: { cmid: number };
      answer: { module: CoreCourseModuleRecord & { contents: CoreCourseModuleContentRecord[] } };
    };
    core_course_get_module_by_instance: {
      params: { modname: string; instance: number };
      answer: { module: CoreCourseModuleRecord };
    };
    /** Tells the site that the user has opened an activity. It answers with what that did to the completion. */
    core_course_view_module: {
      params: { cmid: number };
      answer: { completiondata?: CoreCourseCompletionRecord };
    };
    /** Says which of the modules have changed since the given times. */
    core_course_check_updates: {
      params: { courseid: number; tocheck: { cmid: number; since: number }[] };
      answer: { modules: { cmid: number; updates: CoreCourseModuleUpdate[] }[]; warnings?: CoreWSWarning[] };
    };
    core_completion_set_module_state: {
      params: { cmid: number; completed: boolean };
      answer: { completiondata: CoreCourseCompletionRecord };
    };
  }
}

/** One thing that changed in a module, such as "configuration", "contentfiles" or "gradeitems". */
export interface CoreCourseModuleUpdate {
  name: string;
  timeupdated?: number;
}

/** The user's completion of a module. */
export interface CoreCourseCompletionRecord {
  /** One of `CoreCourseProvider.COMPLETION_TRACKING_…`. */
  tracking: number;
  /** One of `CoreCourseProvider.COMPLETION_…`. */
  state: number;
  timecompleted?: number;
  /** The user who set the state in place of the tracking rule. */
  overrideby?: number | null;
  overridebyname?: string;
  /** Added here: a change that has not reached the site yet. */
  offline?: boolean;
  offlineItem?: CoreOfflineItem;
}

/** A file, a folder entry or an address that belongs to a module. */
export interface CoreCourseModuleContentRecord {
  type: 'file' | 'url' | 'content';
  filename: string;
  /** Path of the folder that holds the file, as in "/pictures/"; "/" or missing for none. */
  filepath?: string;
  filesize?: number;
  fileurl: string;
  content?: string;
  timecreated?: number;
  /** In seconds. It tells whether a copy on the device is current. */
  timemodified: number;
  sortorder?: number;
  mimetype?: string;
  isexternalfile?: boolean;
  author?: string;
  license?: string;
}

export interface CoreCourseModuleRecord {
  /** Id of the course module: the component id of its files and the instance id of its texts' context. */
  id: number;
  /** Id of the activity among those of its type. */
  instance: number;
  course: number;
  section?: number;
  name: string;
  /** The type, such as "quiz". */
  modname: string;
  /** The type's name in the user's language. */
  modnametranslated: string;
  url?: string;
  description?: string;
  visible?: number | boolean;
  uservisible?: boolean;
  visibleoncoursepage?: number | boolean;
  isStealth?: boolean;
  availabilityinfo?: string;
  indent?: number;
  completiondata?: CoreCourseCompletionRecord;
  /** The files of a resource. */
  contents?: CoreCourseModuleContentRecord[];
  /** The newest of the module's files, so that a stored copy can be compared without knowing each of them. */
  contentsinfo?: { filescount: number; filessize: number; lastmodified: number };

  /** Added here: what the row shows. */
  handlerData?: CoreCourseModuleHandlerData;
}

export interface CoreCourseSectionRecord {
  id: number;
  /** Its place in the course, from 0. The user may not see all of them. */
  section: number;
  name: string;
  summary?: string;
  visible?: number | boolean;
  uservisible?: boolean;
  availabilityinfo?: string;
  hiddenbynumsections?: number | boolean;
  modules: CoreCourseModuleRecord[];

  /** Added here: a name for the display, in place of `name`. */
  formattedName?: string;
  /** Added here: whether the section has anything to show. */
  hasContent?: boolean;
  /** Added here: how much of it the user has completed, in percent. */
  progress?: number;

  /** Added here: the state of its download. */
  downloadStatus?: string;
  isDownloading?: boolean;
  isCalculating?: boolean;
  canCheckUpdates?: boolean;
  count?: number;
  total?: number;
}
