/*
 * Shows the comments on a submission as a card and opens them when the card is clicked. Comments
 * belong to the id of a submission, so nothing is drawn while there is none, or when the site has
 * comments turned off.
 */
import { Component, Input, ViewChild, inject } from '@angular/core';

import { CoreCommentsCommentsComponent } from '@core/comments/components/comments/comments';
import { CoreCommentsProvider } from '@core/comments/providers/comments';

import type { AddonModAssignSubmissionPluginData } from '../../providers/submission-delegate';

/** What people say to one another about a submission. */
@Component({
  selector: 'addon-mod-assign-submission-comments',
  imports: [CoreCommentsCommentsComponent],
  template: `@if (commentsEnabled && submission?.id) {
    <div class="core-card" (click)="showComments($event)">
      <h3 class="addon-mod_assign-name">{{ plugin.name }}</h3>
      <core-comments
        contextLevel="module"
        component="assignsubmission_comments"
        area="submission_comments"
        [instanceId]="assign.cmid"
        [itemId]="submission!.id"
        [title]="plugin.name"
        [courseId]="assign.course"
      />
    </div>
  }`,
  styleUrl: '../../assign.scss',
})
export class AddonModAssignSubmissionCommentsComponent implements AddonModAssignSubmissionPluginData {
  /**
   * Undefined as long as the card is not drawn, since the comments sit inside the same condition.
   */
  @ViewChild(CoreCommentsCommentsComponent) private commentsComponent?: CoreCommentsCommentsComponent;

  @Input() assign!: AddonModAssignSubmissionPluginData['assign'];
  @Input() submission?: AddonModAssignSubmissionPluginData['submission'];
  @Input() plugin!: AddonModAssignSubmissionPluginData['plugin'];
  @Input() configs: Record<string, string> = {};
  @Input() edit = false;
  @Input() allowOffline = false;

  /**
   * Asked once, when the component is made; a later change of the setting shows in the next one.
   */
  readonly commentsEnabled = inject(CoreCommentsProvider).areCommentsEnabledInSite();

  /** The whole card opens the comments, whose own button does the same. */
  showComments(event: Event): void {
    // A click inside the card bubbles up to it. If something within has already dealt with it and
    // prevented the default, the comments are not opened a second time.
    if (!event.defaultPrevented) {
      this.commentsComponent?.openComments(event);
    }
  }
}
