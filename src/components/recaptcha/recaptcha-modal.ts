import { Component, ElementRef, NgZone, type OnDestroy, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreCloseButtonComponent } from '../close-button/close-button';
import { CoreIframeComponent } from '../iframe/iframe';
import type { CoreRecaptchaAnswer } from './recaptcha';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreRecaptchaModalComponent: { src: string };
  }
}

/** In seconds, where the site doesn't say. */
const EXPIRES_IN = 120;

/** Shows the site's page with the test, and takes the answer from it. */
@Component({
  selector: 'core-recaptcha-modal',
  imports: [
    CoreCloseButtonComponent,
    CoreIframeComponent,
    CoreTranslatePipe,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ 'core.login.security_question' | translate }}</ion-title>
        <core-close-button slot="end" (click)="closeModal()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <core-iframe [src]="src" />
    </ion-content>`,
})
export class CoreRecaptchaModalComponent implements OnDestroy {
  readonly src = inject(CoreNavParams<'CoreRecaptchaModalComponent'>).get('src');

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly modal = inject(CoreModalRef);
  private readonly zone = inject(NgZone);
  private readonly onMessage = (event: MessageEvent): void => this.zone.run(() => this.receive(event));

  constructor() {
    addEventListener('message', this.onMessage);
  }

  ngOnDestroy(): void {
    removeEventListener('message', this.onMessage);
  }

  closeModal(): void {
    void this.modal.dismiss();
  }

  /** Any page may send messages; only the one that is shown here knows the answer. */
  private receive({ data, origin, source }: MessageEvent): void {
    const isShown =
      source === this.element.querySelector('iframe')?.contentWindow && origin === new URL(this.src).origin;

    if (isShown && typeof data?.recaptcharesponse === 'string' && data.recaptcharesponse) {
      const answer: CoreRecaptchaAnswer = {
        response: data.recaptcharesponse,
        expiresIn: (Number(data.expiresin) || EXPIRES_IN) * 1000,
      };
      void this.modal.dismiss(answer);
    }
  }
}
