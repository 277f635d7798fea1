/*
 * Fills a practice world with one course, lessons of many shapes and some attempts. Pages are
 * written down with titles as the targets of jumps; addLesson lets buildPages turn these into ids
 * and stores the result as the first version of the lesson. After that, sit plays an attempt
 * through AddonModLessonRetake, with answerTo picking each answer. The order in addLessons
 * matters: the tide files come before the pages that show them, and a lesson before the attempts
 * in it. The drawings at the end are SVG text whose figures agree with the questions.
 */
import { makeFilm } from '@core/h5p/practice/film';
import type { PracticeCourse, PracticeModule, PracticeWorld } from '@site/world';

import { AddonModLessonContents, AddonModLessonRetake } from '../classes/retake';
import type {
  AddonModLessonAnswer,
  AddonModLessonGiven,
  AddonModLessonJump,
  AddonModLessonOutcome,
  AddonModLessonPage,
  AddonModLessonRecord,
} from '../server';
import { type PracticeLesson, type PracticeLessonPlace, endedByTime, lessonRecord } from './lessons';

/** Jumps name pages by their titles. */
interface Outcome extends Omit<AddonModLessonOutcome, 'jumpto'> {
  /**
   * Numbers are excluded because page ids don't exist yet when the pages are written down.
   */
  jumpto?: Exclude<AddonModLessonJump, number> | `page:${string}`;
}
type Answer = Outcome & Pick<AddonModLessonAnswer, 'text' | 'match'>;
/**
 * Only title and contents are required; buildPages fills in type, display, menu and answers.
 */
interface Page extends Partial<Omit<AddonModLessonPage, 'answers' | 'right' | 'wrong' | 'id'>> {
  title: string;
  contents: string;
  answers?: Answer[];
  right?: Outcome;
  wrong?: Outcome;
}

/**
 * Spread into an answer to mark it as right; answerTo takes any score above 0 as right.
 */
const RIGHT = { score: 1 };

/**
 * Gives out all page ids first, so that a jump can name a page further down. Titles have to be
 * unique within a lesson: with two equal ones the map keeps the later id, and both pages would get
 * it.
 */
export function buildPages(world: PracticeWorld, pages: Page[]): AddonModLessonPage[] {
  const ids = new Map(pages.map(({ title }) => [`page:${title}`, world.nextId()]));
  // A title becomes its id, while words such as `next` or `end` aren't in the map and pass
  // unchanged. So does a title that is spelled wrongly, and the cast hides it from the type check.
  // Without a jump the key is left out altogether.
  const follow = <T extends Outcome>({ jumpto, ...outcome }: T) => ({
    ...outcome,
    ...(jumpto && { jumpto: ids.get(jumpto) ?? (jumpto as AddonModLessonJump) }),
  });

  // The defaults stand before `...page`, so a page can override them, and the id after it, so a
  // page can't. A page without answers gets one Continue button.
  return pages.map(({ answers = [{ text: 'Continue' }], right, wrong, ...page }) => ({
    type: 'content',
    display: true,
    displayinmenublock: true,
    ...page,
    id: ids.get(`page:${page.title}`)!,
    answers: answers.map((answer) => ({ ...follow(answer), id: world.nextId() })),
    right: right && follow(right),
    wrong: wrong && follow(wrong),
  })) as AddonModLessonPage[];
}

/**
 * The password is taken out of the module's own fields and kept in the lesson data. The remaining
 * fields are spread last and win over the defaults here.
 */
export function addLesson(
  world: PracticeWorld,
  { id }: Pick<PracticeCourse, 'id'>,
  name: string,
  pages: Page[],
  settings: Partial<AddonModLessonRecord> = {},
  { password, ...more }: Partial<PracticeModule> & { password?: string } = {},
): PracticeModule {
  // This one object is shared by the module and the doneAt closure, and the functions of the site
  // change it in place. Replacing it on the module would leave doneAt looking at the old attempts.
  const data: PracticeLesson = {
    settings,
    password,
    versions: [buildPages(world, pages)],
    unlocked: new Set(),
    retakes: [],
  };

  return world.addModule(id, 1, {
    modname: 'lesson',
    name,
    completion: 2,
    needsMoreThanView: true,
    // Reads the clock of the world at each call, so the answer can change as time passes.
    doneAt: (userId) => endedByTime(data, userId, world.time),
    data,
    ...more,
  });
}

