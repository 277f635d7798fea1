import {
  ChangeDetectorRef,
  Directive,
  EventEmitter,
  Injector,
  Input,
  type OnInit,
  Output,
  inject,
} from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreQuestionHelperProvider } from '../providers/helper';
import type { CoreQuestionBehaviourButton, CoreQuestionRecord } from '../server';

/**
 * Shows the questions of one type. A type is a folder in `src/addon/qtype` with
 * - a component that extends this class, finds in `prepare` what the server's markup holds, and shows it with fields that
 *   carry the server's names; its line stands in `qtype.module.ts`. What the user touches carries the name: a copy in
 *   another field follows only when the screen is drawn again, and the next tap may come before that
 * - a `practice.ts` with which the practice site draws and marks such questions. Its example appears in the quiz
 *   "Every kind of question".
 *
 * `src/addon/qtype/shortanswer` is the shortest model. What changes without a tap or a key in the component, such as a
 * picture that has loaded, needs `this.changes.markForCheck()`.
 */
@Directive()
export abstract class CoreQuestionBaseComponent implements OnInit {
  @Input() question!: CoreQuestionRecord;
  @Input() component?: string;
  @Input() componentId?: number;
  @Input() attemptId?: number;
  @Input() offlineEnabled?: boolean;
  @Input() contextLevel?: string;
  @Input() contextInstanceId?: number;
  @Input() courseId?: number;
  // Those of the host, which gives them with the other values.
  @Output() buttonClicked = new EventEmitter<CoreQuestionBehaviourButton>();
  @Output() onAbort = new EventEmitter<void>();

  protected readonly changes = inject(ChangeDetectorRef);
  protected readonly injector = inject(Injector);
  protected readonly questionHelper = inject(CoreQuestionHelperProvider);
  protected readonly domUtils = inject(CoreDomUtilsProvider);
  protected readonly textUtils = inject(CoreTextUtilsProvider);
  protected readonly logger;

  /** @param name The class's own name, which an optimised build doesn't know. */
  constructor(name: string) {
    this.logger = inject(CoreLoggerProvider).getInstance(name);
  }

  ngOnInit(): void {
    if (!this.question) {
      this.question = { slot: 0, type: '', page: 0, html: '' };
      this.abort('Aborting because of no question received.');

      return;
    }
    const element = this.domUtils.convertToElement(this.question.html);
    const text = element.querySelector('.qtext');
    if (!text || this.prepare(element) === false) {
      this.abort('Aborting because of an error parsing question.', this.question.name);
    } else {
      this.question.text = text.innerHTML;
    }
  }

  /**
   * Finds what the type needs. The element belongs to no screen and may be changed.
   *
   * @returns False when the question can't be shown, because something is missing.
   */
  protected abstract prepare(element: HTMLElement): boolean | void;

  /** For answers that stand in the site's markup: which of them are right, once that may be known. */
  protected showResults(element: Element): void {
    this.questionHelper.replaceCorrectnessClasses(element);
    this.questionHelper.replaceFeedbackClasses(element);
    this.questionHelper.treatCorrectnessIcons(element);
    this.questionHelper.treatCorrectnessIconsClicks(
      element,
      this.component,
      this.componentId,
      this.contextLevel,
      this.contextInstanceId,
      this.courseId,
    );
  }

  protected abort(reason: string, ...details: unknown[]): void {
    this.logger.warn(reason, ...details);
    this.questionHelper.showComponentError(this.onAbort);
  }
}
