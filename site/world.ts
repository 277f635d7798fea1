import type { PracticeCourseCompletion } from './completion';

/** Everything that a practice site holds. Features add fields and content from their `practice.ts`. */
export interface PracticeUser {
  id: number;
  username: string;
  password: string;
  firstname: string;
  lastname: string;
  email: string;
  city?: string;
  country?: string;
  lang?: string;
  /** Path of the picture below the site's files. */
  picture?: string;
  description?: string;
  suspended?: boolean;
  /** The site refuses every other call until it is done. */
  mustChangePassword?: boolean;
  mustAcceptPolicy?: boolean;
  isAdmin?: boolean;
  /** The site takes no files of this user. */
  mayNotUpload?: boolean;
  /** In bytes; 0 for none. */
  quota?: number;
  /** The file areas that the user may see; both unless given. */
  fileAreas?: ('private' | 'site')[];
}

/** An assistant teaches and grades without changing the course, and only in the groups that they belong to. */
export type PracticeRole = 'student' | 'assistant' | 'teacher';

export interface PracticeEnrolment {
  role: PracticeRole;
  /** In seconds. The user may be in the course only between these times; 0 stands for no end. */
  timestart: number;
  timeend: number;
  suspended?: boolean;
  lastaccess?: number;
}

export interface PracticeModule {
  /** Id of the course module. */
  id: number;
  modname: string;
  /** Id of the activity among those of its type. */
  instance: number;
  name: string;
  description?: string;
  /** What the activity's own practice functions need. */
  data?: any;
  visible?: boolean;
  /** Markup that says why the user can't open it yet. */
  availabilityinfo?: string;
  /** 0: none, 1: by hand, 2: automatic. */
  completion?: number;
  /** Automatic completion waits for more than a look at the activity, such as a grade. */
  needsMoreThanView?: boolean;
  /** When a user has done it without another word, such as by the end of a time limit, in seconds; 0 for not yet. */
  doneAt?(userId: number): number;
  indent?: number;
  /** 0: no groups, 1: separate groups, 2: visible groups. */
  groupmode?: 0 | 1 | 2;
  /** Its files, by their paths below the site's files. What follows "content/" in a path is the file's place in it. */
  files?: string[];
  /** When something in it last changed, in seconds. */
  timemodified?: number;
  /** Users can open it, but the course page doesn't list it. */
  stealth?: boolean;
  /** Who may do what in it, where that differs from the usual (`Practice.rights`). */
  rights?: Record<string, PracticeRole[]>;
}

/** What a user has achieved in an activity. */
export interface PracticeCompletion {
  /** 0: not yet, 1: done, 2: passed, 3: failed. */
  state: number;
  time: number;
  /** Id of the user who set the state in place of the rules. */
  overrideby?: number;
}

export interface PracticeSection {
  id: number;
  section: number;
  name: string;
  summary: string;
  visible?: boolean;
  availabilityinfo?: string;
  modules: PracticeModule[];
}

export interface PracticeGroup {
  id: number;
  name: string;
  members: Set<number>;
}

export interface PracticeCourse {
  id: number;
  shortname: string;
  fullname: string;
  summary: string;
  categoryid: number;
  format: string;
  startdate: number;
  enddate: number;
  visible: boolean;
  /** Path of the picture below the site's files. */
  image?: string;
  /** By the id of the user. `PracticeWorld.enrol` adds one. */
  participants: Map<number, PracticeEnrolment>;
  sections: PracticeSection[];
  groups: PracticeGroup[];
  /** Anybody may look into the course. */
  guestAccess?: boolean;
  /** Users may enrol themselves, with the key where there is one. */
  selfEnrolment?: { key?: string; maximum?: number };
  /** What students have to reach to complete the course. */
  completion?: PracticeCourseCompletion;
}

/** What a course is made from. Everything but its name has a usual value. */
export interface PracticeCourseOptions extends Partial<
  Omit<PracticeCourse, 'id' | 'participants' | 'sections' | 'groups'>