/** Somebody takes a lesson, and gets so many of its questions right. */
export function sit(
  world: PracticeWorld,
  module: PracticeModule,
  username: string,
  part: number,
  { days = 2, minutes = 12, isOpen = false } = {},
): void {
  const place = world.getModule(module.id) as unknown as PracticeLessonPlace;
  // Takes the last version, while the attempt is recorded as version 1. The two agree as long as
  // the lesson has just the version that addLesson gave it.
  const contents = new AddonModLessonContents(lessonRecord(place), place.module.data.versions.at(-1)!);
  const timestart = world.inDays(-days);
  const retake = new AddonModLessonRetake(contents, { id: crypto.randomUUID(), version: 1, timestart });
  let questions = 0;
  // The limit ends the loop when jumps lead back again and again, as a wrong answer in the tide
  // lesson can.
  for (let step = 0; step < 200; step++) {
    const { page } = retake.getPlace(0, 1);
    const whole = page && contents.get(page.id)!;
    // Stops when the attempt has no page left. An open attempt stops after four steps, 0 to 3, and
    // so stays in the middle of the lesson.
    if (!whole || (isOpen && step > 3)) {
      break;
    }
    // Spread over the questions.
    const isRight = whole.type === 'content' || Math.floor((questions + 1) * part) > Math.floor(questions * part);
    questions += whole.type === 'content' ? 0 : 1;
    // Steps lie 20 seconds apart and are given in milliseconds, whereas timestart and finish use
    // seconds: step 3 is 60 seconds after the start.
    retake.take({ ...answerTo(whole, isRight), pageid: whole.id, time: (timestart + step * 20) * 1000 });
  }
  if (!isOpen) {
    retake.finish({ time: timestart + minutes * 60 });
  }
  // Attempts are kept in the order in which they are added, so the older ones of a user have to be
  // played first. The user must exist.
  place.module.data.retakes.push({ user: world.getUser(username)!.id, retake });
}

/**
 * Gives an answer that is right or wrong on purpose. If no answer has the wanted score, the first
 * one of the page stands in.
 */
function answerTo({ type, answers, multi }: AddonModLessonPage, isRight: boolean): AddonModLessonGiven {
  const fitting = answers.filter(({ score = 0 }) => score > 0 === isRight);
  const [first = answers[0]] = fitting;

  switch (type) {
    case 'content':
      // The last button leads onwards in these lessons; the earlier ones may go back, and
      // following them could keep the attempt going in circles.
      return { button: answers.at(-1)!.id };
    case 'matching':
      // For a wrong answer every item gets the match of the first. That one pair is right, but the
      // whole isn't, provided the matches differ.
      return { pairs: Object.fromEntries(answers.map(({ id, match }) => [id, isRight ? match! : answers[0].match!])) };
    case 'essay':
      return { text: '<p>First the tide, then the wind, and the lifejackets before both.</p>' };
    case 'shortanswer':
    case 'numerical':
      // Turns a pattern into something a person could type: `slack*` gives `slack`, and the range
      // `3.5:3.7` gives its lower end, 3.5.
      return { text: isRight ? first.text.split(':')[0].replace(/\*/g, '') : 'No idea' };
    default:
      // Only a question with several right answers gets more than one id, and only when it is to
      // be right. A wrong attempt ticks a single wrong answer.
      return { answers: (multi && isRight ? fitting : [first]).map(({ id }) => id) };
  }
}

/**
 * Each lesson below stands for a situation of its own, such as a password, a time limit, a closed
 * date or a great number of pages. New ones can be added freely, but a lesson has to exist before
 * its files or attempts refer to it.
 */
