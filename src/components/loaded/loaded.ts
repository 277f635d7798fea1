import { Component, Input, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';

import { isRefusal } from '@classes/errors';
import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';
import type { CoreLoader } from '@providers/loader/loader';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreEmptyBoxComponent } from '../empty-box/empty-box';
import { CoreLoadingComponent } from '../loading/loading';

/**
 * Shows what a loader has loaded. Until it is there a spinner stands in for it; after a failure the reason, with the way
 * to try again; and where there is nothing to show, what would be here and, in elements with the attribute `whenEmpty`,
 * what to do:
 *
 *     <core-loaded [by]="courses" emptyIcon="school-outline" [emptyMessage]="'core.courses.nocourses' | translate">
 *       <p whenEmpty>{{ 'core.courses.searchcoursesadvice' | translate }}</p>
 *       <ion-list>…</ion-list>
 *     </core-loaded>
 */
@Component({
  selector: 'core-loaded',
  imports: [CoreEmptyBoxComponent, CoreLoadingComponent, CoreTranslatePipe, IonButton],
  template: `<core-loading [class.core-loading-center]="!inline" [hideUntil]="by.loaded">
    @if (by.error) {
      <core-empty-box
        role="alert"
        [icon]="errorIcon || defaultErrorIcon"
        [message]="errorText || (by.errorMessage | translate)"
        [inline]="inline"
      >
        <ion-button fill="outline" (click)="by.tryAgain()">{{ 'core.tryagain' | translate }}</ion-button>
      </core-empty-box>
    } @else if (by.isEmpty && emptyMessage) {
      <core-empty-box [icon]="emptyIcon" [image]="emptyImage" [message]="emptyMessage" [inline]="inline">
        <ng-content select="[whenEmpty]" />
      </core-empty-box>
    } @else {
      <ng-content />
    }
  </core-loading>`,
  styles: `
    :host {
      display: contents;
    }
    ion-button {
      margin-top: var(--space-4);
    }
  `,
})
export class CoreLoadedComponent {
  @Input({ required: true }) by!: CoreLoader<any, any, any>;
  /** The text for an empty content. Without it the content is shown even when it is empty. */
  @Input() emptyMessage?: string;
  @Input() emptyIcon?: string;
  @Input() emptyImage?: string;
  @Input() errorIcon = '';
  /** Takes no more room than it needs, for a part of a screen. */
  @Input({ transform: flag }) inline: Flag = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);

  /** Nobody needs to look after the connection when the site has said no. */
  protected get defaultErrorIcon(): string {
    return isRefusal(this.by.error) ? 'alert-circle' : 'cloud-offline-outline';
  }

  protected get errorText(): string | undefined {
    return this.domUtils.getErrorMessage(this.by.error);
  }
}
