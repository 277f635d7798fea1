import { Component, type ElementRef, type OnDestroy, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { isSame } from '@classes/versions';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CORE_FORM_AROUND } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModAssignFeedbackPluginComponent } from '../../components/feedback-plugin/feedback-plugin';
import {
  AddonModAssignFeedbackDelegate,
  type AddonModAssignFeedbackPluginData,
} from '../../providers/feedback-delegate';
import type { AddonModAssignInputData } from '../../providers/submission-delegate';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModAssignEditFeedbackModalPage: Pick<
      AddonModAssignFeedbackPluginData,
      'assign' | 'submission' | 'plugin' | 'userId'
    >;
  }
}

/** Lets a grader edit the feedback of one plugin. It gives what stands in its form back to who has opened it. */
@Component({
  selector: 'page-addon-mod-assign-edit-feedback-modal',
  imports: [
    AddonModAssignFeedbackPluginComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'edit-feedback-modal.html',
  // The form of the grade does.
  providers: [{ provide: CORE_FORM_AROUND, useValue: {} }],
})
export class AddonModAssignEditFeedbackModalPage implements OnDestroy {
  @ViewChild('form') private form?: ElementRef<HTMLFormElement>;

  private readonly params = inject(CoreNavParams<'AddonModAssignEditFeedbackModalPage'>).data;
  readonly assign = this.params.assign;
  readonly submission = this.params.submission;
  plugin = this.params.plugin;
  readonly userId = this.params.userId;

  private readonly delegate = inject(AddonModAssignFeedbackDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly modal = inject(CoreModalRef);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly before = this.delegate.getDrafts(this.assign, this.userId)[this.plugin.type];
  /** The draft as it was found or written here. */
  private known = this.before;
  private readonly subscription = this.delegate.draftsChanged.subscribe(() => this.readAgain());
  private forceLeave = false;
  /** From now on whoever has opened it says what is kept. */
  private isClosing = false;

  ngOnDestroy(): void {
    this.subscription.unsubscribe();
  }

  async ionViewCanLeave(): Promise<boolean> {
    if (!this.forceLeave && (await this.hasDataChanged())) {
      await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
    }
    this.isClosing = true;

    return true;
  }

  closeModal(data?: AddonModAssignInputData): void {
    void this.modal.dismiss(data);
  }

  /** What is written stands among the drafts, which the form of the grade keeps on the device. */
  async entered(): Promise<void> {
    const { assign, plugin, userId, before } = this;
    const data = this.getInputData();
    const hasChanged = await this.hasDataChanged();
    if (!this.isClosing) {
      const drafts = this.delegate.getDrafts(assign, userId);
      this.known = hasChanged ? data : (before ?? {});
      this.delegate.setDrafts(assign, userId, { ...drafts, [plugin.type]: this.known });
    }
  }

  done(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    this.forceLeave = true;
    this.closeModal(this.getInputData());
  }

  getInputData(): AddonModAssignInputData {
    return this.form ? this.domUtils.getDataFromForm(this.form.nativeElement) : {};
  }

  /** What can't be told counts as a change. */
  async hasDataChanged(): Promise<boolean> {
    const { assign, submission, plugin, userId } = this;

    return this.delegate
      .hasPluginDataChanged(assign, submission, plugin, this.getInputData(), userId)
      .catch(() => true);
  }

  /** The user may have written on in another tab, and goes on from that. */
  private readAgain(): void {
    const { [this.plugin.type]: draft } = this.delegate.getDrafts(this.assign, this.userId);
    if (draft && !this.isClosing && !isSame(draft, this.known)) {
      this.known = draft;
      this.plugin = { ...this.plugin };
    }
  }
}
