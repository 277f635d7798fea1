import { Component, ElementRef, type OnInit, inject } from '@angular/core';
import { FormBuilder, type FormControl, ReactiveFormsModule, Validators } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreNetworkError } from '@classes/errors';
import type { CoreSitePublicConfigRecord } from '@classes/server';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserProfileFieldComponent } from '@core/user/components/profile-field/profile-field';
import {
  CoreUserProfileFieldDelegate,
  type CoreUserProfileFieldRecord,
} from '@core/user/providers/profile-field-delegate';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreUtilsProvider } from '@providers/utils/utils';
import { CoreWSProvider } from '@providers/ws';

import { CoreLoginSiteTitleComponent } from '../../components/site-title/site-title';
import { type CoreFormErrorMessages, CoreLoginHelperProvider } from '../../providers/helper';
import type { CoreLoginSignupData, CoreLoginSignupSettingsRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginEmailSignupPage: { siteUrl: string };
  }
}

const AUTH = 'email';

/** Where a person without an account registers on a site by e-mail. */
@Component({
  selector: 'page-core-login-email-signup',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreLoginSiteTitleComponent,
    CorePipesModule,
    CoreUserProfileFieldComponent,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
    ReactiveFormsModule,
  ],
  templateUrl: 'email-signup.html',
})
export class CoreLoginEmailSignupPage implements OnInit {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly fb = inject(FormBuilder).nonNullable;
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly profileFields = inject(CoreUserProfileFieldDelegate);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly utils = inject(CoreUtilsProvider);
  private readonly ws = inject(CoreWSProvider);

  readonly siteUrl: string = inject(CoreNavParams<'CoreLoginEmailSignupPage'>).get('siteUrl');
  settingsLoaded = false;
  settings?: CoreLoginSignupSettingsRecord;
  siteConfig?: CoreSitePublicConfigRecord;
  siteName = '';
  authInstructions = '';
  ageDigitalConsentVerification = false;
  isMinor = false;
  supportName = '';
  supportEmail = '';
  countries: { code: string; name: string }[] = [];
  categories: { name: string; fields: CoreUserProfileFieldRecord[] }[] = [];
  /** Names of what the site insists on, and only its own page can ask. */
  missingFields = '';
  readonly captcha = { recaptcharesponse: '' };

  readonly ageVerificationForm = this.fb.group({
    age: ['', [Validators.required, Validators.pattern(/^\d+(\.\d+)?$/)]],
    country: ['', Validators.required],
  });
  readonly countryControl = this.ageVerificationForm.controls.country;
  readonly signupForm = this.fb.group<Record<string, FormControl>>({
    username: this.fb.control('', Validators.required),
    password: this.fb.control('', Validators.required),
    email: this.fb.control('', [Validators.required, Validators.email]),
    email2: this.fb.control('', [Validators.required, Validators.email]),
  });
  signUpCountryControl?: FormControl<string>;

  readonly usernameErrors = this.loginHelper.getErrorMessages('core.login.usernamerequired');
  readonly passwordErrors = this.loginHelper.getErrorMessages('core.login.passwordrequired');
  readonly emailErrors = this.loginHelper.getErrorMessages('core.login.missingemail');
  readonly email2Errors = this.loginHelper.getErrorMessages(
    'core.login.missingemail',
    undefined,
    'core.login.emailnotmatch',
  );
  readonly policyErrors = this.loginHelper.getErrorMessages('core.login.policyagree');
  namefieldsErrors: Record<string, CoreFormErrorMessages> = {};
  private ageIsVerified = false;

  constructor() {
    const { email, email2 } = this.signupForm.controls;
    email.valueChanges.subscribe((text: string) => {
      email2.setValidators([
        Validators.required,
        Validators.email,
        Validators.pattern(new RegExp(`^${this.escapeMail(text)}$`)),
      ]);
      email2.updateValueAndValidity();
    });
  }

  async ngOnInit(): Promise<void> {
    await this.fetchData();
    this.settingsLoaded = true;
  }

  async fetchData(): Promise<void> {
    try {
      const [config, settings] = await Promise.all([
        this.ws.callAjax('tool_mobile_get_public_config', {}, { siteUrl: this.siteUrl }),
        this.ws.callAjax('auth_email_get_signup_settings', {}, { siteUrl: this.siteUrl }),
      ]);

      this.siteConfig = config;
      this.siteName = config.sitename ?? '';
      this.authInstructions = config.authinstructions ?? '';
      // Who has passed the check stays past it when the settings are read again.
      this.ageDigitalConsentVerification = !!Number(settings.agedigitalconsentverification) && !this.ageIsVerified;
      this.supportName = settings.supportname ?? '';
      this.supportEmail = settings.supportemail ?? '';
      this.countries = settings.countries;
      this.categories = groupByCategory(settings.profilefields ?? []);
      this.missingFields = (settings.profilefields ?? [])
        .filter((field) => Number(field.required) && !this.profileFields.isKnown(field))
        .map(({ name, shortname }) => name || shortname)
        .join(', ');
      this.namefieldsErrors = Object.fromEntries(
        settings.namefields.map((name) => [name, this.loginHelper.getErrorMessages('core.required')]),
      );
      this.settings = settings;
      this.completeFormGroup();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.login.errorsignupsettings', true);
    }
  }

