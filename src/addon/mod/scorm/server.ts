declare module '@classes/server' {
  interface ServerFunctions {
    /** A package as it is for everybody. Its files are the contents of the course module. */
    mod_scorm_get_scorm: { params: { cmid: number }; answer: AddonModScormPackageRecord };
    /** What the user has done in it. */
    mod_scorm_get_attempts: { params: { scormid: number }; answer: AddonModScormAttemptsRecord };
    /** Stores results of an attempt, and begins the attempt with the first of them. */
    mod_scorm_save_tracks: { params: AddonModScormSaveParams; answer: AddonModScormSavedRecord };
    mod_scorm_launch_sco: { params: { scormid: number; scoid: number }; answer: null };
  }
}

export interface AddonModScormPackageRecord {
  scorm: AddonModScormRecord;
  organizations: AddonModScormOrganization[];
  /** Of all organisations, each in its order. */
  scoes: AddonModScormSco[];
  access: AddonModScormAccessRecord;
}

export interface AddonModScormRecord {
  id: number;
  /** Id of the course module. */
  coursemodule: number;
  course: number;
  name: string;
  intro?: string;
  /** As the package says: "1.2". */
  version: string;
  /** In seconds; 0 for no limit. */
  timeopen: number;
  timeclose: number;
  /** The content gets a frame of this size. */
  popup?: boolean;
  width?: number;
  height?: number;
  /** 1: what follows begins by itself. */
  auto?: number | string;
  autocommit?: boolean;
  displayattemptstatus?: number;
  displaycoursestructure?: boolean;
  hidebrowse?: boolean;
  forcenewattempt?: boolean;
  lastattemptlock?: boolean;
  /** 0 for any number. */
  maxattempt: number;
  /** What an attempt is worth: one of `GRADE_…`. */
  grademethod: number;
  /** Which attempt counts: one of `ATTEMPT_…`. */
  whatgrade: number;
  /** 1: the package opens by itself the first time, 2: each time. */
  skipview?: number;

  /** The rest is added here. */
  numAttempts?: number;
  /** Infinity without a limit. */
  attemptsLeft?: number;
  /** The last attempt can be continued. */
  incomplete?: boolean;
  onlineAttempts?: AddonModScormAttemptEntry[];
  offlineAttempts?: AddonModScormAttemptEntry[];
  /** -1 when it can't be calculated. */
  grade?: number;
  gradeMethodReadable?: string;
  /** Why nobody can enter now. */
  warningMessage?: string;
}

export interface AddonModScormAttemptEntry {
  number: number;
  /** -1 when it can't be calculated. */
  grade: number;
}

export interface AddonModScormOrganization {
  identifier: string;
  title: string;
}

export interface AddonModScormAccessRecord {
  canviewscores: boolean;
  /** Others, such as teachers, only look around. */
  cansavetrack: boolean;
}

/** An entry of a package's contents, as the package describes it. */
export interface AddonModScormSco {
  id: number;
  organization: string;
  identifier: string;
  title: string;
  level: number;
  /** "sco" for what reports results, "asset" for what doesn't; empty for a chapter. */
  scormtype: string;
  /** The page in the package's folder, as a link there would name it; empty for a chapter. */
  launch: string;
  isvisible: boolean;
  /** An expression such as "first&(second|third)". */
  prerequisites?: string;
  masteryscore?: string;
  maxtimeallowed?: string;
  timelimitaction?: string;
  /** What the content gets from its package. */
  datafromlms?: string;
}

export interface AddonModScormAttemptsRecord {
  /** By their numbers. */
  attempts: AddonModScormAttemptRecord[];
  /** Over all attempts, by the grading method; -1 when it can't be calculated. */
  grade: number;
}

export interface AddonModScormAttemptRecord extends AddonModScormAttemptEntry {
  /** Made by the device that began the attempt. Numbers are only known once the site has given them out. */
  key: string;
  /** By the ids of the entries. Only the last attempt needs it: nobody goes on with an older one. */
  scoes?: Record<number, AddonModScormScoState>;
}

export interface AddonModScormScoState {
  /** Counts the changes. */
  revision: number;
  /** Values by the names of their elements. */
  tracks: Record<string, string>;
}

export interface AddonModScormSaveParams {
  scormid: number;
  /** `key` of the attempt. The site gives a number to one that it doesn't know yet. */
  attempt: string;
  /**
   * Tells which device it was. When another one has changed an entry since `revision`, the site refuses with
   * "scormattemptchanged".
   */
  device: string;
  scoes: Record<number, AddonModScormScoState>;
  /**
   * In place of that refusal the device gets an attempt of its own: a copy of this one, in which the given entries are as
   * they are given. What the device sends later for this attempt belongs to the copy. Where no further attempt is
   * allowed the two are joined: of each entry that both have changed, one stays whole (`outweighs`).
   */
  isown?: boolean;
}

export interface AddonModScormSavedRecord {
  attempt: AddonModScormAttemptRecord & { scoes: Record<number, AddonModScormScoState> };
  grade: number;
}
