import { Injectable, inject } from '@angular/core';

import { isWaiting } from '@providers/offline/item';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { type AddonModLessonObstacle, findObstacle, findOpen, isOver } from '../classes/access';
import { type AddonModLessonValues, CHOICE, PAIR, givenIn } from '../classes/fields';
import { isAnswered } from '../classes/judge';
import { endOf } from '../classes/retake';
import type {
  AddonModLessonAccess,
  AddonModLessonEnd,
  AddonModLessonGiven,
  AddonModLessonHead,
  AddonModLessonPlace,
  AddonModLessonPoints,
  AddonModLessonReportPage,
  AddonModLessonReportUser,
  AddonModLessonResult,
  AddonModLessonShownPage,
  AddonModLessonUserRetake,
} from '../server';
import type { AddonModLessonMemory } from './memory';
import type { AddonModLessonWork } from './offline';

/** What stands above and below a page. */
export interface AddonModLessonPageData {
  /** Ready text; empty where the points are not shown. */
  ongoingscore: string;
  /** In percent. */
  progress: number;
}

/** A button of a content page. */
export interface AddonModLessonPageButton {
  id: string;
  content: string;
  data: AddonModLessonGiven & { pageid: number };
}

/** The form of a question. */
export interface AddonModLessonQuestion {
  template: 'shortanswer' | 'essay' | 'multichoice' | 'matching';
  hiddenInputs: { name: string; value: string }[];
  submitLabel: string;
  input?: { id: string; name: string; type: string; maxlength: number };
  /** The name of the editor; missing when the answer can only be read. */
  textarea?: { name: string };
  useranswer?: string;
  multi?: boolean;
  controlName?: string;
  options?: { id: string; text: string; value: number; name: string; disabled: boolean }[];
  rows?: { id: string; text: string; name: string; options: { value: string; label: string }[] }[];
}

/** What became of an answer. */
export interface AddonModLessonProcessData {
  ongoingscore: string;
  /** It comes from looking at an old attempt. */
  reviewmode: boolean;
  /** Markup. */
  feedback: string;
  buttons: AddonModLessonFeedbackButton[];
}

export interface AddonModLessonFeedbackButton {
  /** Translation key. */
  label: string;
  pageId: number;
}

interface EolEntry<T = unknown> {
  value?: T;
  /** Ready text. */
  message?: string;
  pageid?: number;
}

/** What is to be said at the end of an attempt. */
export interface AddonModLessonEolData {
  offline?: EolEntry<boolean>;
  gradelesson?: EolEntry;
  closed?: EolEntry;
  notenoughtimespent?: EolEntry;
  numberofpagesviewed?: EolEntry;
  youshouldview?: EolEntry;
  numberofcorrectanswers?: EolEntry;
  displayscorewithessays?: EolEntry;
  displayscorewithoutessays?: EolEntry;
  yourcurrentgradeisoutof?: EolEntry;
  eolstudentoutoftimenoanswers?: EolEntry;
  welldone?: EolEntry;
  progresscompleted?: EolEntry<number>;
  displayofgrade?: EolEntry;
  reviewlesson?: EolEntry;
  modattemptsnoteacher?: EolEntry;
  activitylink?: EolEntry<{ formatted: boolean; href: string; label: string }>;
}

/** Where the user stands with a lesson, here and on the site. */
export interface AddonModLessonState {
  retakes: AddonModLessonHead[];
  /** Ready texts; empty when the lesson can be taken. */
  preventMessages: { message: string }[];
  /** The attempt that goes on. */
  open?: AddonModLessonHead;
  /** One that was ended here, and is not on the site yet. */
  finishedOffline?: AddonModLessonHead;
  /** The user has left the lesson before its end. */
  leftDuringTimed: boolean;
  /** It was finished without a connection and has been sent since. */
  retakeToReview?: AddonModLessonHead;
}