> {
  fullname: string;
  /** Only the school's own courses have numbers that stand in the code. */
  id?: number;
  /** Names of the sections, the first of which stands above the others. */
  sections?: string[];
  /** User names. */
  students?: string[];
  assistants?: string[];
  teachers?: string[];
  /** User names of the members, by the name of the group. */
  groups?: Record<string, string[]>;
}

/** Something that the site tells a user. The names are those of the server interface. */
export interface PracticeNotification {
  id: number;
  useridto: number;
  /** 0: the site itself. */
  useridfrom: number;
  subject: string;
  /** Markup. */
  mobiletext: string;
  component: string;
  eventtype: string;
  /** Below the address of the site, or elsewhere: "/course?id=2". So is `appurl` in `customdata`. */
  contexturl?: string;
  courseid?: number;
  customdata?: Record<string, unknown>;
  timecreated: number;
  /** 0: not yet. */
  timeread: number;
}

export interface PracticeCategory {
  id: number;
  name: string;
  parent: number;
  description: string;
}

/** A file of the site. Its path is what follows `/pluginfile/` in its address. */
export interface PracticeFile {
  content: Buffer | (() => Buffer);
  mimetype: string;
  timemodified: number;
  /** Only who may open this activity may read it. Without this and `allowed`, everybody who is signed in may. */
  cmid?: number;
  allowed?(user: PracticeUser): boolean;
  /** Readable without an account. */
  isPublic?: boolean;
}

const DAY = 86400;

export class PracticeWorld {
  readonly users: PracticeUser[] = [];
  readonly categories: PracticeCategory[] = [];
  readonly courses: PracticeCourse[] = [];
  readonly files = new Map<string, PracticeFile>();
  /** The site home. */
  readonly siteCourseId = 1;
  readonly siteName = 'Northfield College';
  readonly notifications: PracticeNotification[] = [];
  /** When the site started, in seconds. Its content has its dates from here: see `inDays`. */
  readonly now = Math.floor(Date.now() / 1000);
  /** The largest file that the site takes, in bytes. */
  maxUploadSize = 20971520;

  private readonly completions = new Map<string, PracticeCompletion>();
  /** Ids that are written in the code are smaller. */
  private lastId = 100000;
  private passed = 0;

  /** An id that nothing else on the site has. */
  nextId(): number {
    return ++this.lastId;
  }

  /** The time on the site's clock, in seconds: what users do gets its dates from here, and deadlines are held to it. */
  get time(): number {
    return Math.floor(Date.now() / 1000) + this.passed;
  }

  /** The same time for those who need it exactly. */
  get milliseconds(): number {
    return Date.now() + this.passed * 1000;
  }

  /** Moves the site's clock forward, so that a test needn't wait for a deadline. */
  pass(seconds: number): void {
    this.passed += seconds;
  }

  /** Gives a time this many days after the start of the site, or before it. */
  inDays(days: number): number {
    return this.now + Math.round(days * DAY);
  }

  getUser(idOrName: number | string): PracticeUser | undefined {
    return this.users.find(({ id, username }) => id === idOrName || username === idOrName);
  }

  getCourse(id: number): PracticeCourse | undefined {
    return this.courses.find((course) => course.id === id);
  }

  getModule(cmid: number): { course: PracticeCourse; section: PracticeSection; module: PracticeModule } | undefined {
    for (const course of this.courses) {
      for (const section of course.sections) {
        const module = section.modules.find(({ id }) => id === cmid);
        if (module) {
          return { course, section, module };
        }
      }
    }

    return undefined;
  }

  getModules<T = any>(modname: string, courseIds?: number[]): (PracticeModule & { course: number; data: T })[] {
    return this.courses
      .filter(({ id }) => !courseIds?.length || courseIds.includes(id))
      .flatMap((course) =>
        course.sections.flatMap(({ modules }) =>
          modules.filter((module) => module.modname === modname).map((module) => ({ ...module, course: course.id })),
        ),
      ) as (PracticeModule & { course: number; data: T })[];
  }

