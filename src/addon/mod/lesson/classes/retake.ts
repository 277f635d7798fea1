import type {
  AddonModLessonAnswer,
  AddonModLessonEnd,
  AddonModLessonFinish,
  AddonModLessonGiven,
  AddonModLessonHead,
  AddonModLessonJump,
  AddonModLessonPage,
  AddonModLessonPlace,
  AddonModLessonRecord,
  AddonModLessonResult,
  AddonModLessonReviewPage,
  AddonModLessonShownPage,
  AddonModLessonStart,
  AddonModLessonStep,
} from '../server';
import { type AddonModLessonVerdict, isAnswered, judge } from './judge';

/** Stands for the end of a lesson where a page is named. 0 leads out of it. */
export const LESSON_EOL = -1;
/** What was done in the last moment counts, in milliseconds: clocks differ a little. */
const GRACE = 3000;

/** Why a step can't be taken. */
export class AddonModLessonFault extends Error {
  constructor(readonly code: 'noanswer' | 'wrongpage' | 'nojump' | 'over') {
    super(code);
  }
}

/** The pages of one version of a lesson, in their order. */
export class AddonModLessonContents {
  private readonly places: Map<number, number>;

  constructor(
    readonly lesson: AddonModLessonRecord,
    readonly pages: readonly AddonModLessonPage[],
  ) {
    this.places = new Map(pages.map(({ id }, place) => [id, place]));
  }

  get(id: number): AddonModLessonPage | undefined {
    return this.pages[this.places.get(id) ?? -1];
  }

  /** Where a jump leads from a page. One to a page that is gone leads on. */
  follow(jump: AddonModLessonJump, from: number): number {
    const place = this.places.get(from) ?? -1;
    if (jump === 'this') {
      return from;
    }
    if (jump === 'end') {
      return LESSON_EOL;
    }
    if (jump === 'previous') {
      return this.pages[place - 1]?.id ?? 0;
    }

    return (typeof jump === 'number' && this.get(jump)?.id) || (this.pages[place + 1]?.id ?? LESSON_EOL);
  }
}

interface Answered {
  verdict: AddonModLessonVerdict;
  given: AddonModLessonGiven;
  tries: number;
  newpageid: number;
}

/**
 * One attempt at a lesson: judges answers, finds the way and counts the points. The site and the device both use it, so
 * what is taken without a connection is worth the same. It is nothing but its steps, and gives the same for the same ones.
 */
export class AddonModLessonRetake {
  readonly steps: AddonModLessonStep[] = [];
  finished?: AddonModLessonFinish;

  /** The page that comes now, `LESSON_EOL` behind the last one. */
  private current: number;
  private readonly done = new Set<number>();
  private readonly answered = new Map<number, Answered>();
  private readonly sum = { points: 0, maximum: 0, correct: 0, essays: 0 };
  private result?: AddonModLessonResult;
  private late = 0;

  constructor(
    readonly contents: AddonModLessonContents,
    readonly start: AddonModLessonStart,
    /** Of a teacher, who goes everywhere and gets no grade. */
    readonly isPreview = false,
    steps: readonly AddonModLessonStep[] = [],
    finish?: AddonModLessonFinish,
  ) {
    this.current = contents.pages[0]?.id ?? LESSON_EOL;
    steps.forEach((step) => this.take(step));
    if (finish) {
      this.finish(finish);
    }
  }

  /** When the time is up, in seconds; 0 for never. */
  get endtime(): number {
    return this.isPreview ? 0 : endOf(this.contents.lesson, this.start);
  }

  /** Does what the user has done. What comes when the time is up is kept, and changes nothing. */
  take(step: AddonModLessonStep): void {
    const { endtime } = this;
    if (endtime && step.time > endtime * 1000 + GRACE) {
      this.finished ??= { time: endtime, isoutoftime: true };
      this.late++;
    } else if (this.finished) {
      throw new AddonModLessonFault('over');
    } else if (step.jump === undefined) {
      this.answer(step);
    } else {
      this.jump(step.jump);
    }
    this.steps.push(step);
  }

