/*
 * Plays the server side of the course functions for a practice site, with a world in memory in
 * place of a database. Calls that name one course look it up through a check of what the user may
 * see, and lists are filtered by the same check; the courses that remain are then shaped into
 * answer records. Enrolling changes the world itself, while stars, hidden marks, payment and guest
 * access are kept beside it, in one set of choices per world. The setup step adds the courses on
 * which the dashboard, the custom fields and the tests rely by their fixed ids.
 */
import { completedAt } from '@site/completion';
import { PracticeError, type PracticeContext, definePractice, may } from '@site/practice';
import type { PracticeCourse, PracticeUser, PracticeWorld } from '@site/world';

import type { CoreBlockAnswer } from '../block/server';
import { escape, page } from '../login/practice';
import type { CoreCourseAnswer, CoreCourseEnrolmentMethodRecord, CoreCourseUserOptionsRecord } from './server';

/**
 * In seconds, the unit in which the times of the world are counted here.
 */
const DAY = 86400;
/** Somebody who has been on the site for a long time. */
const COLLECTOR = 'vera';
const COLLECTED_COURSES = 500;

/**
 * Spread first into a new course, so that whatever is named after it wins. The copy is shallow:
 * the courses are handed the same arrays, so none of these may be changed in place.
 */
const EMPTY = { students: [], assistants: [], teachers: [], sections: ['General'] };

/** Somebody whose dashboard holds a block of every type. */
const EVERY_BLOCK = 'lea';

/**
 * The first two sets belong to single users, the last two to the course and so to everybody.
 */
interface Choices {
  /**
   * Entries join the user id and the course id, as in "90:5000", so one set serves all users.
   */
  favourites: Set<string>;
  hidden: Set<string>;
  /** Ids of courses that can be paid for. */
  paid: Set<number>;
  /** Ids of courses that anybody may look into. */
  open: Set<number>;
}

/** What users have chosen, for each site that runs. */
const choices = new WeakMap<PracticeWorld, Choices>();

/**
 * Creates the empty sets on first use and then returns the same object each time, so callers
 * change the sets directly. The weak map lets the choices go together with their world.
 */
function choicesOf(world: PracticeWorld): Choices {
  let found = choices.get(world);
  if (!found) {
    found = { favourites: new Set(), hidden: new Set(), paid: new Set(), open: new Set() };
    choices.set(world, found);
  }

  return found;
}

