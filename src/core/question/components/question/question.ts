import {
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  EventEmitter,
  Injector,
  Input,
  type OnInit,
  Output,
  ViewEncapsulation,
  inject,
} from '@angular/core';

import { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';
import { CoreTranslatePipe } from '@pipes/translate';
import { onSitePlugins } from '@providers/site-handlers';

import { CoreQuestionBehaviourDelegate } from '../../providers/behaviour-delegate';
import { CoreQuestionDelegate } from '../../providers/delegate';
import { CoreQuestionHelperProvider } from '../../providers/helper';
import type { CoreQuestionBehaviourButton, CoreQuestionRecord, CoreQuestionSequenceCheck } from '../../server';
import { CoreQuestionTextComponent } from '../text/text';

/**
 * Shows a question inside the form of an activity, with the component of its type and those of its behaviour. A page may
 * hold a hundred, so what happens in one leaves the others alone.
 */
@Component({
  selector: 'core-question',
  imports: [CoreDynamicComponent, CoreQuestionTextComponent, CoreTranslatePipe],
  templateUrl: 'question.html',
  styleUrl: 'question.scss',
  encapsulation: ViewEncapsulation.None,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CoreQuestionComponent implements OnInit {
  @Input({ required: true }) question!: CoreQuestionRecord;
  @Input() component?: string;
  @Input() componentId?: number;
  @Input() attemptId?: number;
  @Input() usageId?: number;
  @Input() offlineEnabled?: boolean;
  @Input() contextLevel?: string;
  @Input() contextInstanceId?: number;
  @Input() courseId?: number;

  @Output() readonly buttonClicked = new EventEmitter<CoreQuestionBehaviourButton>();
  @Output() readonly onAbort = new EventEmitter<void>();

  /** It is known which component shows the question. */
  loaded = false;
  componentClass?: unknown;
  behaviourComponents: unknown[] = [];
  seqCheck?: CoreQuestionSequenceCheck;
  /** What the components get. */
  data: Record<string, unknown> = {};

  private readonly behaviours = inject(CoreQuestionBehaviourDelegate);
  private readonly changes = inject(ChangeDetectorRef);
  private readonly delegate = inject(CoreQuestionDelegate);
  private readonly helper = inject(CoreQuestionHelperProvider);
  private readonly injector = inject(Injector);

  constructor() {
    // A plugin of the site may bring the type after the question was drawn.
    onSitePlugins(() => this.loaded && !this.componentClass && void this.findComponents());
  }

  async ngOnInit(): Promise<void> {
    const { question, component, componentId, attemptId, offlineEnabled, contextLevel, contextInstanceId, courseId } =
      this;
    this.data = {
      question,
      component,
      componentId,
      attemptId,
      offlineEnabled,
      contextLevel,
      contextInstanceId,
      courseId,
      buttonClicked: this.buttonClicked,
      onAbort: this.onAbort,
    };
    this.seqCheck = this.helper.getQuestionSequenceCheckFromHtml(question.html);
    this.helper.loadCommonParts(question);

    await this.findComponents();
  }

  private async findComponents(): Promise<void> {
    const { question } = this;
    try {
      [this.componentClass, this.behaviourComponents] = await Promise.all([
        this.delegate.getTypeComponent(this.injector, question),
        this.behaviours.getBehaviourComponents(this.injector, question, question.behaviour ?? ''),
      ]);
    } finally {
      this.loaded = true;
      this.changes.markForCheck();
    }
  }

  /** The new values stand in the form when it returns. */
  updateSequenceCheck(map: Record<number, CoreQuestionSequenceCheck | undefined>): void {
    this.seqCheck = map[this.question.slot] ?? this.seqCheck;
    this.draw();
  }

  /** Brings the screen up to date at once. */
  draw(): void {
    this.changes.detectChanges();
  }
}