/** A user with their attempts. */
export interface AddonModLessonReportStudent extends AddonModLessonReportUser {
  attempts?: { try: number; label: string }[];
  /** Ready text. */
  bestGradeReadable: string;
}

/** One attempt of one user. */
export interface AddonModLessonRetakeReport {
  userstats?: {
    /** Missing while the attempt goes on. */
    gradeinfo?: {
      /** Ready text; empty without grades. */
      grade: string;
      points: string;
      timetaken: string;
      /** In milliseconds. */
      completed: number;
    };
  };
  answerpages?: AddonModLessonAnswerPage[];
}

export interface AddonModLessonAnswerPage {
  title: string;
  qtype: string;
  contents: string;
  grayout: boolean;
  isContent: boolean;
  isQuestion: boolean;
  answerdata?: AddonModLessonAnswerData;
}

export interface AddonModLessonAnswerData {
  answers?: AddonModLessonAnswerRow[];
  response?: string;
  score?: string;
}

/** What was answered, and how many others have chosen it. */
export type AddonModLessonAnswerRow = [answer: AddonModLessonAnswerCell | string, share?: string];

export interface AddonModLessonAnswerCell {
  buttonText?: string;
  content?: string;
  isCheckbox?: boolean;
  isText?: boolean;
  isSelect?: boolean;
  highlight?: boolean;
  name?: string;
  checked?: boolean;
  value?: string;
}

const OBSTACLES: Record<AddonModLessonObstacle, string> = {
  notopenyet: 'addon.mod_lesson.notopenyet',
  closed: 'addon.mod_lesson.closed',
  noretake: 'addon.mod_lesson.noretake',
};
const MAX_LENGTH = 255;

/** Puts into words and fields what the site or the device knows of a lesson. */
@Injectable({ providedIn: 'root' })
export class AddonModLessonHelperProvider {
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** @param now In seconds of the site. */
  getState(
    access: AddonModLessonAccess,
    items: CoreOfflineItem<AddonModLessonWork>[],
    memory: AddonModLessonMemory | undefined,
    now: number,
  ): AddonModLessonState {
    const { lesson, canmanage } = access;
    const waiting = items.filter(isWaiting).map(({ work }) => work);
    const retakes = [...access.retakes];
    const inForce = items.filter(({ isRefused }) => !isRefused);
    for (const { retake, from, steps, finish, isDiscarded } of inForce.map(({ work }) => work)) {
      const place = retakes.findIndex(({ id }) => id === retake.id);
      if (isDiscarded) {
        retakes.splice(place, place < 0 ? 0 : 1);
        continue;
      }
      const known = retakes[place] ?? {
        ...retake,
        number: retakes.length + 1,
        endtime: canmanage ? 0 : endOf(lesson, retake),
      };
      retakes.splice(place < 0 ? retakes.length : place, 1, {
        ...known,
        count: from + steps.length,
        finish: finish ?? known.finish,
      });
    }
    const open = findOpen(retakes, now);
    const last = retakes.at(-1);
    const finishedOffline = retakes.find(
      ({ id, finish }) => finish && waiting.some((work) => work.finish && work.retake.id === id),
    );
    const wasCut = !!last && isOver(last, now) && (!last.finish || !!last.finish.isleft);
    const obstacle = canmanage ? undefined : findObstacle(lesson, retakes, now);
    // Whoever has left the only attempt hears that in words of its own.
    const isSaid = obstacle === 'noretake' && (wasCut || !!finishedOffline);
    const time = obstacle === 'notopenyet' ? lesson.available : lesson.deadline;
    const toReview = !canmanage && memory?.ending === 'sent' && !!lesson.review && !open;

    return {
      retakes,
      open,
      finishedOffline,
      leftDuringTimed: open ? open.count > 0 || !!lesson.timelimit : !!lesson.timelimit && wasCut,
      preventMessages:
        obstacle && !isSaid
          ? [
              {
                message: this.translate.instant(OBSTACLES[obstacle], { $a: this.timeUtils.formatDate(time * 1000) }),
              },
            ]
          : [],
      retakeToReview: toReview ? retakes.find(({ id, finish }) => id === memory.retakeid && finish) : undefined,
    };
  }

