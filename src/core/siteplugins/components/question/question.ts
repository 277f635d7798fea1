/*
 * Shows a question with the template of the plugin that handles its type. The preparation step
 * finds the handler's name and gathers the question, its context and the emitters for the template
 * component. A template that fails ends in abort, and one that is created marks the view for
 * checking.
 */
import { Component, inject } from '@angular/core';

import { CoreQuestionBaseComponent } from '@core/question/classes/base-question-component';
import { CoreQuestionDelegate } from '@core/question/providers/delegate';

import { CoreSitePluginsTemplateComponent } from '../template/template';

/** A question of a type that a plugin brings. Its answers are the fields with names in the template. */
@Component({
  selector: 'core-site-plugins-question',
  imports: [CoreSitePluginsTemplateComponent],
  template: `<core-site-plugins-template
    [handler]="handler"
    [data]="data"
    (created)="changes.markForCheck()"
    (failed)="abort('The template of the question failed.')"
  />`,
})
export class CoreSitePluginsQuestionComponent extends CoreQuestionBaseComponent {
  protected handler?: string;
  protected data: Record<string, unknown> = {};

  private readonly delegate = inject(CoreQuestionDelegate);

  constructor() {
    super('CoreSitePluginsQuestionComponent');
  }

  protected prepare(): void {
    const { question, component, componentId, attemptId, offlineEnabled, contextLevel, contextInstanceId, courseId } =
      this;
    const { buttonClicked, onAbort } = this;
    this.handler = this.delegate.getHandlerName(question.type);
    // This object itself becomes the script's members, with otherData added, so a new one is built
    // at each preparation. The script can emit through buttonClicked and onAbort.
    this.data = {
      question,
      component,
      componentId,
      attemptId,
      offlineEnabled,
      contextLevel,
      contextInstanceId,
      courseId,
      buttonClicked,
      onAbort,
    };
  }
}
