import { Component, ContentChild, EventEmitter, Input, Output, ViewEncapsulation } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreVirtualForDirective } from '@directives/virtual-for';

/**
 * What people say to one another, in an `ion-content`: opens at its end, follows what comes while the user is there, and
 * loads what is older on the way up.
 *
 *     <core-talk [label]="…">
 *       <core-talk-message *coreVirtualFor="let message of messages; fromEnd: true" … />
 *     </core-talk>
 *
 * What others have just written is said with `CoreAnnouncer`.
 */
@Component({
  selector: 'core-talk',
  imports: [CoreComponentsModule],
  template: `<core-infinite-loading
      position="top"
      [enabled]="canLoadMore"
      [error]="loadMoreError"
      (action)="loadMore.emit($event)"
    />
    <ng-content select="[core-talk-start]" />
    <div role="list" [attr.aria-label]="label"><ng-content /></div>`,
  styleUrl: 'talk.scss',
  // The page's content and the rows are elements of others.
  encapsulation: ViewEncapsulation.None,
})
export class CoreTalkComponent<Message> {
  /** Ready text. */
  @Input({ required: true }) label!: string;
  @Input() canLoadMore = false;
  @Input() loadMoreError = false;

  /** Carries what is to be called when the older messages are there, or could not be loaded. */
  @Output() readonly loadMore = new EventEmitter<() => void>();

  @ContentChild(CoreVirtualForDirective) private rows?: CoreVirtualForDirective<Message>;

  scrollTo(message: Message): void {
    this.rows?.scrollTo(message);
  }

  /** Scrolls to what the user has just written. */
  scrollToEnd(): void {
    this.rows?.scrollToEnd();
  }
}