  getPageData({ score, progress }: AddonModLessonPlace): AddonModLessonPageData {
    return {
      progress,
      ongoingscore: score ? this.translate.instant('addon.mod_lesson.ongoingscore', { $a: this.format(score) }) : '',
    };
  }

  getPageButtons({ id: pageid, type, answers }: AddonModLessonShownPage): AddonModLessonPageButton[] {
    return type === 'content'
      ? answers.map(({ id, text }) => ({
          id: `addon-mod_lesson-button-${id}`,
          content: text || this.translate.instant('addon.mod_lesson.continue'),
          data: { pageid, button: id },
        }))
      : [];
  }

  /** @param isReview It shows what was answered, and nothing can be changed. */
  getQuestion(
    page: AddonModLessonShownPage,
    given: AddonModLessonGiven = {},
    isReview = false,
  ): AddonModLessonQuestion {
    const { id, type, answers, multi, choices = [] } = page;
    const question = {
      hiddenInputs: [{ name: 'pageid', value: String(id) }],
      submitLabel: this.translate.instant(isReview ? 'addon.mod_lesson.continue' : 'addon.mod_lesson.submit'),
    };

    switch (type) {
      case 'shortanswer':
      case 'numerical':
        return {
          ...question,
          template: 'shortanswer',
          input: {
            id: `addon-mod_lesson-answer-${id}`,
            name: 'answer',
            type: 'text',
            maxlength: MAX_LENGTH,
          },
        };
      case 'essay':
        return {
          ...question,
          template: 'essay',
          textarea: isReview ? undefined : { name: `essay-${id}` },
          useranswer: given.text,
        };
      case 'matching':
        return {
          ...question,
          template: 'matching',
          rows: answers.map((answer) => ({
            id: String(answer.id),
            text: answer.text,
            name: `${PAIR}${answer.id}`,
            options: choices.map((choice) => ({ value: choice, label: choice })),
          })),
        };
      default:
        return {
          ...question,
          template: 'multichoice',
          multi,
          controlName: 'answer',
          options: answers.map((answer) => ({
            id: `addon-mod_lesson-option-${answer.id}`,
            text: answer.text,
            value: answer.id,
            name: `${CHOICE}${answer.id}`,
            disabled: isReview,
          })),
        };
    }
  }

  /** What was answered, as the fields hold it. */
  getValues({ type, multi }: AddonModLessonShownPage, given: AddonModLessonGiven = {}): AddonModLessonValues {
    const { answers = [], text, pairs = {} } = given;
    if (type === 'matching') {
      return Object.fromEntries(Object.entries(pairs).map(([id, choice]) => [`${PAIR}${id}`, choice]));
    }
    if (multi) {
      return Object.fromEntries(answers.map((id) => [`${CHOICE}${id}`, true]));
    }

    return { answer: answers[0] ?? text };
  }

  /** What the site gets of a form. */
  prepareQuestionData(
    { hiddenInputs }: AddonModLessonQuestion,
    values: AddonModLessonValues,
  ): AddonModLessonGiven & { pageid: number } {
    return { pageid: Number(hiddenInputs.find(({ name }) => name === 'pageid')!.value), ...givenIn(values) };
  }

  /** The name of the field that lacks an answer, if one does. */
  findMissing(
    { template, rows = [], input, textarea }: AddonModLessonQuestion,
    values: AddonModLessonValues,
  ): string | undefined {
    const { answers, text = '' } = givenIn(values);
    if (template === 'matching') {
      return rows.find(({ name }) => !values[name])?.name;
    }
    if (template === 'multichoice') {
      return answers ? undefined : 'choices';
    }
    const type = template === 'essay' ? 'essay' : 'shortanswer';

    return isAnswered({ type, answers: [] }, { text }) ? undefined : (input?.name ?? textarea!.name);
  }

