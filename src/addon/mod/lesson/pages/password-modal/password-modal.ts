import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModLessonPasswordModalPage: object;
  }
}

/** Asks for the password of a lesson, and gives back what was typed. */
@Component({
  selector: 'page-addon-mod-lesson-password-modal',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'password-modal.html',
})
export class AddonModLessonPasswordModalPage {
  private readonly modal = inject(CoreModalRef);

  submitPassword(event: Event, password: HTMLInputElement): void {
    event.preventDefault();
    event.stopPropagation();
    void this.modal.dismiss(password.value);
  }

  closeModal(): void {
    void this.modal.dismiss();
  }
}
