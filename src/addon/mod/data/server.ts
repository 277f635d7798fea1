import type { CoreSiteFile } from '@classes/attachment';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import type { CoreTagRecord } from '@core/tag/server';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_data_get_databases: { params: { courseid: number }; answer: { databases: AddonModDataDatabaseRecord[] } };
    mod_data_get_fields: { params: { databaseid: number }; answer: { fields: AddonModDataFieldRecord[] } };
    /** Without a search, newest first: every entry that the user may see, with all that a download needs. */
    mod_data_get_entries: { params: AddonModDataEntriesQuery; answer: AddonModDataEntriesAnswer };
    /** With its neighbours among all entries of the group, newest first. */
    mod_data_get_entry: { params: { entryid: number; groupid: number }; answer: AddonModDataEntryAnswer };
    /** What is wrong with a field comes back under the name of its control. */
    mod_data_add_entry: {
      params: { databaseid: number } & AddonModDataEntryValues;
      answer: { entry: AddonModDataEntryRecord };
    };
    mod_data_update_entry: {
      params: { entryid: number } & AddonModDataEntryValues;
      answer: { entry: AddonModDataEntryRecord };
    };
    mod_data_delete_entry: { params: { entryid: number }; answer: null };
    mod_data_approve_entry: {
      params: { entryid: number; approve: boolean };
      answer: { entry: AddonModDataEntryRecord };
    };
  }
}

export interface AddonModDataDatabaseRecord {
  id: number;
  course: number;
  coursemodule: number;
  name: string;
  /** Others see an entry once it is approved. */
  approval: boolean;
  assessed: number;
  scale: number;
  comments: boolean;
  /** In seconds; 0 for no limit. */
  timeavailablefrom: number;
  timeavailableto: number;
  /** The teachers' own markup. Fields stand in it as `[[Name]]`, what belongs to an entry as `##edit##`. */
  listtemplateheader: string;
  listtemplate: string;
  listtemplatefooter: string;
  singletemplate: string;
  addtemplate: string;
  asearchtemplate: string;
  csstemplate: string;
}

export interface AddonModDataFieldRecord {
  id: number;
  type: string;
  name: string;
  required: boolean;
  /** What can be chosen, one text in each line; nothing where there is no choice. */
  options: string;
  /** Of a file, in bytes; 0 for the site's own limit. */
  maxbytes?: number;
  /** In which a picture is shown alone. */
  width?: string;
  height?: string;
}

/** What an entry holds for one field. */
export interface AddonModDataContentRecord {
  fieldid: number;
  /** The entry's id. */
  recordid: number;
  /** Several choices stand in lines of their own, a day as the second of its midnight in UTC. */
  content: string;
  /** The longitude beside the latitude, or what a picture shows. */
  content1?: string;
  files?: CoreSiteFile[];
}

export interface AddonModDataEntryRecord {
  id: number;
  databaseid: number;
  /** 0: of nobody's group, so that all groups see it. */
  groupid: number;
  userid: number;
  fullname: string;
  userpictureurl?: string;
  /** In seconds. */
  timecreated: number;
  timemodified: number;
  approved: boolean;
  /** The user may change and delete it. */
  canmanageentry: boolean;
  /** By the fields' ids. */
  contents: Record<number, AddonModDataContentRecord>;
  tags?: CoreTagRecord[];
  commentscount?: number;
}

export interface AddonModDataAccessInfoRecord {
  /** The database is open now. */
  timeavailable: boolean;
  canaddentry: boolean;
  canapprove: boolean;
  /** How many of their own the user owes. */
  entrieslefttoadd: number;
  /** The same before they see the entries of others. */
  entrieslefttoview: number;
}

/** A field's id, or what else entries have: "0" when they were added, "-1" first name, "-2" last name, "-3" approval, "-4" changed. */
export type AddonModDataSortKey = string;

export interface AddonModDataCriterion {
  /** Of the control in which it was entered. */
  name: string;
  value: unknown;
}

export interface AddonModDataEntriesQuery {
  databaseid: number;
  /** 0: all that the user may see. */
  groupid: number;
  search: string;
  advsearch: AddonModDataCriterion[];
  sort: AddonModDataSortKey;
  order: 'ASC' | 'DESC';
  from: number;
  count: number;
}

export interface AddonModDataEntriesAnswer {
  entries: AddonModDataEntryRecord[];
  /** How many match the search. */
  total: number;
  /** How many there are without it. */
  all: number;
  access: AddonModDataAccessInfoRecord;
  ratinginfo?: CoreRatingInfoRecord;
}

export interface AddonModDataEntryAnswer {
  entry: AddonModDataEntryRecord;
  courseid: number;
  cmid: number;
  previousid?: number;
  nextid?: number;
  canapprove: boolean;
  ratinginfo?: CoreRatingInfoRecord;
}

/** An entry as a form holds it. */
export interface AddonModDataEntryValues {
  groupid: number;
  /** By the names of the form's controls: "f_12", or "f_12_0" where a field has several. */
  values: Record<string, unknown>;
  /** Of fields with a file: where it was sent to. A field that isn't named keeps its file. */
  [file: `f_${number}`]: number | undefined;
}
