import { Component, EventEmitter, Input, type OnDestroy, Output, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

/** Stands in for what could not be loaded. It asks for another try by itself when the connection or the session is back. */
@Component({
  selector: 'core-courses-load-error',
  imports: [CoreComponentsModule, CorePipesModule, IonButton],
  template: `<core-empty-box [icon]="icon" [message]="text || (message | translate)">
    <ion-button fill="outline" (click)="retry.emit()">{{ 'core.tryagain' | translate }}</ion-button>
  </core-empty-box>`,
  host: { role: 'alert', '(window:online)': 'retry.emit()' },
})
export class CoreCoursesLoadErrorComponent implements OnDestroy {
  @Input() set error(error: unknown) {
    this.text = this.domUtils.getErrorMessage(error);
  }
  /** A translation key, for an error that says nothing itself. */
  @Input({ required: true }) message!: string;

  @Input() icon = 'cloud-offline-outline';

  @Output() readonly retry = new EventEmitter<void>();

  protected text?: string;
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly observer = inject(CoreEventsProvider).on(CoreEventsProvider.SESSION_RENEWED, () =>
    this.retry.emit(),
  );

  ngOnDestroy(): void {
    this.observer.off();
  }
}
