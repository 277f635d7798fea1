import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonModQuizProvider } from '../../providers/quiz';
import type { AddonModQuizAttemptRecord, AddonModQuizNavigationEntry, AddonModQuizRecord } from '../../server';

/** What is answered and what isn't, before an attempt is handed in. */
@Component({
  selector: 'addon-mod-quiz-summary',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonItem, IonList],
  templateUrl: 'summary.html',
  styleUrl: 'summary.scss',
})
export class AddonModQuizSummaryComponent {
  @Input({ required: true }) quiz!: AddonModQuizRecord;
  @Input({ required: true }) attempt!: AddonModQuizAttemptRecord;
  @Input({ required: true }) questions!: AddonModQuizNavigationEntry[];
  /** Why the attempt can't be handed in here. */
  @Input({ required: true }) preventSubmitMessages!: string[];
  /** Of the quiz on the site. */
  @Input() moduleUrl?: string;
  /** In seconds; nothing while the time left isn't to be shown. */
  @Input() endTime?: number;
  /** The user goes back to a page, or to a question on it. */
  @Output() readonly changePage = new EventEmitter<{ page: number; slot?: number }>();

  get canReturn(): boolean {
    return this.attempt.state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS;
  }

  get canChoose(): boolean {
    return this.canReturn && !this.quiz.isSequential;
  }

  get isOverdue(): boolean {
    return this.attempt.state === AddonModQuizProvider.ATTEMPT_OVERDUE;
  }

  /** Something is left to do for the user. */
  isOpen({ state }: AddonModQuizNavigationEntry): boolean {
    return state === 'notyetanswered' || state === 'invalid';
  }
}
