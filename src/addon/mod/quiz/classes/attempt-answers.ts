import type { CoreCourseAttemptClock } from '@core/course/classes/attempt-clock';
import type { CoreQuestionHelperProvider } from '@core/question/providers/helper';
import type {
  CoreQuestionAnswers,
  CoreQuestionBehaviourButton,
  CoreQuestionRecord,
  CoreQuestionSequenceCheck,
} from '@core/question/server';

import { type AddonModQuizOfflineProvider, workOf } from '../providers/offline';
import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../server';
import { answeredAt, groupByQuestion, isSameAnswer, mergeAnswers, textOf, withTime, withoutSent } from './answers';

/** A question that takes answers. */
interface Shown {
  question: CoreQuestionRecord;
  prefix: string;
  /** What the site has, with the time of the answer. */
  saved: CoreQuestionAnswers;
  /** What its form shows. Another tab or device may have given a newer answer, which the page hasn't drawn yet. */
  form: CoreQuestionAnswers;
  /** When it has got that from here, in milliseconds on its clock. */
  sentAt?: number;
}

/** What the user has written in a question. */
export interface AddonModQuizText {
  /** Of the question. */
  number?: number;
  text: string;
}

/** What has become of the questions on a page since it was read before. */
export interface AddonModQuizNews {
  /** The slots of those that no longer look as the page shows them. */
  changed: Set<number>;
  /** What the site has from elsewhere, where the user has written something newer here. */
  replaced: AddonModQuizText[];
  /** What the user has written here and cannot have seen where they went on. */
  left: AddonModQuizText[];
}

/** States that only say whether there is an answer. */
const OPEN = ['notyetanswered', 'invalid', 'complete'];
/** In milliseconds: a busy device reads an answer so long after it was typed. */
const READING = 2000;

/**
 * What was answered in an open attempt and is not on the site yet. It lies on the device too, with everything that was
 * answered there in other tabs and before the application was started.
 */
export class AddonModQuizAttemptAnswers {
  unsent: CoreQuestionAnswers = {};
  private shown: Shown[] = [];
  /**
   * Each answer that was given or shown here, by its question and its time. The site may have one while the next is typed.
   */
  private readonly seen = new Set<string>();

  constructor(
    private readonly quiz: AddonModQuizRecord,
    private readonly attempt: AddonModQuizAttemptRecord,
    private readonly siteId: string,
    private readonly helper: CoreQuestionHelperProvider,
    private readonly offline: AddonModQuizOfflineProvider,
    private readonly clock: Pick<CoreCourseAttemptClock, 'now' | 'end'>,
  ) {}

  /** The last moment of the attempt, in milliseconds. */
  private get end(): number {
    return (this.clock.end || Infinity) * 1000 - 1;
  }

  /** When the user has typed what stands in the form and wasn't there before, in milliseconds on the site's clock. */
  private get typedAt(): number {
    const now = this.clock.now();

    return now < this.end + READING ? Math.min(now, this.end) : now;
  }

  get isEmpty(): boolean {
    return !Object.keys(this.unsent).length;
  }

  /** Whether there is an answer to a question that the site doesn't have. */
  has(check?: CoreQuestionSequenceCheck): boolean {
    return !!check && check.name in this.unsent;
  }

