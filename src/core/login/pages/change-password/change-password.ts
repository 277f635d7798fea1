import { Component, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginChangePasswordPage: {};
  }
}

/** Leads the user to the site's own page for a new password, because the site asks for one. */
@Component({
  selector: 'page-core-change-password',
  imports: [CoreComponentsModule, CorePipesModule, IonButton, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'change-password.html',
  styles: `
    .core-after {
      margin-top: var(--space-6);
    }
  `,
})
export class CoreLoginChangePasswordPage {
  changingPassword = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  /** The page stands over the open application, to which the user returns. */
  private readonly modal = inject(CoreModalRef, { optional: true });
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly logoutLabel = this.loginHelper.getLogoutLabel();

  showHelp(): void {
    this.domUtils.showAlert(
      this.translate.instant('core.help'),
      this.translate.instant('core.login.changepasswordhelp'),
    );
  }

  openChangePasswordPage(): void {
    this.loginHelper
      .openInAppForEdit(this.sites.getCurrentSiteId(), '/login/change_password.php', undefined, true)
      .catch((error) => this.domUtils.showErrorModal(error));
    this.changingPassword = true;
  }

  async login(): Promise<void> {
    await (this.modal ? this.modal.dismiss() : this.loginHelper.goToSiteInitialPage());
    this.changingPassword = false;
  }

  async logout(): Promise<void> {
    await this.loginHelper.leaveSite();
    this.changingPassword = false;
  }
}
