/** What a practice site knows. Features add fields and content of their own from their `practice.ts`. */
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
}

export type PracticeRole = 'teacher' | 'student';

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
  indent?: number;
  /** 0: no groups, 1: separate groups, 2: visible groups. */
  groupmode?: 0 | 1 | 2;
  /** Its files, by their paths below the site's files. What follows "content/" in a path is the file's place in it. */
  files?: string[];
  /** When something in it last changed, in seconds. */
  timemodified?: number;
  /** Users can open it, but the course page doesn't list it. */
  stealth?: boolean;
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
  participants: Map<number, PracticeRole>;
  sections: PracticeSection[];
  groups?: PracticeGroup[];
  /** Anybody may look into the course. */
  guestAccess?: boolean;
  /** Users may enrol themselves, with the key where there is one. */
  selfEnrolment?: { key?: string; maximum?: number };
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
  /** Who may read it; everybody who is signed in when unset. */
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
  readonly now = Math.floor(Date.now() / 1000);
  /** The largest file that the site takes, in bytes. */
  maxUploadSize = 20971520;

  private readonly completions = new Map<string, PracticeCompletion>();
  private lastId = 1000;

  constructor() {
    this.addPeople();
    this.addCourses();
  }

  nextId(): number {
    return ++this.lastId;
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
  getCompletion(userId: number, { id, completion }: PracticeModule): PracticeCompletion | undefined {
    return completion ? (this.completions.get(`${userId}:${id}`) ?? { state: 0, time: 0 }) : undefined;
  }

  setCompletion(userId: number, moduleId: number, state: number, overrideby?: number): void {
    this.completions.set(`${userId}:${moduleId}`, { state, time: Math.floor(Date.now() / 1000), overrideby });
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

  /** Adds an activity to a course, at the end of a section. */
  addModule(courseId: number, section: number, module: Omit<PracticeModule, 'id' | 'instance'>): PracticeModule {
    const added = { ...module, id: this.nextId(), instance: this.nextId() };
    this.getCourse(courseId)!
      .sections.find((candidate) => candidate.section === section)!
      .modules.push(added);

    return added;
  }

  addFile(path: string, content: string | Buffer, mimetype: string, options: Partial<PracticeFile> = {}): void {
    this.files.set(path, { content: Buffer.from(content), mimetype, timemodified: this.now - DAY, ...options });
  }

  private addPeople(): void {
    const people: Omit<PracticeUser, 'id' | 'password' | 'email'>[] = [
      { username: 'mina', firstname: 'Mina', lastname: 'Sato', city: 'Osaka', country: 'JP' },
      { username: 'ada', firstname: 'Ada', lastname: 'Okafor', city: 'Lagos', country: 'NG' },
      { username: 'omar', firstname: 'عمر', lastname: 'الحداد', city: 'بيروت', country: 'LB' },
      { username: 'lea', firstname: 'Lea', lastname: 'Novák-Černohorská von Hohenzollern-Sigmaringen' },
      { username: 'jonas', firstname: 'Jonas', lastname: 'Lind' },
      { username: 'admin', firstname: 'Site', lastname: 'Administrator', isAdmin: true },
    ];

    people.forEach((person, index) =>
      this.users.push({
        ...person,
        id: index + 2,
        password: 'practice',
        email: `${person.username}@example.org`,
        picture: `user/icon/${person.username}.svg`,
      }),
    );
    for (let number = 1; number <= 1000; number++) {
      this.users.push({
        id: 10000 + number,
        username: `student${number}`,
        password: 'practice',
        firstname: 'Student',
        lastname: String(number).padStart(4, '0'),
        email: `student${number}@example.org`,
      });
    }

    for (const { username, firstname, lastname, id } of this.users.filter(({ picture }) => picture)) {
      const initials = `${[...firstname][0]}${[...lastname][0]}`;
      this.addFile(
        `user/icon/${username}.svg`,
        `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" fill="hsl(${id * 67} 45% 38%)"/>` +
          `<text x="32" y="41" fill="#fff" font-family="sans-serif" font-size="24" text-anchor="middle">${initials}</text></svg>`,
        'image/svg+xml',
        { isPublic: true },
      );
    }
  }

  private addCourses(): void {
    this.categories.push(
      { id: 1, name: 'Sciences', parent: 0, description: '<p>Biology, chemistry and physics.</p>' },
      { id: 2, name: 'Humanities', parent: 0, description: '' },
      { id: 3, name: 'Biology', parent: 1, description: '<p>From cells to ecosystems.</p>' },
    );

    this.addCourse({ id: 1, shortname: 'site', fullname: this.siteName, categoryid: 0, format: 'site' }, ['']);
    this.addCourse(
      {
        id: 2,
        shortname: 'BIO1',
        fullname: 'Cell biology',
        categoryid: 3,
        summary: '<p>How cells are built, how they store energy and how they talk to one another.</p>',
      },
      ['General', 'Week 1: what is a cell?', 'Week 2: membranes', 'Week 3: energy'],
      ['mina', 'omar', 'lea'],
    );
    this.addCourse(
      {
        id: 3,
        shortname: 'HIS2',
        fullname: 'History of the Baltic',
        categoryid: 2,
        summary: '<p>Trade, war and song around one sea, from the Hanse to today.</p>',
        selfEnrolment: { key: 'amber' },
      },
      ['General', 'The Hanse', 'Songs and borders'],
      ['mina', 'lea'],
    );
    this.addCourse(
      {
        id: 4,
        shortname: 'ARB1',
        fullname:
          '<span lang="en" class="multilang">Arabic for beginners</span><span lang="ar" class="multilang">العربية للمبتدئين</span>',
        categoryid: 2,
        summary: '<p dir="rtl">مرحبا بكم في الدورة.</p>',
        selfEnrolment: {},
      },
      ['General', 'الحروف'],
      ['omar'],
    );
    this.addCourse(
      {
        id: 5,
        shortname: 'EMPTY',
        fullname: 'A course with a name that is much longer than anybody would expect a course to have, yet here it is',
        categoryid: 1,
        summary: '',
      },
      ['General'],
      ['mina'],
    );

    const course = this.getCourse(2)!;
    const crowd = course.participants;
    this.users.filter(({ id }) => id > 10000).forEach(({ id }) => crowd.set(id, 'student'));

    course.groups = ['Morning group', 'Evening group', 'Projects & excursions'].map((name, index) => ({
      id: 21 + index,
      name,
      members: new Set([...crowd].filter(([id, role]) => role === 'student' && id % 3 === index).map(([id]) => id)),
    }));
    course.groups[1].members.add(this.getUser('mina')!.id);
  }

  private addCourse(
    course: Partial<PracticeCourse> & Pick<PracticeCourse, 'id' | 'shortname' | 'fullname' | 'categoryid'>,
    sections: string[],
    students: string[] = [],
  ): void {
    const participants = new Map<number, PracticeRole>(students.map((name) => [this.getUser(name)!.id, 'student']));
    participants.set(this.getUser('ada')!.id, 'teacher');

    this.courses.push({
      summary: '',
      format: 'topics',
      startdate: this.now - 30 * DAY,
      enddate: this.now + 90 * DAY,
      visible: true,
      ...course,
      participants: course.id === this.siteCourseId ? new Map() : participants,
      sections: sections.map((name, section) => ({
        id: course.id * 100 + section,
        section,
        name,
        summary: '',
        modules: [],
      })),
    });
  }
}
