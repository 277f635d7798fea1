/*
 * Collects facts about the application, the site and the device and offers them as labelled lines.
 * What is in `state` is read once when the page is created, while the language and the file root
 * arrive later from promises. The `facts` getter puts all of this together each time it is read,
 * so late values appear without further steps, and facts without a value are left out.
 */
import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { Platform } from '@ionic/angular/platform';

import { Device } from '@platform/plugins';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreConfigConstants } from '@configconstants';
import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreFileProvider } from '@providers/file';
import { CoreInitDelegate } from '@providers/init';
import { CoreLangProvider } from '@providers/lang';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreSettingsAboutPage: {};
  }
}

/** What the application is and what it runs on, for those who help its users. */
@Component({
  selector: 'page-core-settings-about',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'about.html',
})
export class CoreSettingsAboutPage {
  /**
   * Field initializers run from top to bottom, so `app`, `platform` and `site` have to stand above
   * the fields that use them, including `state`, whose `findSystem` reads `app`.
   */
  private readonly app = inject(CoreAppProvider);
  private readonly platform = inject(Platform);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();

  readonly appName = this.app.isDesktop() ? CoreConfigConstants.desktopappname : CoreConfigConstants.appname;
  /**
   * The first text that isn't empty wins: `||` also passes over a policy that is set to an empty
   * text, where `??` would stop. Without a current site, the configured policy is used.
   */
  readonly privacyPolicy: string =
    this.site?.getStoredConfig('tool_mobile_apppolicy') ||
    this.site?.getStoredConfig('sitepolicy') ||
    CoreConfigConstants.privacypolicy;
  /**
   * A configured `siteurl` counts only when it is a single text; anything else gives an empty text
   * here.
   */
  readonly siteUrl =
    this.site?.getURL() || (typeof CoreConfigConstants.siteurl === 'string' ? CoreConfigConstants.siteurl : '');
  /**
   * True as soon as `siteurl` isn't empty, whether or not it is a text.
   */
  readonly isPrefixedUrl = !!CoreConfigConstants.siteurl.length;
  /**
   * This and the file root stay empty until their promises resolve, and for good if these fail;
   * `facts` then leaves their lines out.
   */
  currentLanguage = '';
  fileSystemRoot = '';

  /** As it was when the page was opened. Those who help are told the values, so their order stays. */
  private readonly state = {
    appready: yesOrNo(inject(CoreInitDelegate).isReady()),
    displayformat: this.platform.is('tablet') ? 'core.tablet' : 'core.phone',
    deviceos: this.findSystem(),
    networkstatus: this.app.isOnline() ? 'core.online' : 'core.offline',
    wificonnection: yesOrNo(this.app.isWifi()),
    devicewebworkers: yesOrNo('Worker' in globalThis && 'URL' in globalThis),
    pushid: inject(CorePushNotificationsProvider).getPushId(),
    localnotifavailable: yesOrNo(inject(CoreLocalNotificationsProvider).isAvailable()),
  };
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  /** Only a device says more of itself. */
  private readonly device = this.app.isMobile() ? inject(Device) : undefined;

  /**
   * The services are injected here, before any promise is waited for, because `inject` works only
   * while the page is being constructed.
   */
  constructor() {
    const file = inject(CoreFileProvider);
    const lang = inject(CoreLangProvider);
    void lang
      .getCurrentLanguage()
      .then((code) => (this.currentLanguage = code))
      .catch(() => undefined);
    // Without file access there is no root to ask for, and the field keeps its empty text.
    if (file.isAvailable()) {
      void file
        .getBasePath()
        .then((path) => (this.fileSystemRoot = path))
        .catch(() => undefined);
    }
  }

  /** Lines are texts or translation keys. */
  protected get facts(): { label: string; lines: string[] }[] {
    const { state } = this;
    const { compilationtime, lastcommit, versioncode, versionname } = CoreConfigConstants;
    // The order of the keys is the order of the lines on the page, and each key is also the end of
    // its label's translation key.
    const facts: Record<string, unknown[]> = {
      versionname: [versionname],
      versioncode: [versioncode],
      compilationinfo: [compilationtime && this.timeUtils.formatDate(compilationtime, 'LLL Z', false), lastcommit],
      filesystemroot: [this.fileSystemRoot],
      navigatoruseragent: [navigator.userAgent],
      navigatorlanguage: [navigator.language],
      locationhref: [globalThis.location?.href.replace(/#.*$/s, '')],
      appready: [state.appready],
      displayformat: [state.displayformat],
      deviceos: [state.deviceos],
      currentlanguage: [this.currentLanguage],
      networkstatus: [state.networkstatus],
      wificonnection: [state.wificonnection],
      devicewebworkers: [state.devicewebworkers],
      cordovaversion: [this.device?.cordova],
      cordovadeviceplatform: [this.device?.platform],
      cordovadeviceosversion: [this.device?.version],
      cordovadevicemodel: [this.device?.model],
      cordovadeviceuuid: [this.device?.uuid],
      pushid: [state.pushid],
      localnotifavailable: [state.localnotifavailable],
    };

    // Empty values go first, then facts that have no line left. Off a device, the five facts that
    // start with `cordova` vanish this way. Without a compilation time, `compilationinfo` still
    // shows the commit.
    return Object.entries(facts)
      .map(([name, values]) => ({ label: `core.settings.${name}`, lines: values.filter(Boolean).map(String) }))
      .filter(({ lines }) => lines.length);
  }

  /**
   * Gives a translation key on mobile, where whatever isn't iOS counts as Android.
   */
  private findSystem(): string {
    if (this.app.isMobile()) {
      return this.app.isIOS() ? 'core.ios' : 'core.android';
    }

    // Takes what stands in the first brackets of the user agent: "Mozilla/5.0 (X11; Linux x86_64)"
    // gives "X11; Linux x86_64". Missing or empty brackets give the key for an unknown system.
    return /\((.*?)\)/s.exec(navigator.userAgent)?.[1] || 'core.unknown';
  }
}

/**
 * Gives a translation key for both answers. As "no" is a text too and not an empty value, `facts`
 * keeps its line.
 */
function yesOrNo(value: boolean): string {
  return value ? 'core.yes' : 'core.no';
}
