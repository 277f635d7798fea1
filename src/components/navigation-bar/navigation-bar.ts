import { Component, EventEmitter, Input, Output, inject } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreIconComponent } from '../icon/icon';

/** Steps through the parts of a resource: previous, next and, between them, a text about it. */
@Component({
  selector: 'core-navigation-bar',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `@if (previous || info || next) {
    <div class="core-navigation-bar">
      <span>
        @if (previous) {
          <button
            type="button"
            class="core-icon-button"
            [title]="'core.previous' | translate"
            [attr.aria-label]="'core.previous' | translate"
            (click)="action.emit(previous)"
          >
            <core-icon name="ios-arrow-back" />
          </button>
        }
      </span>
      <span>
        @if (info) {
          <button type="button" class="core-icon-button" [title]="title" [attr.aria-label]="title" (click)="showInfo()">
            <core-icon name="information-circle" />
          </button>
        }
      </span>
      <span>
        @if (next) {
          <button
            type="button"
            class="core-icon-button"
            [title]="'core.next' | translate"
            [attr.aria-label]="'core.next' | translate"
            (click)="action.emit(next)"
          >
            <core-icon name="ios-arrow-forward" />
          </button>
        }
      </span>
    </div>
  }`,
  styles: `
    .core-navigation-bar {
      display: grid;
      grid-template-columns: 1fr auto 1fr;
      min-height: 44px;
      padding-inline: var(--space-2);

      > :last-child {
        text-align: end;
      }
    }
  `,
  host: { '[attr.title]': 'null' },
})
export class CoreNavigationBarComponent {
  @Input() previous?: any;
  @Input() next?: any;
  /** Site text. */
  @Input() info?: string;
  @Input() title = '';
  @Input() component?: string;
  @Input() componentId?: number;
  @Input() contextLevel?: string;
  @Input() contextInstanceId?: number;
  @Input() courseId?: number;

  /** Carries the value of the button that was pressed. */
  @Output() readonly action = new EventEmitter<any>();

  private readonly textUtils = inject(CoreTextUtilsProvider);

  /** Opens the text over the whole screen. */
  showInfo(): void {
    this.textUtils.expandText(
      this.title,
      this.info ?? '',
      this.component,
      this.componentId,
      undefined,
      true,
      this.contextLevel,
      this.contextInstanceId,
      this.courseId,
    );
  }
}
