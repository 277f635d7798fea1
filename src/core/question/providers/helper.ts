import { type EventEmitter, Injectable, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { parseMarkup } from '@providers/utils/sanitizer';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { findBox, findSequenceCheck, prefixOf, readFields, writeFields } from '../classes/form-fields';
import { resultOf, resultOfField } from '../classes/result';
import type {
  CoreQuestionAnswers,
  CoreQuestionBehaviourButton,
  CoreQuestionRecord,
  CoreQuestionSequenceCheck,
} from '../server';
import { CoreQuestionDelegate } from './delegate';

/** Classes of the server's markup, and what they are called here. */
const RESULTS: Record<string, string> = {
  correct: 'core-question-correct',
  partiallycorrect: 'core-question-partiallycorrect',
  incorrect: 'core-question-incorrect',
};
const FEEDBACK: Record<string, string> = {
  feedback: 'core-question-feedback-container',
  specificfeedback: 'core-question-feedback-inline',
  comment: 'core-question-comment',
};
/** An icon behind an answer, or what the server has put there in its place. */
const RESULT_ICON = '.resulticon, .core-correct-icon';

/** Reads and writes the markup and the forms of questions. */
@Injectable({ providedIn: 'root' })
export class CoreQuestionHelperProvider {
  private readonly delegate = inject(CoreQuestionDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** The parsed markup of questions. It may be long, and is needed for every answer. */
  private readonly parsed = new WeakMap<CoreQuestionRecord, HTMLElement>();

  /** Gives the current values of the fields in a form, or in a part of it such as one question. */
  getAnswersFromForm(form?: Element | null): CoreQuestionAnswers {
    return form ? readFields(form) : {};
  }

  /** Gives the answer that the site has, in the form in which `prepareAnswers` gives a new one. */
  getSavedAnswers(question: CoreQuestionRecord): CoreQuestionAnswers {
    return readFields(this.parse(question));
  }

  /** The answers to these questions as the server expects them. Those to others are left out. */
  async prepareAnswers(
    questions: CoreQuestionRecord[],
    answers: CoreQuestionAnswers,
    offline = false,
  ): Promise<CoreQuestionAnswers> {
    const prepared = await Promise.all(
      questions.map((question) => {
        const prefix = this.getPrefix(question);
        const own = Object.entries(answers).filter(([name]) => prefix !== undefined && name.startsWith(prefix));
        const element = this.parse(question);

        return this.delegate.prepareAnswers(
          question,
          Object.fromEntries(own.map(([name, value]) => [name, boxValue(element, name, value)])),
          offline,
        );
      }),
    );

    return Object.assign({}, ...prepared);
  }

  getQuestionSequenceCheckFromHtml(html: string): CoreQuestionSequenceCheck | undefined {
    const field = findSequenceCheck(parseMarkup(html));

    return field ? { name: field.name, value: field.value } : undefined;
  }

  /** Gives the beginning of the names of a question's fields; nothing when the question takes no more answers. */
  getPrefix(question: CoreQuestionRecord): string | undefined {
    const check = findSequenceCheck(this.parse(question));

    return check ? prefixOf(check.name) : undefined;
  }

  /** Lays answers that the site doesn't have yet over those in the markup, before the question is shown. */
  restoreAnswers(question: CoreQuestionRecord, answers: CoreQuestionAnswers): void {
    const element = parseMarkup(question.html);
    writeFields(element, answers);
    question.html = element.innerHTML;
  }

  /** Finds what stands around every question, whatever its type. */
  loadCommonParts(question: CoreQuestionRecord): void {
    const element = this.parse(question);
    const buttons = element.querySelectorAll<HTMLInputElement>('input[type="submit"], button[type="submit"]');

    question.validationError = element.querySelector('.validationerror')?.textContent?.trim();
    question.behaviourButtons = Array.from(buttons, (button): CoreQuestionBehaviourButton => ({
      name: button.name,
      value: button.value || (button.textContent ?? '').trim(),
      disabled: button.disabled,
    }));
    question.feedbackHtml = this.domUtils.getContentsOfElement(element, '.feedback');
    question.commentHtml = this.domUtils.getContentsOfElement(element, '.comment');
  }

  /** Called by a component that can't show its question. */
  showComponentError(onAbort: EventEmitter<void>): void {
    this.domUtils.showErrorModal('core.question.errorquestionnotshown', true);
    onAbort.emit();
  }

  replaceCorrectnessClasses(element: Element): void {
    const fields = Array.from(element.querySelectorAll('input, select'), (field) => ({
      field,
      result: resultOfField(field),
    }));
    fields.forEach(({ field, result }) => result && field.classList.add(result));
    replaceClasses(element, RESULTS);
  }

  replaceFeedbackClasses(element: Element): void {
    replaceClasses(element, FEEDBACK);
  }

  /** Draws the server's icons for right and wrong as the application does. What is right in part is neither. */
  treatCorrectnessIcons(element: Element): void {
    for (const icon of Array.from(element.querySelectorAll<HTMLElement>(RESULT_ICON))) {
      if (icon.classList.contains(RESULTS['partiallycorrect'])) {
        continue;
      }
      const isRight = resultOf(icon) === 'correct' || icon.classList.contains(RESULTS['correct']);
      const drawn = icon.ownerDocument.createElement('span');
      drawn.className = `core-correct-icon ${isRight ? RESULTS['correct'] : RESULTS['incorrect']}`;
      drawn.setAttribute('role', 'img');
      drawn.setAttribute(
        'aria-label',
        this.translate.instant(isRight ? 'core.question.correct' : 'core.question.incorrect'),
      );
      drawn.textContent = isRight ? '✓' : '✕';
      icon.replaceWith(drawn);
    }
  }

  /** A tap on such an icon shows the feedback that stands behind it. */
  treatCorrectnessIconsClicks(
    element: Element,
    component?: string,
    componentId?: number,
    contextLevel?: string,
    contextInstanceId?: number,
    courseId?: number,
  ): void {
    for (const icon of Array.from(element.querySelectorAll<HTMLElement>('.core-correct-icon'))) {
      const feedback = icon.parentElement?.querySelector(`.${FEEDBACK['specificfeedback']}, .specificfeedback`);
      if (feedback?.innerHTML) {
        icon.role = 'button';
        icon.tabIndex = 0;
        const open = (): void =>
          this.textUtils.expandText(
            this.translate.instant('core.question.feedback'),
            feedback.innerHTML,
            component,
            componentId,
            [],
            true,
            contextLevel,
            contextInstanceId,
            courseId,
          );
        icon.addEventListener('click', open);
        icon.addEventListener('keydown', ({ key }) => key === 'Enter' && open());
      }
    }
  }

  private parse(question: CoreQuestionRecord): HTMLElement {
    let element = this.parsed.get(question);
    if (!element) {
      element = parseMarkup(question.html);
      this.parsed.set(question, element);
    }

    return element;
  }
}

/** The screen says "true" and "false" of a box. The server has its own words. */
function boxValue(element: Element, name: string, value: string): string {
  const box = /^(true|false|)$/.test(value) ? findBox(element, name) : null;
  if (!box) {
    return value;
  }
  const empty = element.querySelector<HTMLInputElement>(`input[type="hidden"][name="${CSS.escape(name)}"]`);

  return value === 'true' ? box.value : (empty?.value ?? '');
}

function replaceClasses(element: Element, names: Record<string, string>): void {
  for (const [theirs, ours] of Object.entries(names)) {
    element.querySelectorAll(`.${theirs}`).forEach(({ classList }) => classList.replace(theirs, ours));
  }
}