export function addLessons(world: PracticeWorld): void {
  const course = world.addCourse({
    fullname: 'Seamanship',
    summary: '<p>From the harbour to the open sea.</p>',
    groups: { 'Morning group': ['mina', 'omar'], 'Evening group': ['lea'] },
  });
  // Comes first, because the address of the chart is written into the pages and the film into the
  // settings.
  const files = addFiles(world);
  const tide = addLesson(
    world,
    course,
    'Reading a tide table',
    tidePages(files.chart),
    {
      ongoing: true,
      displaymenu: true,
      tryagain: true,
      maxtries: 2,
      mediafile: files.media,
      activitylink: { name: 'Plan your first trip', url: `@@SITE@@/course?id=${course.id}` },
    },
    {
      groupmode: 1,
      description:
        '<p>Learn to read the times and heights of a tide table, and find out when your boat can leave the harbour. Twelve short pages, five questions, about a quarter of an hour.</p>',
    },
  );
  sit(world, tide, 'mina', 0.8, { days: 5, minutes: 15 });
  sit(world, tide, 'omar', 0.6, { days: 3, minutes: 31 });
  sit(world, tide, 'lea', 1, { days: 2, minutes: 6 });
  // A second attempt of the same user, left open after four steps, so the lesson has finished
  // attempts and one that can be continued.
  sit(world, tide, 'lea', 0.4, { days: 1, isOpen: true });

  const night = addLesson(
    world,
    course,
    'Night sailing',
    lightPages(),
    { timelimit: 900, ongoing: true, displaymenu: true },
    {
      password: 'starboard',
      description: '<p>Lights, signals and the rules of the night. You get the password in the harbour office.</p>',
    },
  );
  // The same object that addLesson made, so what is set on it below takes effect in the lesson.
  const { data } = night as { data: PracticeLesson };
  // Can only be added once the lesson exists, as it needs the id of the module.
  world.addFile('lesson/lights.svg', lightsPicture(), 'image/svg+xml', {
    cmid: night.id,
    // Asked with the user at the time of access, so somebody whose id enters `unlocked` later gets
    // the picture from then on.
    allowed: (user) => data.unlocked.has(user.id) || !!user.isAdmin || user.username === 'ada',
  });
  // Follows addFile, since fileRecord looks the file up in the world.
  data.settings.mediafile = fileRecord(world, 'lesson/lights.svg', 'Lights.svg');

  // Has the same pages and limit as the next lesson and differs in `retake` alone.
  addLesson(world, course, 'Two minutes on lights', lightPages(), { timelimit: 120, retake: false });
  addLesson(world, course, 'Two minutes, as often as you like', lightPages(), { timelimit: 120 });
  // A slide show without a grade. The Back button uses `previous`, which isn't a title and so
  // passes buildPages unchanged.
  addLesson(
    world,
    course,
    'A walk through the harbour',
    ['The quay', 'The lock', 'The lighthouse'].map((title) => ({
      title,
      contents: `<p><img src="${files.chart}" alt="The tide of this day" width="600"></p><p>Look at the water line: it tells you how high the last tide was.</p>`,
      answers: [{ text: 'Back', jumpto: 'previous' }, { text: 'Next' }],
    })),
    { slideshow: true, grade: 0, progressbar: false },
  );
  // Every fifth page is a question, which makes 100 questions and 400 pages of content. Index 4
  // gives Question 5, which asks what follows 4, with 5 as the right answer and 4 as the wrong
  // one.
  addLesson(
    world,
    course,
    'Five hundred signals',
    Array.from({ length: 500 }, (_, index) =>
      index % 5 === 4
        ? question(`Question ${index + 1}`, `Which number follows ${index}?`, [String(index + 1), String(index)])
        : { title: `Signal ${index + 1}`, contents: `<p>Signal ${index + 1} of 500. Learn it by heart.</p>` },
    ),
    { displaymenu: true, ongoing: true },
  );
  addLesson(world, course, 'الإبحار ليلًا', arabicPages(), { ongoing: true, timelimit: 600 });
  // Name and link hold markup and a script address, stored here just as they are. The lesson asks
  // for at least five questions although only one of its three pages is a question.
  addLesson(world, course, 'Odd <b>signs</b> & "quotes"', hostilePages(), {
    minquestions: 5,
    mintime: 3600,
    activitylink: { name: '<img src=x onerror=alert(1)>On', url: 'javascript:alert(1)' },
  });
  addLesson(
    world,
    course,
    'What to take along',
    [
      {
        title: 'A list',
        contents: '<p>Water, a torch, a warm jacket, and somebody ashore who knows where you are.</p>',
      },
    ],
    { grade: 0 },
  );
  // mod_lesson_download refuses a lesson with this setting.
  addLesson(world, course, 'Examination at the site', lightPages(), { retake: false, allowoffline: false });
  // This lesson opens in seven days, and the deadline of the next one passed a day ago, so both
  // lie outside their dates at the start.
  addLesson(world, course, 'Knots for next week', lightPages(), { available: world.inDays(7) });
  addLesson(world, course, 'Knots of last week', lightPages(), { deadline: world.inDays(-1) });
}

/**
 * The first entry is the right answer and the rest are wrong, and they keep this order on the
 * page. The text is put into the contents as HTML.
 */
