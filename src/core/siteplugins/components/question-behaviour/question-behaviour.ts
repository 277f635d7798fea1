/*
 * Shows the template of the plugin that handles a question's behaviour. At the start it finds the
 * handler's name and gathers the inputs and both emitters into one object for the template
 * component. When the template is created the view is marked for checking; when it fails, the
 * question helper gets the onAbort emitter to report it.
 */
import { ChangeDetectorRef, Component, EventEmitter, Input, type OnInit, Output, inject } from '@angular/core';

import { CoreQuestionBehaviourDelegate } from '@core/question/providers/behaviour-delegate';
import { CoreQuestionHelperProvider } from '@core/question/providers/helper';
import type { CoreQuestionBehaviourButton, CoreQuestionRecord } from '@core/question/server';

import { CoreSitePluginsTemplateComponent } from '../template/template';

/** What a behaviour that a plugin brings adds to a question. */
@Component({
  selector: 'core-site-plugins-question-behaviour',
  imports: [CoreSitePluginsTemplateComponent],
  template: `<core-site-plugins-template
    [handler]="handler"
    [data]="data"
    (created)="changes.markForCheck()"
    (failed)="questionHelper.showComponentError(onAbort)"
  />`,
})
export class CoreSitePluginsQuestionBehaviourComponent implements OnInit {
  @Input() question!: CoreQuestionRecord;
  @Input() component?: string;
  @Input() componentId?: number;
  @Input() attemptId?: number;
  @Input() offlineEnabled?: boolean;
  @Output() buttonClicked = new EventEmitter<CoreQuestionBehaviourButton>();
  @Output() onAbort = new EventEmitter<void>();

  protected readonly changes = inject(ChangeDetectorRef);
  protected readonly questionHelper = inject(CoreQuestionHelperProvider);
  protected handler?: string;
  protected data: Record<string, unknown> = {};

  private readonly delegate = inject(CoreQuestionBehaviourDelegate);

  ngOnInit(): void {
    const { question, component, componentId, attemptId, offlineEnabled, buttonClicked, onAbort } = this;
    // Without a behaviour or an enabled handler the name is undefined; the template component then
    // finds no content and emits failed.
    this.handler = this.delegate.getEnabledHandler(question.behaviour ?? '')?.name;
    // The emitters themselves go along, so the plugin's script can emit to the host directly.
    this.data = { question, component, componentId, attemptId, offlineEnabled, buttonClicked, onAbort };
  }
}