  /** Nothing for an activity whose completion is not tracked. */
  getCompletion(userId: number, { id, completion, doneAt }: PracticeModule): PracticeCompletion | undefined {
    const known = this.completions.get(`${userId}:${id}`);
    const time = (completion === 2 && !known && doneAt?.(userId)) || 0;

    return completion ? (known ?? { state: time ? 1 : 0, time }) : undefined;
  }

  setCompletion(userId: number, moduleId: number, state: number, overrideby?: number): void {
    this.completions.set(`${userId}:${moduleId}`, { state, time: this.time, overrideby });
  }

  /** How much of the course a user has completed, in percent; null when nothing in it is tracked. */
  getProgress(userId: number, course: PracticeCourse): number | null {
    const states = course.sections
      .flatMap(({ modules }) => modules)
      .filter(({ visible, availabilityinfo }) => visible !== false && !availabilityinfo)
      .map((module) => this.getCompletion(userId, module)?.state)
      .filter((state) => state !== undefined);

    return states.length ? (states.filter((state) => state === 1 || state === 2).length / states.length) * 100 : null;
  }

  /** Adds a course, with a few people of each role unless it names its own. */
  addCourse({
    sections = ['General', 'Week 1'],
    students = ['mina', 'omar', 'lea'],
    assistants = ['jonas'],
    teachers = ['ada'],
    groups = {},
    ...options
  }: PracticeCourseOptions): PracticeCourse {
    const course: PracticeCourse = {
      shortname: options.fullname,
      summary: '',
      categoryid: 1,
      format: 'topics',
      startdate: this.inDays(-30),
      enddate: 0,
      visible: true,
      id: this.nextId(),
      ...options,
      participants: new Map(),
      sections: sections.map((name, section) => ({ id: this.nextId(), section, name, summary: '', modules: [] })),
      groups: Object.entries(groups).map(([name, members]) => ({
        id: this.nextId(),
        name,
        members: new Set(members.map((member) => this.getUser(member)!.id)),
      })),
    };
    this.courses.push(course);
    students.forEach((name) => this.enrol(course, name, 'student'));
    assistants.forEach((name) => this.enrol(course, name, 'assistant'));
    teachers.forEach((name) => this.enrol(course, name, 'teacher'));

    return course;
  }

  /** A course that several features fill together. */
  shareCourse(options: PracticeCourseOptions): PracticeCourse {
    return this.courses.find(({ fullname }) => fullname === options.fullname) ?? this.addCourse(options);
  }

  enrol(
    course: PracticeCourse,
    idOrName: number | string,
    role: PracticeRole,
    more: Partial<PracticeEnrolment> = {},
  ): void {
    const { id } = this.getUser(idOrName)!;
    course.participants.set(id, { role, timestart: course.startdate, timeend: 0, ...more });
  }

  /** Adds an activity to a course, at the end of a section. Its files are for those who may open it. */
  addModule(courseId: number, section: number, module: Omit<PracticeModule, 'id' | 'instance'>): PracticeModule {
    const added = { ...module, id: this.nextId(), instance: this.nextId() };
    this.getCourse(courseId)!
      .sections.find((candidate) => candidate.section === section)!
      .modules.push(added);
    added.files?.forEach((path) => (this.files.get(path)!.cmid ??= added.id));

    return added;
  }

  /** Tells a user something, from the site itself unless it names a sender. */
  notify(
    idOrName: number | string,
    notification: Partial<PracticeNotification> & Pick<PracticeNotification, 'subject' | 'component' | 'eventtype'>,
  ): PracticeNotification {
    const added = {
      mobiletext: '',
      useridfrom: 0,
      timecreated: this.time,
      timeread: 0,
      ...notification,
      id: this.nextId(),
      useridto: this.getUser(idOrName)!.id,
    };
    this.notifications.push(added);

    return added;
  }

  addFile(path: string, content: string | Buffer, mimetype: string, options: Partial<PracticeFile> = {}): void {
    this.files.set(path, { content: Buffer.from(content), mimetype, timemodified: this.now - DAY, ...options });
  }
}