function question(title: string, text: string, [right, ...wrong]: string[]): Page {
  return {
    title,
    type: 'multichoice',
    contents: `<p>${text}</p>`,
    answers: [{ text: right, ...RIGHT }, ...wrong.map((answer) => ({ text: answer }))],
  };
}

/** Every type of question, and ways that part and come together again. */
function tidePages(chart: string): Page[] {
  // The times and heights here, in the table and in the answers repeat those of the curve in
  // tideChart, so a change to one needs the same change in the others.
  const picture = `<p><img src="${chart}" alt="Two low waters of 0.6 metres, at 05:50 and 18:08, and a high water of 3.2 metres at 11:59" width="480"></p><p><small>Ravn harbour, 24 December: one high water, two low waters.</small></p>`;

  // The first page parts three ways by title, and the ways meet again at the questions. The
  // numerical, short answer and matching pages have an outcome of their own for wrong, as what a
  // user enters there may fit none of the listed answers. The last page jumps to the end.
  return [
    {
      title: 'The water comes twice a day',
      contents: `<p>Between two high waters lie about twelve and a half hours. The table of your harbour names the time and the height of each.</p>${picture}<p>What would you like to know next?</p>`,
      answers: [
        { text: 'How do I read the heights?', jumpto: 'page:Heights and the zero of the chart' },
        { text: 'What has the moon to do with it?', jumpto: 'page:What the moon does' },
        { text: 'I know all this: to the questions', jumpto: 'page:Out of the harbour' },
      ],
    },
    {
      title: 'What the moon does',
      contents:
        '<p>Sun and moon pull at the sea. When they stand in one line, at new and at full moon, the high waters are highest: spring tide. Between them lie the neap tides.</p>',
      answers: [{ text: 'Back to the start', jumpto: 'page:The water comes twice a day' }, { text: 'Now the heights' }],
    },
    {
      title: 'Heights and the zero of the chart',
      contents:
        '<p>The heights of the table come on top of the depths of the chart. Where the chart says 1 metre and the table 2.4, your boat finds 3.4 metres.</p>',
    },
    {
      title: 'Out of the harbour',
      type: 'multichoice',
      contents: `<table><tbody><tr><th>Time</th><th>Height</th></tr><tr><td>05:50</td><td>0.6 m</td></tr><tr><td>11:59</td><td>3.2 m</td></tr><tr><td>18:08</td><td>0.6 m</td></tr></tbody></table><h3>Your boat needs 2 metres of water. When can you leave the harbour?</h3>`,
      answers: [
        { text: 'At 06:00', response: '<p>At 06:00 there are 60 centimetres. You would sit on the ground.</p>' },
        {
          text: 'Between 09:30 and 14:30',
          response: `<p><strong>Right.</strong> Your boat needs 2 metres, and from 09:00 to 15:00 there is more than that. Half an hour is left at each end, in case the wind holds the water back.</p>${picture}`,
          ...RIGHT,
        },
        {
          text: 'At 18:00, when the wind comes from the land',
          response: '<p>That wind takes even more water out of the harbour.</p>',
        },
        { text: 'At any time', jumpto: 'page:Heights and the zero of the chart' },
      ],
    },
    {
      title: 'Range of the tide',
      type: 'numerical',
      contents: '<h3>How many metres lie between high and low water on 24 December?</h3>',
      answers: [
        { text: '2.6', response: '<p><strong>Right.</strong> 3.2 less 0.6.</p>', ...RIGHT },
        {
          text: '3.2',
          response: '<p>That is the height of high water. Take the 0.6 metres of low water from it.</p>',
          jumpto: 'next',
        },
      ],
      wrong: { jumpto: 'next' },
    },
    {
      title: 'Spring and neap',
      type: 'truefalse',
      contents: '<h3>At full moon the high waters are higher than at half moon.</h3>',
      answers: [
        { text: 'True', ...RIGHT },
        { text: 'False', jumpto: 'page:What the moon does' },
      ],
    },
    {
      title: 'A word for it',
      type: 'shortanswer',
      contents: '<h3>What is the time called when the water neither rises nor falls?</h3>',
      answers: [
        {
          text: 'slack*',
          response: '<p><strong>Right.</strong> Slack water is the best time to pass a narrow gap.</p>',
          ...RIGHT,
        },
        { text: 'high water', response: '<p>At high water, yes. But the time itself has a name.</p>' },
      ],
      wrong: { jumpto: 'next' },
    },
    {
      title: 'Which of these?',
      type: 'multichoice',
      multi: true,
      contents: '<h3>What makes the water higher than the table says? Choose all that apply.</h3>',
      answers: [
        { text: 'Wind from the sea', ...RIGHT },
        { text: 'Low air pressure', ...RIGHT },
        { text: 'Wind from the land' },
        { text: 'Cold water' },
      ],
    },
    {
      title: 'Pairs',
      type: 'matching',
      contents: '<h3>Which height belongs to which time?</h3>',
      answers: [
        { text: '05:50', match: '0.6 m, falling until now' },
        { text: '09:00', match: '2 m, rising' },
        { text: '11:59', match: '3.2 m' },
      ],
      right: { response: '<p><strong>Right.</strong> You can read the whole day now.</p>' },
      wrong: { response: '<p>Look at the curve again: it rises from 05:50 to 11:59.</p>', jumpto: 'next' },
    },
    {
      title: 'Your own harbour',
      type: 'essay',
      contents: '<h3>Describe a trip that you would plan by the tide.</h3>',
      answers: [{ text: '', score: 1 }],
    },
    {
      title: 'Summary',
      contents: '<p>Times and heights from the table, depths from the chart, and half an hour left for the wind.</p>',
      answers: [{ text: 'To the end', jumpto: 'end' }],
    },
  ];
}