export default definePractice({
  functions: {
    // The filter has to come first, because ownRecord relies on there being an enrolment.
    // Visibility is not asked: users also get the invisible courses in which they are enrolled.
    core_courses_get_user_courses: (_, context) => ({
      courses: context.world.courses
        .filter(({ participants }) => participants.has(context.user.id))
        .map((course) => ownRecord(course, context)),
    }),

    // Courses the user may not see are dropped silently, so asking for the id of one gives an
    // empty list and not an error.
    core_courses_get_courses: ({ field, value }, context) => ({
      courses: context.world.courses
        .filter((course) => maySee(course, context) && matches(course, field, value))
        .map((course) => record(course, context)),
    }),

    // The text is looked for as one piece, regardless of case, in the names and the summary joined
    // by spaces. Two words match only when they stand next to each other in that order.
    core_courses_search_courses: ({ text, page, perpage }, context) => {
      const wanted = String(text).toLowerCase();
      const found = context.world.courses.filter(
        (course) =>
          course.id !== context.world.siteCourseId &&
          maySee(course, context) &&
          `${course.fullname} ${course.shortname} ${course.summary}`.toLowerCase().includes(wanted),
      );

      // Pages count from 0: page 1 with 20 per page takes the hits 20 to 39. The total covers all
      // pages, and a page behind the end is empty but still carries it.
      return {
        courses: found.slice(page * perpage, (page + 1) * perpage).map((course) => record(course, context)),
        total: found.length,
      };
    },

    // Gives the category asked for and its direct children, or everything below it when
    // addsubcategories is set.
    core_courses_get_categories: ({ categoryid, addsubcategories }, context) => {
      const { categories, courses } = context.world;
      // Climbs from parent to parent until it meets the category asked for. The check for a parent
      // above 0 stops it at the top, where there is no category left to find. It needs every other
      // parent id to exist, and no circle among them.
      const isBelow = (parent: number): boolean =>
        parent === categoryid ||
        (!!addsubcategories && parent > 0 && isBelow(categories.find(({ id }) => id === parent)!.parent));

      // The count covers the courses directly in the category that this user may see, without
      // those of its subcategories.
      return {
        categories: categories
          .filter(({ id, parent }) => id === categoryid || isBelow(parent))
          .map((category) => ({
            ...category,
            coursecount: courses.filter((course) => course.categoryid === category.id && maySee(course, context))
              .length,
          })),
      };
    },

    core_courses_get_enrolment_methods: ({ courseid }, context) => ({
      methods: methodsOf(find(courseid, context), context),
    }),

    // Turns the instance id back into the course id, the reverse of what methodsOf does: 242 / 10
    // rounds down to course 24.
    core_courses_get_guest_info: ({ instanceid }, { world }) => ({
      id: instanceid,
      enabled: choicesOf(world).open.has(Math.floor(instanceid / 10)),
      passwordrequired: false,
    }),

    // The order of the checks decides which error the user gets: a wrong key is reported even when
    // the course is full. Nothing changes in the world before all of them have passed.
    core_courses_create_self_enrolment: ({ courseid, instanceid, password }, context) => {
      const course = find(courseid, context);
      const { selfEnrolment, participants } = course;

      // Comes first so that asking twice does no harm, for example when the first answer got lost
      // on its way.
      if (participants.has(context.user.id)) {
        return { enrolled: true };
      }
      // The id must be that of this course's own self enrolment, such as 221 for course 22; the id
      // of its guest access does not do.
      if (!selfEnrolment || !methodsOf(course, context).some(({ id, type }) => type === 'self' && id === instanceid)) {
        throw new PracticeError('enrolnotpossible', "You can't enrol yourself in this course.");
      }
      // A missing key fails here just as a wrong one does. For a course without a key, whatever
      // was sent is ignored.
      if (selfEnrolment.key && password !== selfEnrolment.key) {
        throw new PracticeError('enrolinvalidkey', 'This is not the right key. Ask your teacher for it.');
      }
      // Teachers take up places too: course 22 allows 2 and starts with one student and one
      // teacher, so it is full from the beginning. Without a maximum there is no limit.
      if (selfEnrolment.maximum && participants.size >= selfEnrolment.maximum) {
        throw new PracticeError('enrolfull', 'This course is full. Nobody else can enrol for now.');
      }
      context.world.enrol(course, context.user.id, 'student');

      return { enrolled: true };
    },

    // One course that the user may not see makes the whole call fail, since find throws inside the
    // loop. Administrators get the standard options without being enrolled.
    core_courses_get_navigation_options: ({ courseids }, context) => ({
      courses: courseids.map((courseid) => {
        const course = find(courseid, context);
        const available = !!context.user.isAdmin || course.participants.has(context.user.id);

        return {
          courseid,
          options: [
            ...['participants', 'blogs', 'calendar', 'tags'].map((name) => ({ name, available })),
            ...optionsOf('navigation', course, context),
          ],
        };
      }),
    }),

    // Here the right to edit the course decides about the standard options, not enrolment; those
    // from features decide for themselves.
    core_courses_get_administration_options: ({ courseids }, context) => ({
      courses: courseids.map((courseid) => {
        const course = find(courseid, context);
        const available = may('core:editcourse', { course }, context);

        return {
          courseid,
          options: [
            ...['update', 'reports', 'editcompletion'].map((name) => ({ name, available })),
            ...optionsOf('administration', course, context),
          ],
        };
      }),
    }),

    // Courses are handled one after the other, and own throws for one in which the user is not
    // enrolled. What came before it in the list stays changed.
    core_courses_update_favourites: ({ courses }, context) => {
      courses.forEach(({ id, favourite }) =>
        keep(choicesOf(context.world).favourites, own(id, context), favourite, context),
      );

      return {};
    },

    // Hides a course for this user alone; the visible flag of the course is another matter and is
    // not touched.
    core_courses_update_hidden: ({ courses }, context) => {
      courses.forEach(({ id, hidden }) => keep(choicesOf(context.world).hidden, own(id, context), hidden, context));

      return {};
    },

    core_courses_get_dashboard_blocks: (_, { user }) => ({
      blocks: [
        { name: 'timeline', visible: true, instanceid: 71 },
        {
          name: 'myoverview',
          visible: true,
          instanceid: 72,
          config: { groups: [{ name: 'With laboratory', courseids: [2, 22] }] },
        },
        ...(user.username === EVERY_BLOCK ? moreBlocks() : []),
      ],
    }),
  },

  pages: {
    '/course': (_, response, { world }, url) => {
      // Nobody needs to be signed in here, so only visible courses are found. The summary is
      // markup already and goes in as it is, while the short name is escaped.
      const course = world.courses.find(({ id, visible }) => visible && id === Number(url.searchParams.get('id')));
      page(response, escape(course?.shortname ?? 'No such course'), course?.summary ?? '');
    },

    // The practice site sends nobody to a real payment service.
    '/enrol': (request, response, { site }, url) =>
      page(
        response,
        'Payment',
        site.signedIn(request)
          ? `<p>This is only practice: it costs nothing.</p><form method="post" action="/enrol/paid?id=${Number(url.searchParams.get('id'))}"><button>Pay</button></form>`
          : '<p>You are not signed in.</p>',
      ),

    '/enrol/paid': (request, response, { site, world }, url) => {
      const course = world.getCourse(Number(url.searchParams.get('id')));
      const user = site.signedIn(request);
      // Only the posted form enrols, so merely opening this address, which is also the return
      // address of the payment method, changes nothing. The course must be one that can be paid
      // for.
      if (request.method === 'POST' && course && user && choicesOf(world).paid.has(course.id)) {
        world.enrol(course, user.id, 'student');
      }
      page(response, 'Thank you', `<p><a href="/course?id=${course?.id ?? 0}">Go to your course</a></p>`);
    },
  },

  setup(world) {
    addCatalogue(world);
    addCollector(world);
  },
});

