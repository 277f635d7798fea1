import { NgTemplateOutlet } from '@angular/common';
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

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginSiteErrorPage: { siteUrl: string; issue?: string; isReason?: boolean };
  }
}

/** Tells the user that there is no usable site at an address, and what to do about it. */
@Component({
  selector: 'page-core-login-site-error',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
    NgTemplateOutlet,
  ],
  templateUrl: 'site-error.html',
})
export class CoreLoginSiteErrorPage {
  private readonly modal = inject(CoreModalRef);
  private readonly params = inject(CoreNavParams<'CoreLoginSiteErrorPage'>);

  readonly siteUrl: string = this.params.get('siteUrl');
  readonly issue: string | undefined = this.params.get('issue');
  /** The issue tells all, such as that the site is closed. Otherwise it is only of use to those who run the site. */
  readonly isReason = !!this.issue && !!this.params.get('isReason');

  closeModal(): void {
    void this.modal.dismiss();
  }
}
