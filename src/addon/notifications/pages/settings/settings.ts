/*
 * Lets the user choose, for one output at a time, which kinds of notification it delivers, and
 * switch all notifications or their sound. The loader fetches the preferences and hands each new
 * value to show, which picks an output and has changeProcessor build the rows for it. The rows
 * point at the very records inside the loaded preferences, so a change made by the helper is seen
 * in both. Saves run through the loader as well, while the sound is a setting of the app and is
 * kept in its config.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import {
  AddonMessageOutputDelegate,
  type AddonMessageOutputHandlerData,
} from '@addon/messageoutput/providers/delegate';
import { AddonMessageOutputSettingsLoader } from '@addon/messageoutput/classes/settings-loader';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreConstants } from '@core/constants';
import { CoreUserProvider } from '@core/user/providers/user';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreConfigProvider } from '@providers/config';
import { CoreEventsProvider } from '@providers/events';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonNotificationsHelperProvider } from '../../providers/helper';
import { AddonNotificationsProvider } from '../../providers/notifications';
import type {
  AddonNotificationsKindProcessorRecord,
  AddonNotificationsKindRecord,
  AddonNotificationsPreferencesRecord,
  AddonNotificationsState,
} from '../../server';

/**
 * Merges the page's name into the shared interface of page parameters. The empty object says that
 * it takes none.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    AddonNotificationsSettingsPage: {};
  }
}

interface ShownKind {
  kind: AddonNotificationsKindRecord;
  /** How the output that is shown treats it. */
  processor: AddonNotificationsKindProcessorRecord;
}

/** Through which outputs each kind of notification reaches the user. Every change is saved at once. */
@Component({
  selector: 'page-addon-notifications-settings',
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
    IonSpinner,
    IonTitle,
    IonToggle,
    IonToolbar,
    NgTemplateOutlet,
  ],
  templateUrl: 'settings.html',
  styleUrl: 'settings.scss',
})
export class AddonNotificationsSettingsPage implements OnInit {
  private readonly provider = inject(AddonNotificationsProvider);
  private readonly helper = inject(AddonNotificationsHelperProvider);
  private readonly outputs = inject(AddonMessageOutputDelegate);
  private readonly users = inject(CoreUserProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly localNotifications = inject(CoreLocalNotificationsProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly nav = inject(CoreNavController);
  /**
   * Null when the page isn't inside a split view.
   */
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });

  readonly preferences = new AddonMessageOutputSettingsLoader<AddonNotificationsPreferencesRecord>({
    fetch: async ({ siteId, preSets }) => {
      // Without the handlers, show could not get the display data of the outputs. Without waiting
      // for saves, a page opened right after another was left could read the state from before the
      // last change.
      await Promise.all([this.outputs.handlersLoaded(), this.helper.changesSaved()]);

      return this.provider.getNotificationPreferences(siteId, preSets);
    },
    invalidate: (siteId) => this.provider.invalidateNotificationPreferences(siteId),
    // Runs for reloads too, so the rows never keep pointing at records of an older answer.
    onShown: (preferences) => this.show(preferences),
    errorMessage: 'addon.notifications.errorgetpreferences',
  });

  readonly states: AddonNotificationsState[] = ['loggedin', 'loggedoff'];
  readonly notifPrefsEnabled = this.provider.isNotificationPreferencesEnabled();
  readonly canChangeSound = this.localNotifications.canDisableSound();
  notificationSound = false;
  /** The name of the output that is shown. */
  currentProcessor = '';
  /**
   * Derived from the preferences for the current output. Only changeProcessor fills it.
   */
  components: { displayname: string; kinds: ShownKind[] }[] = [];
  processorHandlers: AddonMessageOutputHandlerData[] = [];

  ngOnInit(): void {
    if (this.canChangeSound) {
      // The sound counts as on when nothing is stored or reading fails. Saving stores 1 or 0 while
      // the default is a boolean, hence the conversion.
      void this.config
        .get<boolean | number>(CoreConstants.SETTINGS_NOTIFICATION_SOUND, true)
        .catch(() => true)
        .then((isOn) => (this.notificationSound = !!isOn));
    }
    if (this.notifPrefsEnabled) {
      // Not what is stored: a change takes along the others that are shown, and they may have been changed elsewhere.
      void this.preferences.refresh();
    }
  }

  /**
   * Needs loaded preferences. The selection lives only on the page, and nothing is saved or
   * fetched.
   */
  changeProcessor(name: string): void {
    this.currentProcessor = name;
    this.components = this.preferences.value!.components.map(({ displayname, notifications }) => ({
      displayname,
      kinds: notifications.flatMap((kind) => {
        // A kind that doesn't know this output gets no row. Its component stays in the list, even
        // when no kind is left in it.
        const processor = kind.processors.find((candidate) => candidate.name === name);

        return processor ? [{ kind, processor }] : [];
      }),
    }));
  }

  async changePreference({ kind, processor }: ShownKind, state: AddonNotificationsState): Promise<void> {
    // The helper flips the switch at once and sends the whole list of outputs for that state: with
    // popup on, switching email on sends "popup,email". When the save fails, it flips the switch
    // back and passes the error on to the loader.
    await this.preferences.save(() => this.helper.changePreference(kind, processor, state, this.preferences.siteId));
  }

  async enableAll(enable: boolean): Promise<void> {
    // Keeps hold of the object that is changed. A reload during the save may replace the loader's
    // value, and undoing must not touch the newer one.
    const preferences = this.preferences.value!;
    preferences.enableall = enable;
    const loading = this.domUtils.showModalLoading('core.sending', true);

    // The flag is passed the other way round, since the site stores whether notifications are
    // disabled. The empty list leaves the single preferences as they are.
    const isSaved = await this.preferences.save(() =>
      this.users.updateUserPreferences([], !enable, this.preferences.siteId),
    );
    if (!isSaved) {
      preferences.enableall = !enable;
    }
    loading.dismiss();
  }

  async changeNotificationSound(enabled: boolean): Promise<void> {
    this.notificationSound = enabled;
    // Stored before the event and the rescheduling, so that whoever reads the setting then finds
    // the new value. A failed write doesn't stop the other two steps.
    await this.config.set(CoreConstants.SETTINGS_NOTIFICATION_SOUND, Number(enabled)).catch(() => undefined);
    this.events.trigger(CoreEventsProvider.NOTIFICATION_SOUND_CHANGED, { enabled }, this.preferences.siteId);
    void this.localNotifications.rescheduleAll();
  }

  openExtraPreferences({ page, pageParams }: AddonMessageOutputHandlerData): void {
    // In a split view the page opens in the master's navigation, otherwise in the one this page
    // belongs to.
    void (this.splitView?.getMasterNav() ?? this.nav).pushByName(page, pageParams);
  }

  private show({ processors }: AddonNotificationsPreferencesRecord): void {
    // Outputs for which the delegate has no display data are left out.
    this.processorHandlers = processors
      .map((processor) => this.outputs.getDisplayData(processor))
      .filter((data) => !!data);
    // Keeps the user's choice over a reload as long as the site still offers that output.
    // Otherwise the first one is shown, as on opening.
    const shown = processors.find(({ name }) => name === this.currentProcessor) ?? processors[0];
    this.changeProcessor(shown?.name ?? '');
  }
}
