import type { CoreQuestionHelperProvider } from '@core/question/providers/helper';
import type {
  CoreQuestionAnswers,
  CoreQuestionBehaviourButton,
  CoreQuestionRecord,
  CoreQuestionSequenceCheck,
} from '@core/question/server';

import { type AddonModQuizOfflineProvider, workOf } from '../providers/offline';
import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../server';
import { answeredAt, groupByQuestion, isSameAnswer, mergeAnswers, withTime, withoutSent } from './answers';

interface Shown {
  question: CoreQuestionRecord;
  prefix: string;
  /** What the site has. */
  saved: CoreQuestionAnswers;
  /** It had the same when the question was read before. */
  isAsBefore: boolean;
}

/**
 * What was answered in an open attempt and is not on the site yet. It lies on the device too, with everything that was
 * answered there in other tabs and before the application was started.
 */
export class AddonModQuizAttemptAnswers {
  unsent: CoreQuestionAnswers = {};
  private shown: Shown[] = [];
  /** Each answer that was given here, by its question and its time. The site may have one while the next is typed. */
  private readonly given = new Set<string>();

  /** @param now The site's clock, in milliseconds. */
  constructor(
    private readonly quiz: AddonModQuizRecord,
    private readonly attempt: AddonModQuizAttemptRecord,
    private readonly siteId: string,
    private readonly helper: CoreQuestionHelperProvider,
    private readonly offline: AddonModQuizOfflineProvider,
    private readonly now: () => number,
  ) {}

  get isEmpty(): boolean {
    return !Object.keys(this.unsent).length;
  }

  /** Whether there is an answer to a question that the site doesn't have. */
  has(check?: CoreQuestionSequenceCheck): boolean {
    return !!check && check.name in this.unsent;
  }

  /**
   * Whether the site has no answer to a question from elsewhere that it lacked before its page was read again, and still
   * takes one.
   */
  isAsBefore(slot: number): boolean {
    return this.shown.some(({ question, isAsBefore }) => question.slot === slot && isAsBefore);
  }

  /** The text that the site has for a question; nothing where the answer is no text. */
  textOnSite(slot: number): string {
    const { prefix, saved = {} } = this.shown.find(({ question }) => question.slot === slot) ?? {};
    const text = String(saved[`${prefix}answer`] ?? '');

    return /\p{L}/u.test(text) ? text : '';
  }

  /**
   * Takes over what the device knows, and lays it over questions that are about to be shown.
   *
   * @param sent What the site has got since it gave the questions.
   */
  async show(questions: CoreQuestionRecord[], sent: CoreQuestionAnswers = {}): Promise<void> {
    const { work } = (await this.offline.getItem(this.quiz.id, this.attempt.id, this.siteId)) ?? {};
    // A button is pressed once.
    const { [work?.button ?? '']: _, ...answers } = work?.answers ?? {};
    this.unsent = mergeAnswers(answers, this.unsent);
    const groups = groupByQuestion(this.unsent);
    const sentGroups = groupByQuestion(sent);
    const before = new Map(this.shown.map((shown) => [shown.prefix, shown.saved]));
    const outdated: CoreQuestionAnswers = {};

    this.shown = questions.flatMap((question) => {
      const prefix = this.helper.getPrefix(question);
      if (prefix === undefined) {
        return [];
      }
      let saved = this.helper.getSavedAnswers(question);
      const newer = sentGroups.get(prefix);
      if (newer && answeredAt(prefix, newer) > (question.answered ?? 0)) {
        this.helper.restoreAnswers(question, newer);
        question.answered = answeredAt(prefix, newer);
        saved = newer;
      }
      const unsent = groups.get(prefix);
      const { answered = 0 } = question;
      if (unsent && answeredAt(prefix, unsent) > answered) {
        this.helper.restoreAnswers(question, unsent);
      } else if (unsent && answeredAt(prefix, unsent) < answered) {
        Object.assign(outdated, withTime(prefix, {}, answered));
      }

      const isAsBefore = this.given.has(prefix + answered) || isSameAnswer(before.get(prefix) ?? {}, saved);

      return [{ question, prefix, saved, isAsBefore }];
    });
    this.unsent = withoutSent(this.unsent, outdated);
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
      this.shown.map(async ({ question, prefix, saved }) => {
        const host = hostOf(question.slot);
        if (!host) {
          return undefined;
        }
        const answers = await this.helper.prepareAnswers([question], this.helper.getAnswersFromForm(host));
        const known = groupByQuestion(this.unsent).get(prefix) ?? saved;
        for (const name of Object.keys(known)) {
          // A field that isn't drawn yet says nothing.
          if (!(name in answers) && !/:[a-z]+$/.test(name) && !host.querySelector(`[name="${CSS.escape(name)}"]`)) {
            answers[name] = known[name];
          }
        }

        // Whoever changes an answer does it after that answer was given, whatever the device's clock says.
        const earliest = Math.max(answeredAt(prefix, known), question.answered ?? 0) + 1;
        if (isSameAnswer(answers, known) && !button?.name.startsWith(prefix)) {
          return undefined;
        }
        const given = withTime(prefix, answers, Math.max(this.now(), earliest));
        this.given.add(prefix + answeredAt(prefix, given));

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
        Object.assign(this.unsent, withTime(prefix, saved, this.now()));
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
    this.shown.forEach((shown) => (shown.saved = groups.get(shown.prefix) ?? shown.saved));
  }
}