  /** @param asked The question on the screen, if there is one. */
  getProcessData(
    place: AddonModLessonPlace,
    result: AddonModLessonResult,
    asked?: AddonModLessonQuestion,
  ): AddonModLessonProcessData {
    const { question, answer, response, iscorrect, isextra } = result.feedback!;
    // Of another answer that the site doesn't judge nobody knows more.
    const waits = (asked?.template ?? 'essay') === 'essay';
    const state = iscorrect === undefined ? waits && 'essaywaits' : iscorrect ? 'thatsright' : 'thatswrong';
    const word = (key: string): string => this.textUtils.escapeHTML(this.translate.instant(`addon.mod_lesson.${key}`));

    return {
      ongoingscore: this.getPageData(place).ongoingscore,
      reviewmode: false,
      feedback: [
        question,
        `<div dir="auto"><strong>${word('youranswer')}</strong></div>`,
        ...answer.map((text) => `<div dir="auto">${text}</div>`),
        response ? `<div>${response}</div>` : state ? `<p dir="auto"><strong>${word(state)}</strong></p>` : '',
        ...(isextra ? [`<p dir="auto">${word('nomoretries')}</p>`] : []),
      ].join(''),
      buttons: [
        ...(result.canretry ? [{ label: 'addon.mod_lesson.tryagain', pageId: result.pageid }] : []),
        {
          label: result.canretry ? 'addon.mod_lesson.goon' : 'addon.mod_lesson.continue',
          pageId: result.newpageid,
        },
      ],
    };
  }

  getEolData(
    { lesson, canmanage }: AddonModLessonAccess,
    end: AddonModLessonEnd,
    isOffline: boolean,
  ): AddonModLessonEolData {
    const say = (key: string, $a?: unknown): EolEntry => ({
      message: this.translate.instant(`addon.mod_lesson.${key}`, { $a }),
    });
    const hasPoints = end.maximum > 0 && end.maximum !== end.answered;
    const points = this.format(end);
    const { activitylink } = lesson;
    const common: AddonModLessonEolData = {
      offline: isOffline ? { value: true } : undefined,
      gradelesson: end.isoutoftime || end.isleft ? undefined : {},
      progresscompleted: { value: end.progress },
      activitylink: activitylink && {
        // What a browser can't open is only named.
        value: {
          formatted: /^https?:/i.test(activitylink.url),
          href: activitylink.url,
          label: activitylink.name,
        },
      },
    };
    if (canmanage) {
      return {
        ...common,
        displayofgrade: say('displayofgrade'),
        modattemptsnoteacher: lesson.review ? say('modattemptsnoteacher') : undefined,
      };
    }

    return {
      ...common,
      closed: end.closed ? say('closed', this.timeUtils.formatDate(end.closed * 1000)) : undefined,
      notenoughtimespent:
        lesson.mintime > end.timetaken
          ? say('notenoughtimespent', {
              time: this.timeUtils.formatTime(end.timetaken),
              required: this.timeUtils.formatTime(lesson.mintime),
            })
          : undefined,
      numberofpagesviewed: end.answered ? say('numberofpagesviewed', end.answered) : undefined,
      youshouldview: lesson.minquestions > end.answered ? say('youshouldview', lesson.minquestions) : undefined,
      numberofcorrectanswers: end.answered ? say('numberofcorrectanswers', end.correct) : undefined,
      displayscorewithessays: end.essays ? say('displayscorewithessays', { ...points, essays: end.essays }) : undefined,
      displayscorewithoutessays: hasPoints && !end.essays ? say('displayscorewithoutessays', points) : undefined,
      yourcurrentgradeisoutof:
        end.grade !== undefined && end.answered
          ? say('yourcurrentgradeisoutof', {
              grade: this.write(end.grade, 1),
              total: lesson.grade,
            })
          : undefined,
      eolstudentoutoftimenoanswers: end.isoutoftime && !end.answered ? say('eolstudentoutoftimenoanswers') : undefined,
      welldone: !end.answered && !end.isoutoftime && !end.isleft ? say('welldone') : undefined,
      reviewlesson: end.reviewpageid ? { pageid: end.reviewpageid } : undefined,
    };
  }

