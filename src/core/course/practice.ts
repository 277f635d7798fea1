/*
 * Answers a practice site's web service calls about course contents, modules, updates and
 * completion, and serves a small page for a module. A call passes enterCourse or enterModule and
 * then reads or changes the world that the calls share, so a mark set by one call shows up in the
 * records of the next. The records nest: a section's record holds module records, and each of
 * these holds a completion record. The setup adds one very large course to the same world.
 */
import type { ServerAnswer } from '@classes/server';
import { escape, page } from '@core/login/practice';
import {
  type PracticeContext,
  PracticeError,
  definePractice,
  enterCourse,
  enterModule,
  may,
  mayOpen,
} from '@site/practice';
import type { PracticeCourse, PracticeModule, PracticeSection, PracticeWorld } from '@site/world';

import type { CoreCourseCompletionRecord, CoreCourseSectionRecord } from './server';

/**
 * Id of the extra section that core_course_get_contents appends for stealth modules.
 */
const STEALTH_SECTION = -1;
/**
 * Names for modnametranslated. A type without an entry gets its modname with a capital, so "forum"
 * becomes "Forum".
 */
const TYPES: Record<string, string> = {
  assign: 'Assignment',
  attendance: 'Attendance',
  data: 'Database',
  imscp: 'Content package',
  lti: 'External tool',
  page: 'Page',
  quiz: 'Quiz',
  resource: 'File',
  scorm: 'Learning package',
  url: 'Link',
};

type ModuleWithFiles = ServerAnswer<'core_course_get_module'>['module'];

export default definePractice({
  functions: {
    core_course_get_contents: ({ courseid }, context) => {
      const course = enterCourse(courseid, context);
      const enrolment = course.participants.get(context.user.id);
      if (enrolment) {
        enrolment.lastaccess = context.world.now;
      }
      // Only an explicit false hides a section: one with no visible value is listed for everybody
      // who can enter the course.
      const sections = course.sections
        .filter((section) => section.visible !== false || may('core:viewhidden', { course }, context))
        .map((section) => sectionRecord(course, section, context));
      // sectionRecord leaves stealth modules out, so collecting them here lists each of them once,
      // under the extra section at the end.
      const stealth = course.sections.flatMap((section) =>
        section.modules
          .filter((module) => module.stealth)
          .map((module) => moduleRecord(course, section, module, context)),
      );
      if (stealth.length) {
        sections.push({
          id: STEALTH_SECTION,
          section: -1,
          name: '',
          summary: '',
          visible: 1,
          uservisible: true,
          modules: stealth,
        });
      }

      return { sections };
    },

    core_course_get_module: ({ cmid }, context) => ({ module: recordOf(cmid, context) }),

    core_course_get_module_by_instance: ({ modname, instance }, context) => {
      const module = context.world.getModules(modname).find((candidate) => candidate.instance === Number(instance));

      // With no match, id 0 goes on to recordOf, which leaves the outcome to the same path as any
      // other id.
      return { module: recordOf(module?.id ?? 0, context) };
    },

    core_course_view_module: ({ cmid }, context) => {
      const { module } = enterModule(cmid, context);
      // Viewing completes a module only with tracking 2, with no further condition, and while its
      // state is missing or 0. A state that is already set is left alone, so a second view doesn't
      // write it again.
      if (
        module.completion === 2 &&
        !module.needsMoreThanView &&
        !context.world.getCompletion(context.user.id, module)?.state
      ) {
        context.world.setCompletion(context.user.id, module.id, 1);
      }

      return { completiondata: completionRecord(module, context) };
    },

    core_course_check_updates: ({ courseid, tocheck }, context) => {
      enterCourse(courseid, context);

      return {
        modules: tocheck.flatMap(({ cmid, since }) => {
          // A module that the user may not open, or that has no timemodified, counts as 0 and is
          // left out without an error. The comparison is strict: changed at 500, a module is
          // reported for a since of 499 but not for 500.
          const timeupdated = (mayOpen(cmid, context) && context.world.getModule(cmid)?.module.timemodified) || 0;

          return timeupdated > since ? [{ cmid, updates: [{ name: 'configuration', timeupdated }] }] : [];
        }),
      };
    },

    core_completion_set_module_state: ({ cmid, completed }, context) => {
      const { module } = enterModule(cmid, context);
      // Tracking 1 is the kind that users mark themselves. Any other value throws before the world
      // is changed.
      if (module.completion !== 1) {
        throw new PracticeError('cannotmanualctrack', 'The site decides when this activity is done.');
      }
      context.world.setCompletion(context.user.id, module.id, completed ? 1 : 0);

      return { completiondata: completionRecord(module, context)! };
    },
  },

  pages: {
    '/module': (request, response, { site, world }, url) => {
      const user = site.signedIn(request);
      let title = 'You are not signed in.';
      try {
        // A refusal by enterModule is shown as the title instead of failing the request. Both
        // names and messages are escaped below, since they end up in the page.
        title = user ? enterModule(Number(url.searchParams.get('id')), { site, world, user }).module.name : title;
      } catch (error) {
        title = (error as Error).message;
      }
      page(response, escape(title), '');
    },
  },

  setup: addThousandSteps,
});