  /** Adds the controls that the site's settings ask for. Those that exist keep what was typed. */
  completeFormGroup(): void {
    const { defaultcity = '', country = '', namefields = [], sitepolicy } = this.settings!;
    const controls: Record<string, FormControl> = {
      city: this.fb.control(defaultcity),
      country: this.fb.control(country),
      ...Object.fromEntries(namefields.map((name) => [name, this.fb.control('', Validators.required)])),
      ...(sitepolicy && { policyagreed: this.fb.control(false, Validators.requiredTrue) }),
    };

    for (const [name, control] of Object.entries(controls)) {
      if (!this.signupForm.contains(name)) {
        this.signupForm.addControl(name, control);
      }
    }
    this.signUpCountryControl = this.signupForm.controls['country'];
  }

  async refreshSettings(refresher?: { complete(): void }): Promise<void> {
    await this.fetchData();
    refresher?.complete();
  }

  async verifyAge(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    if (this.ageVerificationForm.invalid) {
      this.domUtils.showErrorModal('core.errorinvalidform', true);

      return;
    }

    const { age, country } = this.ageVerificationForm.getRawValue();
    const loading = this.domUtils.showModalLoading('core.sending', true);
    try {
      const params = { age: parseInt(age, 10), country };
      const { status } = await this.ws.callAjax('core_auth_is_minor', params, { siteUrl: this.siteUrl });

      if (status) {
        this.isMinor = true;
      } else {
        if (country) {
          this.signUpCountryControl?.setValue(country);
        }
        this.ageIsVerified = true;
        this.ageDigitalConsentVerification = false;
      }
    } catch {
      this.domUtils.showErrorModal('There was an error verifying your age, please try again using the browser.');
    } finally {
      loading.dismiss();
    }
  }

  async create(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();

    const { recaptchapublickey, profilefields } = this.settings!;
    if (this.signupForm.invalid || (recaptchapublickey && !this.captcha.recaptcharesponse)) {
      // Fields say what is wrong with them once they have been touched.
      this.signupForm.markAllAsDirty();
      if (!this.domUtils.scrollToInputError(this.element)) {
        this.domUtils.showErrorModal('core.errorinvalidform', true);
      }

      return;
    }

    const values = this.signupForm.getRawValue();
    const loading = this.domUtils.showModalLoading('core.sending', true);
    try {
      const params: CoreLoginSignupData = {
        username: values['username'].trim().toLowerCase(),
        password: values['password'],
        firstname: this.textUtils.cleanTags(values['firstname']),
        lastname: this.textUtils.cleanTags(values['lastname']),
        email: values['email'].trim(),
        city: this.textUtils.cleanTags(values['city']),
        country: values['country'],
        ...(await this.getRedirect()),
        ...(recaptchapublickey && { recaptcharesponse: this.captcha.recaptcharesponse }),
        customprofilefields: await this.profileFields.getDataForFields(profilefields, true, AUTH, values),
      };
      const { success, warnings } = await this.ws.callAjax('auth_email_signup_user', params, { siteUrl: this.siteUrl });

      loading.dismiss();
      if (success) {
        this.domUtils.showAlert(
          this.translate.instant('core.success'),
          this.translate.instant('core.login.emailconfirmsent', { $a: params.email }),
        );
        await this.nav.pop();
      } else {
        this.treatRefusal(warnings?.[0]?.message);
      }
    } catch (error) {
      if (error instanceof CoreNetworkError && this.app.isOnline()) {
        // The site may have got the form all the same: a second account would help nobody.
        this.domUtils.showErrorModal('core.login.signupunsure', true);
      } else {
        this.domUtils.showErrorModalDefault(error, 'core.login.usernotaddederror', true);
      }
      this.captcha.recaptcharesponse = '';
    } finally {
      loading.dismiss();
    }
  }

  escapeMail(text: string): string {
    return this.textUtils.escapeForRegex(text);
  }

  showAuthInstructions(): void {
    this.textUtils.expandText(this.translate.instant('core.login.instructions'), this.authInstructions);
  }

  openSignupOnSite(): void {
    this.utils.openInBrowser(this.textUtils.concatenatePaths(this.siteUrl, '/login/signup.php'));
  }

  showContactOnSite(): void {
    this.utils.openInBrowser(this.textUtils.concatenatePaths(this.siteUrl, '/login/verify_age_location.php'));
  }

  /** After confirming the address the new user is signed in on the site, and comes from there into the application. */
  private async getRedirect(): Promise<{ redirect?: string }> {
    const launchUrl = this.siteConfig?.launchurl;

    return launchUrl
      ? {
          redirect: await this.loginHelper.prepareForSSOLogin(
            this.siteUrl,
            this.sites.determineService(this.siteUrl),
            launchUrl,
          ),
        }
      : {};
  }

  private treatRefusal(message?: string): void {
    if (!message) {
      this.domUtils.showErrorModal('core.login.usernotaddederror', true);
    } else if (message === 'incorrect-captcha-sol') {
      this.domUtils.showErrorModal('core.login.recaptchaincorrect', true);
    } else {
      this.domUtils.showErrorModal(message);
    }
    // An answer to the test is good for one attempt.
    this.captcha.recaptcharesponse = '';
  }
}

function groupByCategory(
  fields: CoreUserProfileFieldRecord[],
): { name: string; fields: CoreUserProfileFieldRecord[] }[] {
  const categories = new Map<string, CoreUserProfileFieldRecord[]>();
  for (const field of fields) {
    const name = field.categoryname ?? '';
    categories.set(name, [...(categories.get(name) ?? []), field]);
  }

  return [...categories].map(([name, grouped]) => ({ name, fields: grouped }));
}
