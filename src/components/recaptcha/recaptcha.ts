import { Component, Input, type OnDestroy, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreLangProvider } from '@providers/lang';
import { type CoreModalResult, CoreNavigatorProvider } from '@providers/nav/navigator';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreIconComponent } from '../icon/icon';

/** What the modal page gives back. */
export interface CoreRecaptchaAnswer {
  response: string;
  /** In milliseconds. */
  expiresIn: number;
}

/** Stands in a form for the test that its user is human, and writes the answer into the form's record. */
@Component({
  selector: 'core-recaptcha',
  imports: [CoreIconComponent, CoreTranslatePipe, IonButton],
  templateUrl: 'recaptcha.html',
  styleUrl: 'recaptcha.scss',
})
export class CoreRecaptchaComponent implements OnDestroy {
  @Input() model?: Record<string, any> | null;
  /** Without it there is no test. */
  @Input() publicKey?: string | null;
  /** The field of the record that receives the answer. */
  @Input() modelValueName = 'recaptcharesponse';
  /** The current site's when not given. */
  @Input() siteUrl?: string | null;

  expired = false;
  /** A test of the old kind, whose picture could not be fetched. */
  challengehash?: string;
  challengeimage?: string;

  private readonly lang = inject(CoreLangProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private expiry?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(CorePagesProvider).register({
      CoreRecaptchaModalComponent: () =>
        import('./recaptcha-modal').then((module) => module.CoreRecaptchaModalComponent),
    });
  }

  ngOnDestroy(): void {
    clearTimeout(this.expiry);
  }

  async answerRecaptcha(): Promise<void> {
    const siteUrl = this.siteUrl || this.sites.getCurrentSite()?.getURL() || '';
    const params = new URLSearchParams({ key: this.publicKey ?? '', lang: await this.lang.getCurrentLanguage() });
    const { data }: CoreModalResult<CoreRecaptchaAnswer> = await this.navigator.openModal(
      'CoreRecaptchaModalComponent',
      {
        src: `${this.textUtils.concatenatePaths(siteUrl, 'app/recaptcha')}?${params}`,
      },
    );

    if (data && this.model) {
      this.model[this.modelValueName] = data.response;
      this.expired = false;
      clearTimeout(this.expiry);
      this.expiry = setTimeout(() => this.expire(data.response), data.expiresIn);
    }
  }

  private expire(response: string): void {
    if (this.model?.[this.modelValueName] === response) {
      this.model[this.modelValueName] = '';
      this.expired = true;
    }
  }
}