  /**
   * Takes over what the device knows, and lays it over questions that are about to be shown.
   *
   * @param getSent What the site has got from this device, perhaps since it gave the questions.
   * @param isDrawn They are on the screen already, and only those that have changed are drawn anew.
   */
  async show(
    questions: CoreQuestionRecord[],
    getSent: () => Promise<CoreQuestionAnswers> = async () => ({}),
    isDrawn = false,
  ): Promise<AddonModQuizNews> {
    const before = this.shown.map((shown) => ({ ...shown, answer: this.answerTo(shown) }));
    const { work } = (await this.offline.getItem(this.quiz.id, this.attempt.id, this.siteId)) ?? {};
    // An answer is noted there before it no longer waits: whoever looked there first could miss it in both places.
    const sentGroups = groupByQuestion(await getSent());
    // A button is pressed once.
    const { [work?.button ?? '']: _, ...answers } = work?.answers ?? {};
    this.unsent = mergeAnswers(answers, this.unsent);
    const groups = groupByQuestion(this.unsent);
    const outdated: CoreQuestionAnswers = {};

    this.shown = questions.flatMap((question) => {
      const prefix = this.helper.getPrefix(question);
      if (prefix === undefined) {
        return [];
      }
      let saved = withTime(prefix, this.helper.getSavedAnswers(question), question.answered ?? 0);
      const newer = sentGroups.get(prefix);
      if (newer && isLater(prefix, newer, saved)) {
        this.helper.restoreAnswers(question, newer);
        question.answered = answeredAt(prefix, newer);
        saved = newer;
      }
      const unsent = groups.get(prefix);
      if (unsent && isLater(prefix, unsent, saved)) {
        this.helper.restoreAnswers(question, unsent);
      } else if (unsent && isLater(prefix, saved, unsent)) {
        Object.assign(outdated, saved);
      }

      return [{ question, prefix, saved, form: saved }];
    });
    this.unsent = withoutSent(this.unsent, outdated);
    for (const shown of this.shown) {
      shown.form = this.answerTo(shown);
      this.seen.add(shown.prefix + answeredAt(shown.prefix, shown.form));
    }

    return this.compare(before, isDrawn);
  }

  /** The page has drawn these questions anew. Until then its old answers must not be taken for new ones. */
  drawn(slots: Set<number>): void {
    for (const shown of this.shown.filter(({ question }) => slots.has(question.slot))) {
      shown.form = this.answerTo(shown);
    }
  }

  /** @param before The questions as the page shows them, with the newest answer that was known. */
  private compare(before: (Shown & { answer: CoreQuestionAnswers })[], isDrawn: boolean): AddonModQuizNews {
    const news: AddonModQuizNews = { changed: new Set(), replaced: [], left: [] };
    for (const { question, prefix, saved, form, answer, sentAt = 0 } of before) {
      const { slot, number } = question;
      const isUnsent = answer !== saved;
      const now = this.shown.find((shown) => shown.prefix === prefix);
      if (!now) {
        // It takes no answers any more.
        news.changed.add(slot);
        news.left.push({ number, text: isUnsent ? textOf(answer) : '' });
        continue;
      }
      const answered = answeredAt(prefix, now.saved);
      const counts = this.answerTo(now);
      if (isNews(prefix, counts, form) || resultOf(now.question) !== resultOf(question)) {
        news.changed.add(slot);
      }
      if (isDrawn) {
        now.form = form;
      }
      const isUnseen = isNews(prefix, now.saved, answer) && (isUnsent || sentAt > answered);
      if (isUnseen && !isGoneOnWith(textOf(answer), textOf(now.saved))) {
        news.left.push({ number, text: textOf(answer) });
      }
      if (isNews(prefix, now.saved, saved) && counts !== now.saved && !this.seen.has(prefix + answered)) {
        news.replaced.push({ number, text: textOf(now.saved) });
      }
    }

    return news;
  }

  /** The newest answer that is known. */
  private answerTo({ prefix, saved }: Shown): CoreQuestionAnswers {
    return groupByQuestion(this.unsent).get(prefix) ?? saved;
  }

