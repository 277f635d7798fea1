import { Component, inject } from '@angular/core';
import { FormBuilder, ReactiveFormsModule, Validators } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreWSWarning } from '@classes/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginForgottenPasswordPage: { siteUrl: string; username?: string };
  }
}

/** Statuses with which the site says that it has sent nothing. */
const FAILURES = ['emailpasswordconfirmnotsent', 'emailpasswordconfirmnoemail'];

/** Asks the site to send a message with which the user sets a new password. */
@Component({
  selector: 'page-core-login-forgotten-password',
  imports: [
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
    ReactiveFormsModule,
  ],
  templateUrl: 'forgotten-password.html',
})
export class CoreLoginForgottenPasswordPage {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly params = inject(CoreNavParams<'CoreLoginForgottenPasswordPage'>);
  private readonly translate = inject(CoreTranslateProvider);

  readonly siteUrl: string = this.params.get('siteUrl');
  readonly myForm = inject(FormBuilder).nonNullable.group({
    field: ['username', Validators.required],
    value: [this.params.get('username') ?? '', Validators.required],
  });

  async resetPassword(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();

    const { field, value } = this.myForm.getRawValue();
    if (!value) {
      this.domUtils.showErrorModal('core.login.usernameoremail', true);

      return;
    }

    const isMail = field === 'email';
    const loading = this.domUtils.showModalLoading('core.sending', true);
    try {
      const { status, notice, warnings } = await this.loginHelper.requestPasswordReset(
        this.siteUrl,
        isMail ? '' : value,
        isMail ? value : '',
      );

      loading.dismiss();
      if (status === 'dataerror') {
        this.showError(isMail, warnings);
      } else if (FAILURES.includes(status)) {
        this.domUtils.showErrorModal(notice);
      } else {
        this.domUtils.showAlert(this.translate.instant('core.success'), notice);
        await this.nav.pop();
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    } finally {
      loading.dismiss();
    }
  }

  /** The site may complain about a field that the user has not filled in, and need not say what it complains about. */
  showError(isMail: boolean, warnings: CoreWSWarning[] = []): void {
    const warning = warnings.find(({ item }) => !item || item === (isMail ? 'email' : 'username'));
    if (warning || !warnings.length) {
      this.domUtils.showErrorModalDefault(warning?.message, 'core.errorinvalidform', true);
    }
  }
}
