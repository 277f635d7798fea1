import { Component, Input } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { hasRefreshButton } from '@components/refresher/refresh-button';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { CoreCourseActivityIndexBaseComponent } from '../../classes/activity-index';
import type { CoreCourseResourceIndexBaseComponent } from '../../classes/resource-index';
import { CoreCourseModuleDescriptionComponent } from '../module-description/module-description';

/**
 * Draws the frame of an activity's screen around its own content: the page's menu, the loading area, the description,
 * and what is to be said about offline work or a failure. Further items of the menu stand in a `core-context-menu` of
 * their own, inside `core-navbar-buttons`.
 *
 *     <core-course-index [index]="this">
 *       <core-format-text [text]="contents" … />
 *     </core-course-index>
 */
@Component({
  selector: 'core-course-index',
  imports: [CoreComponentsModule, CoreCourseModuleDescriptionComponent, CorePipesModule],
  templateUrl: 'index.html',
  styles: `
    core-unsent {
      margin: var(--space-4) max(var(--space-4), (100% - 45rem) / 2);
    }
  `,
})
export class CoreCourseIndexComponent {
  @Input({ required: true }) index!: CoreCourseResourceIndexBaseComponent;
  @Input() showDescription: boolean | undefined = true;
  /** A line below the description. */
  @Input() descriptionNote?: string;
  /** Says that there is offline work; off where the activity says so itself. */
  @Input() showOfflineNotice: boolean | undefined = true;

  protected readonly hasRefreshButton = hasRefreshButton();

  /** The activity's side of the frame; nothing for resources. */
  get activity(): CoreCourseActivityIndexBaseComponent | undefined {
    return 'hasOffline' in this.index ? (this.index as CoreCourseActivityIndexBaseComponent) : undefined;
  }
}