  /**
   * Takes over what has changed in the form.
   *
   * @param hostOf The element that shows a question; nothing for those that needn't be looked at.
   * @param button Of a question, which is sent with its answer whether that is new or not.
   * @returns Whether anything has changed.
   */
  async read(
    hostOf: (slot: number) => Element | null | undefined,
    button?: CoreQuestionBehaviourButton,
  ): Promise<boolean> {
    const changed = await Promise.all(
      this.shown.map(async (shown) => {
        const { question, prefix, form } = shown;
        const host = hostOf(question.slot);
        if (!host) {
          return undefined;
        }
        const answers = await this.helper.prepareAnswers([question], this.helper.getAnswersFromForm(host));
        for (const name of Object.keys(form)) {
          // A field that isn't drawn yet says nothing.
          if (!(name in answers) && !/:[a-z]+$/.test(name) && !host.querySelector(`[name="${CSS.escape(name)}"]`)) {
            answers[name] = form[name];
          }
        }

        // Whoever changes an answer does it after that answer was given, whatever the device's clock says.
        const earliest = Math.max(answeredAt(prefix, this.answerTo(shown)), question.answered ?? 0) + 1;
        const time = Math.max(this.typedAt, earliest);
        const isNew = !isSameAnswer(answers, form) || button?.name.startsWith(prefix);
        // What is typed after the end must not take the place of what was there in time.
        if (!isNew || time > this.end) {
          return undefined;
        }
        const given = withTime(prefix, answers, time);
        this.seen.add(prefix + answeredAt(prefix, given));
        shown.form = given;

        return given;
      }),
    );
    const news = Object.assign({}, ...changed.filter((answers) => !!answers)) as CoreQuestionAnswers;
    this.unsent = mergeAnswers(this.unsent, news);

    return Object.keys(news).length > 0;
  }

  /** Texts between the questions count as seen once the user goes on. */
  addSeen(): void {
    for (const { prefix, saved } of this.shown) {
      const seen = `${prefix}-seen`;
      if (seen in saved && !groupByQuestion(this.unsent).has(prefix)) {
        Object.assign(this.unsent, withTime(prefix, saved, Math.min(this.clock.now(), this.end)));
        delete saved[seen];
      }
    }
  }

  /**
   * Stores them on the device. What is sent from there while the user goes on is a draft: a step of the attempt would
   * outdate the question on the screen, and its button would be taken for one that was pressed before.
   */
  async keep(): Promise<void> {
    if (!this.isEmpty) {
      const draft = { ...workOf(this.quiz, this.attempt), answers: { ...this.unsent }, isDraft: true };
      const { work } = await this.offline.keep(draft, {}, this.siteId);
      this.unsent = mergeAnswers(work.answers, this.unsent);
    }
  }

  /** The site has them. */
  sent(answers: CoreQuestionAnswers): void {
    const groups = groupByQuestion(answers);
    this.unsent = withoutSent(this.unsent, answers);
    for (const shown of this.shown.filter(({ prefix }) => groups.has(prefix))) {
      Object.assign(shown, { saved: groups.get(shown.prefix), sentAt: this.clock.now() });
    }
  }
}

function isLater(prefix: string, answers: CoreQuestionAnswers, others: CoreQuestionAnswers): boolean {
  return answeredAt(prefix, answers) > answeredAt(prefix, others);
}

/** Whether a question was answered again in other words. Some fields have another value each time the site gives them. */
function isNews(prefix: string, answers: CoreQuestionAnswers, known: CoreQuestionAnswers): boolean {
  return isLater(prefix, answers, known) && !isSameAnswer(answers, known);
}

/** Whether the later text has all of the earlier one, as after somebody has written on at one place of it. */
function isGoneOnWith(earlier: string, later: string): boolean {
  const [before, now] = [earlier, later].map((text) => text.replace(/<[^>]*>|&nbsp;|\s/g, ''));
  let same = 0;
  while (same < before.length && before[same] === now[same]) {
    same++;
  }

  return now.length >= before.length && now.endsWith(before.slice(same));
}

/** What came of an answer, as far as the user may know it. */
function resultOf({ state = 'complete', mark }: CoreQuestionRecord): string {
  return `${OPEN.includes(state) ? '' : state} ${mark ?? ''}`;
}