  finish(finish: AddonModLessonFinish): void {
    const { endtime } = this;
    const isLate = !!endtime && finish.time >= endtime;
    this.finished ??= { ...finish, time: Math.max(this.start.timestart, isLate ? endtime : finish.time) };
  }

  getPlace(now: number, number: number): AddonModLessonPlace {
    const { contents, finished, result, current } = this;
    const { points, maximum } = this.sum;
    const page = finished ? undefined : contents.get(current);

    return {
      retake: this.getHead(number),
      timenow: now,
      progress: this.progress,
      score: contents.lesson.ongoing && !this.isPreview && maximum ? { points, maximum } : undefined,
      result,
      page: page && toShown(page),
      end: finished && this.getEnd(),
    };
  }

  getHead(number: number): AddonModLessonHead {
    const { start, steps, endtime, finished } = this;
    const { grade } = this.contents.lesson;

    return {
      ...start,
      number,
      count: steps.length,
      endtime,
      finish: finished,
      grade: finished && grade && !this.isPreview ? round(this.part * 100) : undefined,
    };
  }

  getEnd(): AddonModLessonEnd {
    const { contents, start, late, part, progress, isPreview, sum, endtime } = this;
    const { grade, review, deadline } = contents.lesson;
    const finish = this.finished!;

    return {
      ...finish,
      ...sum,
      timetaken: finish.time - start.timestart,
      answered: this.answered.size,
      late,
      closed: finish.isoutoftime && deadline && endtime === deadline ? deadline : undefined,
      grade: grade && !isPreview ? round(part * grade) : undefined,
      progress,
      reviewpageid: review && !isPreview ? contents.pages[0]?.id : undefined,
    };
  }

  /** A page as it was answered, and the way on from it. */
  getReviewPage(id: number): AddonModLessonReviewPage | undefined {
    const page = this.contents.get(id);
    const answered = this.answered.get(id);
    if (!page) {
      return undefined;
    }
    const next = this.contents.follow('next', id);

    return {
      page: toShown(page),
      given: answered?.given,
      // Who looks at an answer again has no second try at it.
      newpageid: answered && answered.newpageid !== id ? answered.newpageid : next,
      ways:
        page.type === 'content'
          ? Object.fromEntries(
              page.answers.map(({ id: way, jumpto = 'next' }) => [way, this.contents.follow(jumpto, id)]),
            )
          : {},
    };
  }

  getAnswer(id: number): { verdict: AddonModLessonVerdict; given: AddonModLessonGiven } | undefined {
    return this.answered.get(id);
  }

  private get progress(): number {
    const { pages } = this.contents;

    return this.current === LESSON_EOL || !pages.length ? 100 : Math.floor((this.done.size / pages.length) * 100);
  }

  /** Which part of the points the user has. */
  private get part(): number {
    const { points, maximum } = this.sum;
    const missing = Math.max(0, this.contents.lesson.minquestions - this.answered.size);

    return points / (maximum + missing || 1);
  }