/**
 * The last block has the same name as one that everybody gets, but is not visible: a dashboard
 * that ignored the flag would show the timeline twice.
 */
function moreBlocks(): CoreBlockAnswer[] {
  return [
    { name: 'recentlyaccesseditems', visible: true, instanceid: 73 },
    { name: 'recentlyaccessedcourses', visible: true, instanceid: 74 },
    { name: 'starredcourses', visible: true, instanceid: 75 },
    {
      name: 'html',
      visible: true,
      instanceid: 76,
      contents: {
        title: 'From the library',
        content: '<p>The reading room is open <b>until ten</b> before the exams.</p>',
        footer: '<p>Ask at the desk for a key.</p>',
      },
    },
    { name: 'course_list', visible: true, instanceid: 77 },
    { name: 'timeline', visible: false, instanceid: 78 },
  ];
}

/**
 * Offers one course for each way in: 21 is open to all who enrol themselves, 22 has a limit, 23
 * costs money, 24 lets guests look, and 25 has no method at all. Keep the ids: record gives custom
 * fields to 21, the dashboard groups 22, and tests use 22 and 24.
 */
function addCatalogue(world: PracticeWorld): void {
  const reefs = world.addCourse({
    ...EMPTY,
    id: 21,
    shortname: 'MAR3',
    fullname: 'Life on coral reefs',
    categoryid: 3,
    summary:
      '<p>A reef is a town that builds itself. We count its inhabitants, watch who cleans whom, and find out what warm water does to them.</p><p>You need no diving licence: the sea comes to you in films and data.</p>',
    image: 'course/21/reef.svg',
    selfEnrolment: {},
    teachers: ['jonas'],
  });
  // Stored under the very path the course carries as its image, since record builds the file
  // address from that path.
  world.addFile(reefs.image!, REEF, 'image/svg+xml', { isPublic: true });

  world.addCourse({
    ...EMPTY,
    id: 22,
    shortname: 'LAB',
    fullname: 'Laboratory practice for six',
    categoryid: 3,
    summary: '<p>Six people, six benches, one fume hood.</p>',
    selfEnrolment: { maximum: 2 },
    students: ['lea'],
    teachers: ['jonas'],
  });

  world.addCourse({
    ...EMPTY,
    id: 23,
    shortname: 'PHO',
    fullname: 'Photography at night',
    categoryid: 2,
    summary: '<p>Bring a tripod and a warm coat.</p>',
  });
  choicesOf(world).paid.add(23);

  world.addCourse({
    ...EMPTY,
    id: 24,
    shortname: 'OPEN',
    fullname: 'How to learn',
    categoryid: 2,
    summary: '<p>Anybody may look into this course.</p>',
    guestAccess: true,
  });
  choicesOf(world).open.add(24);

  world.addCourse({
    ...EMPTY,
    id: 25,
    shortname: 'ETH',
    fullname: 'Ethics of research',
    categoryid: 2,
    summary: '<p>Your teachers enrol you in this course.</p>',
  });

  // The user must already be in the world when setup runs. The key has the same form that keep and
  // ownRecord build.
  const mina = world.getUser('mina')!;
  choicesOf(world).favourites.add(`${mina.id}:2`);
}

