import { Component, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

/** Asks for the key of a course. It closes with what was typed. */
@Component({
  selector: 'page-core-courses-self-enrol-password',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'self-enrol-password.html',
})
export class CoreCoursesSelfEnrolPasswordPage {
  private readonly modal = inject(CoreModalRef);
  private readonly params = inject(CoreNavParams);

  /** What was typed before, when it was not the key. */
  password = this.params.get<string | undefined>('password') ?? '';
  /** Ready text that says what was wrong with it. */
  readonly error = this.params.get<string | undefined>('error');

  close(): void {
    void this.modal.dismiss();
  }

  submitPassword(event: Event, password: string): void {
    event.preventDefault();
    event.stopPropagation();

    if (password) {
      void this.modal.dismiss(password);
    }
  }
}