/**
 * Six lessons use these pages, so a change here shows in all of them. Each call builds new
 * objects, and buildPages gives them new ids, so the lessons share no page.
 */
function lightPages(): Page[] {
  return [
    question('Port', 'Which colour does the light on the left side of a ship have?', ['Red', 'Green', 'White']),
    {
      title: 'All lights',
      type: 'matching',
      contents: '<p>Choose the light that belongs to each side of the ship.</p>',
      answers: [
        { text: 'Left side', match: 'Red' },
        { text: 'Right side', match: 'Green' },
        { text: 'Stern', match: 'White' },
      ],
      wrong: { jumpto: 'next' },
    },
    {
      title: 'What you do',
      type: 'essay',
      contents: '<p>You see a red and a green light straight ahead. What do you do?</p>',
      answers: [{ text: '' }],
    },
  ];
}

/**
 * Pages in a script that runs from right to left. The first page brings its own button text, as
 * the default of buildPages is English. The last question accepts a range, because 7 knots are
 * about 3.6 metres a second.
 */
function arabicPages(): Page[] {
  return [
    {
      title: 'أضواء السفينة',
      contents: '<p>تحمل كل سفينة في الليل أضواءً تدلّ على اتجاهها.</p>',
      answers: [{ text: 'متابعة' }],
    },
    {
      title: 'لون كل جانب',
      type: 'matching',
      contents: '<h3>ما لون الضوء الذي تراه؟ اختر اللون المناسب لكل جانب من السفينة.</h3>',
      answers: [
        { text: 'الجانب الأيسر', match: 'أحمر' },
        { text: 'الجانب الأيمن', match: 'أخضر' },
        { text: 'المؤخرة', match: 'أبيض' },
      ],
      wrong: { jumpto: 'next' },
    },
    {
      title: 'كم عقدة؟',
      type: 'numerical',
      contents: '<h3>كم مترًا تقطع السفينة في الثانية إذا كانت سرعتها ٧ عقد تقريبًا؟</h3>',
      answers: [{ text: '3.5:3.7', ...RIGHT }],
      wrong: { jumpto: 'next' },
    },
  ];
}

/** Whatever authors write, the lesson goes on. */
function hostilePages(): Page[] {
  // Tries two ways to run a script, a picture that fails to load and a script element. Either
  // would change the title of the document to `broken`, which makes it easy to notice.
  const bad = '<img src="x" onerror="document.title=\'broken\'"><script>document.title="broken"</script>';

  // Beside the markup there is a word too long for a narrow screen, a right answer that is itself
  // a `<`, and a page with no contents at all.
  return [
    {
      title: `Signs <i>everywhere</i>${bad}`,
      contents: `${bad}<p><a href="javascript:document.title='broken'">A link</a> and an unclosed <b>text</p>`,
      answers: [
        { text: `A < B & "C" ${bad}` },
        { text: 'Averyveryverylongwordthatfitsonnoscreenofanyphoneandhasnospacesinit' },
      ],
    },
    {
      title: 'Numbers',
      type: 'shortanswer',
      usecase: true,
      contents: '<p>Which sign stands for "less than"?</p>',
      answers: [{ text: '<', response: `<p>Right.${bad}</p>`, ...RIGHT }],
      wrong: { jumpto: 'next' },
    },
    { title: 'Nothing', contents: '' },
  ];
}