/** Its courses are hidden, so that nobody else finds them in every list. */
function addCollector(world: PracticeWorld): void {
  const user: PracticeUser = {
    id: 90,
    username: COLLECTOR,
    password: 'practice',
    firstname: 'Vera',
    lastname: 'Lindqvist',
    email: `${COLLECTOR}@example.org`,
  };
  // Added before the courses, because each of them names this user as its teacher.
  world.users.push(user);
  const subjects = [
    'Algebra',
    'Botany',
    'Chemistry',
    'Drawing',
    'Ecology',
    'French',
    'Geology',
    'Hydraulics',
    'Italian',
    'Jazz',
  ];

  // Walks through all ten subjects before the year goes up, which gives 50 years, 1975 to 2024.
  // Number 23, for example, is subject 3 in year 1975 + 2: "Drawing 1977", short "DRA1977", with
  // id 5023. Ids and short names therefore stay unique.
  for (let number = 0; number < COLLECTED_COURSES; number++) {
    const subject = subjects[number % subjects.length];
    const year = 1975 + Math.floor(number / subjects.length);
    world.addCourse({
      ...EMPTY,
      id: 5000 + number,
      shortname: `${subject.slice(0, 3).toUpperCase()}${year}`,
      fullname: `${subject} ${year}`,
      teachers: [COLLECTOR],
      summary: `<p>${subject}, as it was taught in ${year}.</p>`,
      visible: false,
    });
  }
}

/** Those that features bring. */
function optionsOf(
  kind: keyof PracticeContext['site']['courseOptions'],
  course: PracticeCourse,
  context: PracticeContext,
): CoreCourseUserOptionsRecord['options'] {
  // Each feature's function is asked anew for this course and this user; the name it is registered
  // under becomes the name of the option.
  return [...context.site.courseOptions[kind]].map(([name, option]) => ({ name, available: option(course, context) }));
}

/**
 * Gives the same error for a course that does not exist and one the user may not see, so the
 * answer does not tell them apart. The id may also come as text.
 */
function find(id: number, context: PracticeContext): PracticeCourse {
  const course = context.world.getCourse(Number(id));
  if (!course || !maySee(course, context)) {
    throw new PracticeError('coursenotfound', 'There is no such course.');
  }

  return course;
}

/**
 * Stricter than find: administrators can see every course, but have to be enrolled to star or hide
 * one.
 */
function own(id: number, context: PracticeContext): PracticeCourse {
  const course = find(id, context);
  if (!course.participants.has(context.user.id)) {
    throw new PracticeError('notenrolled', 'You are not enrolled in this course.');
  }

  return course;
}

/**
 * Setting the same wish twice changes nothing: a set holds an entry once, and deleting one that is
 * not there has no effect.
 */
function keep(set: Set<string>, { id }: PracticeCourse, wanted: boolean, { user }: PracticeContext): void {
  if (wanted) {
    set.add(`${user.id}:${id}`);
  } else {
    set.delete(`${user.id}:${id}`);
  }
}

/**
 * An invisible course can still be seen by administrators and by its participants, whatever their
 * role.
 */
function maySee({ visible, participants }: PracticeCourse, { user }: PracticeContext): boolean {
  return visible || !!user.isAdmin || participants.has(user.id);
}

/**
 * Without a field every course matches. Values are compared as text, so category "3" finds courses
 * 21 and 22, among others it may hold. An unknown field is an error and not an empty result.
 */
function matches(course: PracticeCourse, field: string | undefined, value: string | undefined): boolean {
  switch (field) {
    case undefined:
    case '':
      return true;
    case 'id':
      return String(course.id) === value;
    case 'category':
      return String(course.categoryid) === value;
    case 'shortname':
      return course.shortname === value;
    default:
      throw new PracticeError('invalidparameter', `Courses have no field "${field}".`);
  }
}

/**
 * Builds the list anew at each call, from the course itself and from the choices. Self enrolment
 * comes first when there is one, and tests that take the first method count on that.
 */