/** A course that is as large as courses get. */
function addThousandSteps(world: PracticeWorld): void {
  const topics = [
    'Numbers',
    'Fractions',
    'Equations',
    'Functions',
    'Triangles',
    'Vectors',
    'Limits',
    'Derivatives',
    'Integrals',
    'Chance',
  ];
  const steps = ['Read this first', 'A worked example', 'Try it yourself', 'Common mistakes', 'For the curious'];
  // Section 0 becomes "Numbers 1", section 10 "Numbers 2" and section 99 "Chance 10".
  const names = Array.from(
    { length: 100 },
    (_, section) => `${topics[section % topics.length]} ${Math.floor(section / topics.length) + 1}`,
  );
  const { id, sections } = world.addCourse({
    id: 6,
    shortname: 'MATH1000',
    fullname: 'Mathematics in a thousand steps',
    summary: '<p>From counting to calculus, one small step at a time.</p>',
    startdate: world.inDays(-1),
    sections: names,
    students: ['mina'],
    assistants: [],
  });

  for (const { section, name } of sections) {
    // Every fifth section gets a summary that names the topic before its own, as adding 9 modulo
    // 10 is one step back: section 5, on vectors, names "Triangles", and section 0 wraps round to
    // "Chance". The section number also serves as the index, so the two must agree.
    if (section % 5 === 0) {
      sections[section].summary =
        `<p>Four lessons of five steps each. Leave out what you know from <em>${topics[(section + 9) % topics.length]}</em>.</p>`;
    }
    // Twenty steps make four lessons of five. Step 7 is "lesson 2: try it yourself" with tracking
    // 7 % 3 = 1, and it is one of the two in a section, 7 and 17, that have a description.
    for (let step = 0; step < 20; step++) {
      world.addModule(id, section, {
        modname: 'page',
        name: `${name}, lesson ${Math.floor(step / 5) + 1}: ${steps[step % 5].toLowerCase()}`,
        completion: step % 3,
        description:
          step % 10 === 7
            ? '<p>Take a sheet of paper and a pencil before you open this. The drawing matters more than the result.</p>'
            : '',
      });
    }
  }
  const mina = world.getUser('mina')!.id;
  // Must follow the loop, which adds the modules. Steps with tracking 0 are skipped, so 13 of the
  // 20 added to the first section start out done.
  sections[0].modules.filter(({ completion }) => completion).forEach((step) => world.setCompletion(mina, step.id, 1));
}

/** What a course lists may be looked up while it is closed too. */
function recordOf(cmid: number, context: PracticeContext): ModuleWithFiles {
  const listed = context.world.getModule(Number(cmid));
  // True only for a module that is restricted but not hidden, in a section that isn't hidden.
  // enterCourse comes last, so the course's own check still applies although enterModule is passed
  // over.
  const isClosed =
    listed?.module.availabilityinfo &&
    listed.module.visible !== false &&
    listed.section.visible !== false &&
    enterCourse(listed.course.id, context);
  const { course, section, module } = isClosed ? listed : enterModule(cmid, context);

  return moduleRecord(course, section, module, context);
}

function sectionRecord(
  course: PracticeCourse,
  section: PracticeSection,
  context: PracticeContext,
): CoreCourseSectionRecord {
  // A restricted section stays in the list with its availabilityinfo, but without summary and
  // modules.
  const uservisible = may('core:viewhidden', { course }, context) || !section.availabilityinfo;

  return {
    id: section.id,
    section: section.section,
    name: section.name,
    summary: uservisible ? section.summary : '',
    visible: Number(section.visible ?? true),
    uservisible,
    availabilityinfo: section.availabilityinfo,
    modules: uservisible
      ? section.modules
          .filter(
            (module) => !module.stealth && (module.visible !== false || may('core:viewhidden', { course }, context)),
          )
          .map((module) => moduleRecord(course, section, module, context))
      : [],
  };
}

function moduleRecord(
  course: PracticeCourse,
  section: PracticeSection,
  module: PracticeModule,
  context: PracticeContext,
): ModuleWithFiles {
  const { site, world } = context;
  const uservisible = may('core:viewhidden', { course }, context) || !module.availabilityinfo;
  const contents = (module.files ?? []).map((path) => {
    const file = world.files.get(path)!;
    // The part after the last "content/" is split into folder and name: "content/img/cell.png"
    // gives "/img/" and "cell.png", and a file directly below gives "/". The name has to be popped
    // before the rest is joined to the folder.
    const parts = path.split('content/').pop()!.split('/');
    const filename = parts.pop()!;

    return {
      type: 'file' as const,
      filename,
      filepath: `/${parts.map((part) => `${part}/`).join('')}`,
      filesize: (typeof file.content === 'function' ? file.content() : file.content).length,
      fileurl: site.fileUrl(path),
      timemodified: file.timemodified,
      mimetype: file.mimetype,
    };
  });

  // A restricted module keeps its name, description and availabilityinfo; only its files are
  // withheld.
  return {
    id: module.id,
    instance: module.instance,
    course: course.id,
    section: section.id,
    name: module.name,
    modname: module.modname,
    modnametranslated: TYPES[module.modname] ?? module.modname[0].toUpperCase() + module.modname.slice(1),
    url: `${site.url}/module?id=${module.id}`,
    description: module.description,
    visible: Number(module.visible ?? true),
    uservisible,
    visibleoncoursepage: Number(!module.stealth),
    isStealth: module.stealth,
    availabilityinfo: module.availabilityinfo,
    indent: module.indent,
    completiondata: completionRecord(module, context),
    contents: uservisible ? contents : [],
  };
}

function completionRecord(
  module: PracticeModule,
  { world, user }: PracticeContext,
): CoreCourseCompletionRecord | undefined {
  const completion = world.getCompletion(user.id, module);
  const setter = completion?.overrideby ? world.getUser(completion.overrideby) : undefined;

  // Without a completion in the world the record is undefined, not a record with state 0. The name
  // of whoever overrode the state is filled in only if overrideby is set and that user is found.
  return (
    completion && {
      tracking: module.completion!,
      state: completion.state,
      timecompleted: completion.time,
      overrideby: completion.overrideby ?? null,
      overridebyname: setter && `${setter.firstname} ${setter.lastname}`,
    }
  );
}
