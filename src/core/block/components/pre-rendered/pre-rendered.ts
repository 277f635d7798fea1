import { Component } from '@angular/core';

import { CoreComponentsModule } from '@components/components.module';
import { CoreDirectivesModule } from '@directives/directives.module';
import { CorePipesModule } from '@pipes/pipes.module';

import { CoreBlockBaseComponent } from '../../classes/base-component';

/** A block as the server has rendered it. */
@Component({
  selector: 'core-block-pre-rendered',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'pre-rendered.html',
})
export class CoreBlockPreRenderedComponent extends CoreBlockBaseComponent {
  get courseId(): number | undefined {
    return this.contextLevel === 'course' ? this.instanceId : undefined;
  }
}