function methodsOf(
  { id, selfEnrolment }: PracticeCourse,
  { site, world }: PracticeContext,
): CoreCourseEnrolmentMethodRecord[] {
  const methods: CoreCourseEnrolmentMethodRecord[] = [];
  // The id is ten times the course id plus a digit for the kind: payment for course 23 is 233. The
  // digit has to stay below 10, or ids would run into those of the next course.
  const add = (number: number, type: string, name: string, more: object = {}): number =>
    methods.push({ id: id * 10 + number, courseid: id, type, name, enabled: true, ...more });

  if (selfEnrolment) {
    add(1, 'self', selfEnrolment.key ? 'With the key of your class' : 'Enrol yourself');
  }
  if (choicesOf(world).open.has(id)) {
    add(2, 'guest', 'Guest access');
  }
  if (choicesOf(world).paid.has(id)) {
    add(3, 'paypal', 'PayPal', {
      enrolurl: `${site.url}/enrol?id=${id}`,
      returnurl: `${site.url}/enrol/paid`,
      courseurl: `${site.url}/course?id=${id}`,
    });
  }

  return methods;
}

/**
 * What anybody who may see the course gets to know about it; nothing in it depends on who asks.
 */
function record(course: PracticeCourse, context: PracticeContext): CoreCourseAnswer {
  const { site, world } = context;
  // Only the role "teacher" makes a contact; assistants are left out. Each participant must be a
  // user of the world.
  const teachers = [...course.participants]
    .filter(([, { role }]) => role === 'teacher')
    .map(([id]) => world.getUser(id)!)
    .map(({ id, firstname, lastname, picture }) => ({
      id,
      fullname: `${firstname} ${lastname}`,
      userpictureurl: picture ? site.fileUrl(picture) : '',
    }));

  return {
    id: course.id,
    fullname: course.fullname,
    displayname: course.fullname,
    shortname: course.shortname,
    categoryid: course.categoryid,
    categoryname: world.categories.find(({ id }) => id === course.categoryid)?.name ?? '',
    summary: course.summary,
    format: course.format,
    startdate: course.startdate,
    enddate: course.enddate,
    visible: Number(course.visible),
    contacts: teachers,
    customfields:
      course.id === 21
        ? [
            { name: 'Credits', shortname: 'credits', type: 'text', value: '5' },
            { name: 'Room', shortname: 'room', type: 'text', value: '' },
          ]
        : [],
    overviewfiles: course.image
      ? [
          {
            filename: course.image.split('/').pop()!,
            fileurl: site.fileUrl(course.image),
            filesize: REEF.length,
            timemodified: world.now - DAY,
            mimetype: 'image/svg+xml',
          },
        ]
      : [],
    enrolmentmethods: methodsOf(course, context).map(({ type }) => type),
    url: `${site.url}/course?id=${course.id}`,
    enablecompletion: true,
  };
}

/**
 * Adds what concerns the user alone to the common record. The user must be enrolled, or reading
 * the role fails.
 */
function ownRecord(course: PracticeCourse, context: PracticeContext): CoreCourseAnswer {
  const key = `${context.user.id}:${course.id}`;
  const enrolment = course.participants.get(context.user.id)!;
  // Every role other than student counts here, so assistants have no progress and no completion
  // either.
  const isTeacher = enrolment.role !== 'student';
  const completed = !isTeacher && !!completedAt(course, context.user.id);

  // Without a recorded visit, one is derived from the id: course 21 was last opened 21 * 60 = 1260
  // seconds ago. Higher ids thus lie further back, and sorting by last visit has a definite order.
  return {
    ...record(course, context),
    completionusertracked: !isTeacher,
    completed,
    // Whoever has completed the course is done, also with what was left out.
    progress: isTeacher ? null : completed ? 100 : context.world.getProgress(context.user.id, course),
    isfavourite: choicesOf(context.world).favourites.has(key),
    hidden: choicesOf(context.world).hidden.has(key),
    lastaccess: enrolment.lastaccess ?? context.world.now - course.id * 60,
  };
}

/**
 * May stand below its users, because they read it only when their functions run, after the whole
 * module has been loaded.
 */
const REEF = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 320" preserveAspectRatio="xMidYMid slice">
<defs><linearGradient id="s" x2="0" y2="1"><stop stop-color="#8fd3e8"/><stop offset="1" stop-color="#0d4f74"/></linearGradient></defs>
<rect width="640" height="320" fill="url(#s)"/>
<g fill="none" stroke-linecap="round" stroke-width="16"><path d="M90 320v-90m0 40-36-40m36 20 34-44" stroke="#f08a6c"/>
<path d="M520 320V200m0 60-40-44m40 10 40-50" stroke="#e8657f"/><path d="M300 320v-60m0 20-26-26m26 10 30-30" stroke="#f6c15b"/></g>
<g fill="#ffd978"><path d="M200 120q34-26 68 0-34 26-68 0l-20-16v32z"/><path d="M400 80q24-18 48 0-24 18-48 0l-14-11v22z"/></g></svg>`;