  getStudent(student: AddonModLessonReportUser, retakes: AddonModLessonHead[]): AddonModLessonReportStudent {
    return {
      ...student,
      bestGradeReadable: this.formatShare(student.bestgrade),
      attempts: retakes.map(({ number, grade, finish, timestart }) => {
        const date = this.timeUtils.formatDate((finish?.time ?? timestart) * 1000, 'strftimedate');
        const state =
          grade !== undefined
            ? this.formatShare(grade)
            : this.translate.instant(finish ? 'addon.mod_lesson.completed' : 'addon.mod_lesson.notcompleted');

        return {
          try: number,
          label: this.translate.instant('addon.mod_lesson.attemptlabel', { $a: { number, state, date } }),
        };
      }),
    };
  }

  getRetakeReport({ retake, end, pages }: AddonModLessonUserRetake): AddonModLessonRetakeReport {
    return {
      userstats: {
        gradeinfo: end && {
          grade: retake.grade === undefined ? '' : this.formatShare(retake.grade),
          points: end.maximum ? this.translate.instant('addon.mod_lesson.outof', { $a: this.format(end) }) : '',
          timetaken: this.timeUtils.formatTime(end.timetaken),
          completed: end.time * 1000,
        },
      },
      answerpages: pages.map((page) => this.getAnswerPage(page)),
    };
  }

  /** A grade in percent reads the same wherever it stands. */
  formatShare(percentage: number): string {
    return this.translate.instant('core.percentagenumber', { $a: this.write(percentage, 1) });
  }

  private getAnswerPage(page: AddonModLessonReportPage): AddonModLessonAnswerPage {
    const { type, title, contents, given, response, score } = page;
    const isContent = type === 'content';

    return {
      title,
      contents,
      qtype: this.translate.instant(`addon.mod_lesson.type${type}`),
      grayout: !given,
      isContent,
      isQuestion: !isContent,
      answerdata: given && {
        answers: this.getAnswerRows(page, given),
        response,
        score: score
          ? this.translate.instant('addon.mod_lesson.pointsoutof', { $a: this.format(score) })
          : type === 'essay'
            ? this.translate.instant('addon.mod_lesson.essaywaits')
            : '',
      },
    };
  }

  private getAnswerRows(page: AddonModLessonReportPage, given: AddonModLessonGiven): AddonModLessonAnswerRow[] {
    const { type, answers, shares } = page;
    const shareOf = (id: number): string =>
      shares[id] === undefined ? '' : this.translate.instant('core.percentagenumber', { $a: shares[id] });

    switch (type) {
      case 'content':
        return answers.filter(({ id }) => id === given.button).map(({ text }) => [{ buttonText: text, content: '' }]);
      case 'essay':
        return [[given.text ?? '']];
      case 'shortanswer':
      case 'numerical':
        return [[{ isText: true, value: given.text }]];
      case 'matching':
        return answers.map(({ id, text }) => [{ isSelect: true, content: text, value: given.pairs?.[id] ?? '' }]);
      default:
        return answers.map(({ id, text }) => {
          const checked = !!given.answers?.includes(id);

          return [
            { isCheckbox: true, content: text, name: `${CHOICE}${id}`, checked, highlight: checked },
            shareOf(id),
          ];
        });
    }
  }

  private format({ points, maximum }: AddonModLessonPoints): { score: string; total: string } {
    return {
      score: this.write(points, 2),
      total: this.write(maximum, 2),
    };
  }

  private write(number: number, decimals: number): string {
    return this.textUtils.roundToDecimals(number, decimals).toLocaleString(this.translate.locale);
  }
}
