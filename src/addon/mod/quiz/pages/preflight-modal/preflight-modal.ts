/*
 * Gathers in one shared form what the access rules of a quiz ask for, and hands the result to
 * whoever opened the modal. On init the delegate is asked for a component per rule, and each gets
 * the same form in its data. The page adds no controls of its own, so what is sent is whatever the
 * form holds by then. Sending dismisses the modal with the form's value, closing it dismisses with
 * none.
 */
import { Component, Injector, type OnInit, ViewChild, inject } from '@angular/core';
import { type AbstractControl, FormGroup } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModQuizAccessRuleDelegate } from '../../providers/access-rules-delegate';
import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModQuizPreflightModalPage: {
      /** Translation key or ready text. */
      title?: string;
      quiz: AddonModQuizRecord;
      /** Missing when a new one is to be started. */
      attempt?: AddonModQuizAttemptRecord;
      prefetch?: boolean;
      siteId?: string;
      /** Those that want to hear something. */
      rules?: string[];
    };
  }
}

/** Asks what the access rules of a quiz want to know before an attempt, and gives it back. */
@Component({
  selector: 'page-addon-mod-quiz-preflight-modal',
  imports: [CoreComponentsModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'preflight-modal.html',
})
export class AddonModQuizPreflightModalPage implements OnInit {
  @ViewChild(IonContent, { read: IonContent }) private content?: IonContent;

  private readonly params = inject(CoreNavParams<'AddonModQuizPreflightModalPage'>).data;

  /**
   * Only a missing title falls back to the translated default. One that is passed is kept as it
   * is, so a key is not translated here.
   */
  readonly title = this.params.title ?? inject(CoreTranslateProvider).instant('addon.mod_quiz.startattempt');
  /**
   * Each rule's data points to this very instance. Replacing it later would cut their controls off
   * from what is checked and sent.
   */
  readonly preflightForm = new FormGroup({});
  accessRulesData: { component: unknown; data: Record<string, unknown> }[] = [];
  loaded = false;

  private readonly delegate = inject(AddonModQuizAccessRuleDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly injector = inject(Injector);
  private readonly modal = inject(CoreModalRef);
  private readonly siteId = this.params.siteId ?? inject(CoreSitesProvider).getCurrentSiteId();

  async ngOnInit(): Promise<void> {
    const { quiz, attempt, prefetch, rules = [] } = this.params;
    const { siteId, preflightForm: form } = this;
    // The entries keep the order of the rules, whichever lookup ends first. A rejected lookup
    // leaves its component undefined instead of failing them all, which would keep `loaded` false.
    this.accessRulesData = await Promise.all(
      rules.map(async (rule: string) => ({
        component: await this.delegate.getPreflightComponent(rule, this.injector).catch(() => undefined),
        data: { rule, quiz, attempt, prefetch, siteId, form },
      })),
    );
    this.loaded = true;
  }

  sendData(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    // A part without a field for it says itself what is wrong.
    const message = Object.values<AbstractControl>(this.preflightForm.controls)
      .map((control) => control.getError('message'))
      .find(Boolean);
    // A form without controls is valid too, so rules that add no field give back an empty object,
    // not undefined.
    if (this.preflightForm.valid) {
      void this.modal.dismiss(this.preflightForm.value);
    } else if (message) {
      this.domUtils.showErrorModal(message);
    } else if (!this.domUtils.scrollToInputError(this.content as never)) {
      this.domUtils.showErrorModal('core.errorinvalidform', true);
    }
  }

  closeModal(): void {
    void this.modal.dismiss();
  }
}