  private answer(step: AddonModLessonStep): void {
    const { contents, answered } = this;
    const { pageid } = step;
    const page = contents.get(pageid);
    if (!page || pageid !== this.current) {
      throw new AddonModLessonFault('wrongpage');
    }
    if (!isAnswered(page, step)) {
      throw new AddonModLessonFault('noanswer');
    }
    if (page.type === 'content') {
      const { jumpto = 'next' } = page.answers.find(({ id }) => id === step.button)!;
      this.result = { pageid, newpageid: contents.follow(jumpto, pageid), canretry: false };
    } else {
      const { maxtries, tryagain, feedback } = contents.lesson;
      const before = answered.get(pageid);
      const tries = (before?.tries ?? 0) + 1;
      const isExtra = !!maxtries && tries > maxtries;
      const isLast = !!maxtries && tries >= maxtries;
      const verdict = judge(page, step);
      const { response = '', jumpto = 'next' } = verdict.outcome;
      const way = contents.follow(jumpto, pageid);
      // The same page again, without a try that counts, would be a dead end.
      const newpageid = way === pageid && isLast ? contents.follow('next', pageid) : way;
      if (!isExtra) {
        this.count(before?.verdict, -1);
        this.count(verdict, 1);
        answered.set(pageid, { verdict, given: toGiven(step), tries, newpageid });
      }
      this.result = {
        pageid,
        newpageid,
        feedback:
          response || feedback
            ? {
                question: page.contents,
                answer: describe(page, step),
                response,
                iscorrect: verdict.iscorrect,
                isextra: isExtra,
              }
            : undefined,
        canretry: !!tryagain && verdict.iscorrect === false && !isLast && newpageid !== pageid,
      };
    }
    this.done.add(pageid);
    // Who leaves the lesson comes back to the page that led out of it.
    this.current = this.result.newpageid || pageid;
  }

  /** @param to 0 for the first page. */
  private jump(to: number): void {
    const first = this.contents.pages[0];
    const page = to ? this.contents.get(to) : first;
    const mayRetry = !!this.result?.canretry && this.result.pageid === to;
    const isListed = !!this.contents.lesson.displaymenu && !!page?.display && page.displayinmenublock;
    if (!page || !(mayRetry || isListed || page === first || this.isPreview)) {
      throw new AddonModLessonFault('nojump');
    }
    this.current = page.id;
    this.result = undefined;
  }

  private count(verdict: AddonModLessonVerdict | undefined, sign: 1 | -1): void {
    if (verdict?.iscorrect === undefined) {
      this.sum.essays += verdict ? sign : 0;
    } else {
      this.sum.points = round(this.sum.points + sign * verdict.score);
      this.sum.maximum = round(this.sum.maximum + sign * verdict.maximum);
      this.sum.correct += verdict.iscorrect ? sign : 0;
    }
  }
}

/** When an attempt that begins at a time has to end, in seconds; 0 for never. */
export function endOf(
  { timelimit, deadline }: AddonModLessonRecord,
  { timestart }: Pick<AddonModLessonStart, 'timestart'>,
): number {
  const ends = [timelimit && timestart + timelimit, deadline].filter((end) => end > 0);

  return ends.length ? Math.min(...ends) : 0;
}

export function toShown({ id, type, title, contents, multi, answers }: AddonModLessonPage): AddonModLessonShownPage {
  const hasTexts = type === 'shortanswer' || type === 'numerical' || type === 'essay';

  return {
    id,
    type,
    title,
    contents,
    multi: !!multi,
    answers: hasTexts ? [] : answers.map((answer) => ({ id: answer.id, text: answer.text })),
    choices: type === 'matching' ? [...new Set(answers.map(({ match = '' }) => match))].sort() : undefined,
  };
}

/** An answer as those who read it again see it, in markup. */
export function describe(
  { type, answers }: Pick<AddonModLessonPage, 'type'> & { answers: Pick<AddonModLessonAnswer, 'id' | 'text'>[] },
  { answers: chosen = [], text = '', pairs = {} }: AddonModLessonGiven,
): string[] {
  switch (type) {
    case 'essay':
      return [text];
    case 'shortanswer':
    case 'numerical':
      return [escape(text)];
    case 'matching':
      return answers.map((answer) => `${answer.text}: ${escape(pairs[answer.id] ?? '')}`);
    default:
      return answers.filter(({ id }) => chosen.includes(id)).map((answer) => answer.text);
  }
}

function toGiven({ button, answers, text, pairs }: AddonModLessonStep): AddonModLessonGiven {
  return { button, answers, text, pairs };
}

function escape(text: string): string {
  return String(text).replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** Points may be fractions, whose sums must not differ by where they were made. */
function round(value: number): number {
  return Math.round(value * 1e5) / 1e5;
}
