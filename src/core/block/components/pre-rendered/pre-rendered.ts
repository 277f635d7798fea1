/*
 * Shows a block from the record it is given, without a loader of its own: it counts as loaded at
 * once, and a refresh leaves it as it is.
 */
import { Component } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreBlockBaseComponent } from '../../classes/base-component';

/** A block as the server has rendered it. */
@Component({
  selector: 'core-block-pre-rendered',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'pre-rendered.html',
  styles: `
    .core-block-content + .core-block-footer {
      margin-top: var(--space-3);
      padding-top: var(--space-3);
      border-top: 1px solid var(--line);
      color: var(--ink-2);
    }
  `,
})
export class CoreBlockPreRenderedComponent extends CoreBlockBaseComponent {
  /**
   * The instance is a course only in a course context: there, instance 7 gives 7, while any other
   * level gives undefined.
   */
  get courseId(): number | undefined {
    return this.contextLevel === 'course' ? this.instanceId : undefined;
  }
}
