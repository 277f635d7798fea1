/*
 * Reads the stored preferences into public fields and, on a change, applies the new value and
 * writes it to the configuration. The reads at the start run side by side and are not awaited, so
 * a field keeps its initial value until its own read is done. The change handlers take the new
 * value from the field, not from an argument, so the field has to be updated before its handler
 * runs. Most preferences go through the private `read` and `store`; the language is left to its
 * own provider.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreConfigConstants } from '@configconstants';
import { CoreConstants } from '@core/constants';
import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import type { CoreColorScheme } from '@providers/appearance';
import { CoreConfigProvider } from '@providers/config';
import { CoreEventsProvider } from '@providers/events';
import { CoreLangProvider } from '@providers/lang';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreSettingsHelper } from '../../providers/helper';

/** Height of a letter in pixels at the normal text size. */
const LETTER = 16 * 1.4;

/** Language, looks and tools of the application. Every change holds at once. */
@Component({
  selector: 'page-core-settings-general',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonList,
    IonSelect,
    IonSelectOption,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  templateUrl: 'general.html',
  styleUrl: 'general.scss',
})
export class CoreSettingsGeneralPage implements OnInit {
  /**
   * Ordered by name, not by code: `{ en: 'English', de: 'Deutsch' }` gives `de` before `en`.
   */
  readonly languages = Object.entries(CoreConfigConstants.languages)
    .map(([code, name]) => ({ code, name }))
    .sort((a, b) => a.name.localeCompare(b.name));
  selectedLanguage = '';
  /** With the height of a sample letter in pixels. */
  fontSizes: { size: string; style: number }[] = [];
  /**
   * A string although the configured sizes are numbers, so that it can equal the `size` of an
   * entry in `fontSizes`.
   */
  selectedFontSize = '';
  /** None when the build has fixed it. */
  colorSchemes: CoreColorScheme[] = [];
  /**
   * Undefined until `readColorScheme` is done, and it stays so when the build forces a scheme.
   */
  selectedScheme?: CoreColorScheme;
  rteSupported = false;
  richTextEditor = true;
  debugDisplay = false;
  /**
   * Without support the stored choice is not read at the start.
   */
  readonly analyticsSupported = CoreConfigConstants.enableanalytics;
  analyticsEnabled = true;

  private readonly app = inject(CoreAppProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(CoreSettingsHelper);
  private readonly lang = inject(CoreLangProvider);
  private readonly push = inject(CorePushNotificationsProvider);

  ngOnInit(): void {
    void this.lang.getCurrentLanguage().then((code) => (this.selectedLanguage = code));
    void this.readFontSize();
    if (!CoreConfigConstants.forceColorScheme) {
      void this.readColorScheme();
    }
    this.rteSupported = this.domUtils.isRichTextEditorSupported();
    if (this.rteSupported) {
      // Switches are stored as 0 or 1, so `!!` makes a boolean of either the number or the initial
      // value.
      void this.read(CoreConstants.SETTINGS_RICH_TEXT_EDITOR, true).then((isOn) => (this.richTextEditor = !!isOn));
    }
    void this.read(CoreConstants.SETTINGS_DEBUG_DISPLAY, false).then((isOn) => (this.debugDisplay = !!isOn));
    if (this.analyticsSupported) {
      void this.readAnalytics();
    }
  }

  async languageChanged(): Promise<void> {
    const language = this.selectedLanguage;
    try {
      await this.lang.changeCurrentLanguage(language);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.settings.errorlanguage', true);
      // The change has failed, so the field goes back to the language that the provider reports.
      this.selectedLanguage = await this.lang.getCurrentLanguage();
    }
    this.events.trigger(CoreEventsProvider.LANGUAGE_CHANGED, language);
  }

  /**
   * The helper applies the size but leaves storing to its caller, so both calls are needed.
   */
  fontSizeChanged(): void {
    this.helper.setFontSize(this.selectedFontSize);
    this.store(CoreConstants.SETTINGS_FONT_SIZE, this.selectedFontSize);
  }

  /**
   * The `!` holds only after `readColorScheme` has chosen a scheme, so this must not be called
   * earlier.
   */
  colorSchemeChanged(): void {
    this.helper.setColorScheme(this.selectedScheme!);
    this.store(CoreConstants.SETTINGS_COLOR_SCHEME, this.selectedScheme!);
  }

  richTextEditorChanged(): void {
    // `store` takes no booleans, hence the number.
    this.store(CoreConstants.SETTINGS_RICH_TEXT_EDITOR, Number(this.richTextEditor));
  }

  debugDisplayChanged(): void {
    this.store(CoreConstants.SETTINGS_DEBUG_DISPLAY, Number(this.debugDisplay));
    this.domUtils.setDebugDisplay(this.debugDisplay);
  }

  /**
   * Stores the choice only once the provider has accepted it. If switching off is refused, the
   * stored value is still the old one, and reading it again turns the switch back on.
   */
  async analyticsEnabledChanged(): Promise<void> {
    try {
      await this.push.enableAnalytics(this.analyticsEnabled);
      this.store(CoreConstants.SETTINGS_ANALYTICS_ENABLED, Number(this.analyticsEnabled));
    } catch {
      // They are still collected as before, and the switch has to say so.
      await this.readAnalytics();
    }
  }

  private async readFontSize(): Promise<void> {
    // The stored size is a string and the configured default a number; `String` makes them alike.
    // The first configured size is the default.
    this.selectedFontSize = String(
      await this.read(CoreConstants.SETTINGS_FONT_SIZE, CoreConfigConstants.font_sizes[0]),
    );
    // `LETTER` is 22.4 pixels, so a size of 100 gives 22 and one of 150 gives 34 (33.6 rounded).
    this.fontSizes = CoreConfigConstants.font_sizes.map((size) => ({
      size: String(size),
      style: Math.round((size * LETTER) / 100),
    }));
  }

  /**
   * The query names both schemes because a web view that knows the feature matches one of them,
   * and one that doesn't matches neither. Then, and on iOS, `auto` is not offered.
   */
  private async readColorScheme(): Promise<void> {
    const followsSystem =
      !this.app.isIOS() && matchMedia('(prefers-color-scheme: dark), (prefers-color-scheme: light)').matches;
    this.colorSchemes = followsSystem ? ['auto', 'light', 'dark'] : ['light', 'dark'];
    // The first scheme of the list is the default, so the order above matters: `auto` where it is
    // offered, otherwise `light`.
    this.selectedScheme = await this.read(CoreConstants.SETTINGS_COLOR_SCHEME, this.colorSchemes[0]);
  }

  private async readAnalytics(): Promise<void> {
    this.analyticsEnabled = !!(await this.read(CoreConstants.SETTINGS_ANALYTICS_ENABLED, true));
  }

  /**
   * Falls back to the initial value when reading fails, so callers need no handler of their own.
   * `T` is not checked at run time: a switch asked for as a boolean may come back as 0 or 1.
   */
  private read<T extends string | number | boolean>(key: string, initial: T): Promise<T> {
    return this.config.get<T>(key, initial).catch(() => initial);
  }

  /** The change holds for now, even when it can't be kept. */
  private store(key: string, value: string | number): void {
    this.config.set(key, value).catch(() => undefined);
  }
}