/**
 * The file must have been added to the world before, or the lookup gives undefined and this
 * throws. Contents made by a function are produced once here to measure them. The length counts
 * bytes for a buffer, but UTF-16 units for a text.
 */
function fileRecord(world: PracticeWorld, path: string, filename: string) {
  const { content, mimetype, timemodified } = world.files.get(path)!;

  return {
    filename,
    filepath: '/',
    fileurl: `@@SITE@@/pluginfile/${path}`,
    filesize: (typeof content === 'function' ? content() : content).length,
    mimetype,
    timemodified,
  };
}

/**
 * Returns the chart as a bare address, which fits the `src` of a picture, and the film as a full
 * record, which is what `mediafile` takes.
 */
function addFiles(world: PracticeWorld) {
  world.addFile('lesson/tide.svg', tideChart(), 'image/svg+xml');
  world.addFile('lesson/tide.webm', makeFilm(20, 4000), 'video/webm');

  return {
    chart: '@@SITE@@/pluginfile/lesson/tide.svg',
    media: fileRecord(world, 'lesson/tide.webm', 'The tide in Ravn harbour.webm'),
  };
}

/** The water of one day. */
function tideChart(): string {
  // Hours 0 to 24 run from 44 to 344 across the picture.
  const x = (hours: number): number => Math.round(44 + hours * 12.5);
  // SVG counts downwards, so the height is subtracted: 0 metres lie at 190 and 3 metres at 52.
  const y = (metres: number): number => Math.round(190 - metres * 46);
  // A cosine around 1.9 metres, 1.3 up and down. At 5.83 hours the cosine is 1 and the water 0.6
  // metres; half a period of 12.3 hours later, at 11.98, it is -1 and the water 3.2. The curve
  // crosses 2 metres close to 09:00 and 15:00, on which the question about leaving the harbour
  // relies.
  const height = (hours: number): number => 1.9 - 1.3 * Math.cos(((hours - 5.83) / 12.3) * 2 * Math.PI);
  // One point for each quarter of an hour. It takes 97 rather than 96 of them, so that the last
  // one falls on 24:00 and the curve reaches the edge.
  const curve = Array.from({ length: 97 }, (_, index) => `${x(index / 4)},${y(height(index / 4))}`).join(' ');
  const label = (at: number, from: number, text: string, more = ''): string =>
    `<text x="${at}" y="${from}" text-anchor="middle" ${more}>${text}</text>`;

  // Later shapes cover earlier ones, so the background comes first and the dots and their labels
  // last. The filled area is the curve closed along the zero line. Labels stand 22 below a low
  // water and 12 above the high water, clear of the curve.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 380 230" width="380" height="230" font-family="sans-serif" font-size="14" fill="#4a5a57">
<rect width="380" height="230" fill="#fff"/>
${[0, 1, 2, 3].map((metres) => `<path d="M40 ${y(metres)}H352" stroke="#dfe6e4"/><text x="8" y="${y(metres) + 4}">${metres} m</text>`).join('')}
<polygon points="${x(0)},${y(0)} ${curve} ${x(24)},${y(0)}" fill="#dfeaf8"/>
<polyline points="${curve}" fill="none" stroke="#1f5a9e" stroke-width="3"/>
${[
  [5.83, '05:50', 22],
  [11.98, '11:59', -12],
  [18.13, '18:08', 22],
]
  .map(([hours, text, offset]) => {
    const [left, top] = [x(hours as number), y(height(hours as number))];

    return `<circle cx="${left}" cy="${top}" r="5" fill="#1f5a9e"/>${label(left, top + (offset as number), text as string, 'font-weight="bold" fill="#101817"')}`;
  })
  .join('')}
${[0, 6, 12, 18, 24].map((hours) => label(x(hours), 215, `${String(hours).padStart(2, '0')}:00`)).join('')}</svg>`;
}

/**
 * Red on the left, green on the right and white between them, the same colours that lightPages
 * counts as right for the left side, the right side and the stern.
 */
function lightsPicture(): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 120" width="300" height="120"><rect width="300" height="120" fill="#0b1a2a"/>
<circle cx="90" cy="60" r="14" fill="#e33"/><circle cx="210" cy="60" r="14" fill="#2c6"/><circle cx="150" cy="30" r="10" fill="#fff"/></svg>`;
}
