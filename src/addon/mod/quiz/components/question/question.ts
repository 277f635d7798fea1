import {
  ChangeDetectionStrategy,
  Component,
  EventEmitter,
  Input,
  type OnInit,
  Output,
  ViewChild,
  inject,
} from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreQuestionComponent } from '@core/question/components/question/question';
import type { CoreQuestionBehaviourButton, CoreQuestionRecord, CoreQuestionSequenceCheck } from '@core/question/server';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonModQuizProvider } from '../../providers/quiz';
import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../../server';

/** What a result looks like once it may be known. */
const COLOURS: Record<string, string> = { correct: 'core-good', partiallycorrect: 'core-due', incorrect: 'core-bad' };

/** Finds the title of a question. Before all questions of the page are drawn, it would move away from its place again. */
export function findQuestionTitle(page: HTMLElement, slot?: number): HTMLElement | null {
  const isDrawn = !page.querySelector('core-question:not(:has(core-dynamic-component))');

  return isDrawn ? page.querySelector<HTMLElement>(`#addon-mod_quiz-title-${slot}`) : null;
}

/**
 * A question of a quiz with its number, its state and its marks, in the player and in the review. Typing in one leaves the
 * others of a page alone.
 */
@Component({
  selector: 'addon-mod-quiz-question',
  imports: [CoreIconComponent, CorePipesModule, CoreQuestionComponent],
  templateUrl: 'question.html',
  styleUrl: 'question.scss',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AddonModQuizQuestionComponent implements OnInit {
  @ViewChild(CoreQuestionComponent) private readonly host?: CoreQuestionComponent;

  @Input({ required: true }) question!: CoreQuestionRecord;
  @Input({ required: true }) quiz!: AddonModQuizRecord;
  @Input({ required: true }) attempt!: AddonModQuizAttemptRecord;
  @Input({ required: true }) component!: string;
  @Input() offline = false;
  /** One of its buttons was pressed, and the site hasn't said yet what came of it. */
  @Input() isPressed = false;
  @Output() readonly buttonClicked = new EventEmitter<CoreQuestionBehaviourButton>();
  @Output() readonly onAbort = new EventEmitter<void>();

  private readonly quizzes = inject(AddonModQuizProvider);

  ngOnInit(): void {
    this.question.behaviour ??= this.quiz.preferredbehaviour;
  }

  get chip(): string {
    const colour = COLOURS[this.question.state ?? ''];

    return colour ? `core-chip ${colour}` : '';
  }

  /** Translation key of the marks. */
  get readableMark(): string {
    const { mark, maxmark } = this.question;

    return !maxmark ? '' : typeof mark !== 'number' ? 'addon.mod_quiz.markedoutof' : 'addon.mod_quiz.markoutof';
  }

  format(mark?: number | null): string {
    return this.quizzes.formatGrade(mark ?? 0, this.quiz.decimalpoints);
  }

  draw(): void {
    this.host?.draw();
  }

  updateSequenceCheck(map: Record<number, CoreQuestionSequenceCheck | undefined>): void {
    this.host?.updateSequenceCheck(map);
  }
}
