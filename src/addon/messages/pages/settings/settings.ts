import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { AddonMessageOutputSettingsLoader } from '@addon/messageoutput/classes/settings-loader';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreConstants } from '@core/constants';
import { CoreUserProvider } from '@core/user/providers/user';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreConfigProvider } from '@providers/config';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import { AddonMessagesProvider } from '../../providers/messages';
import type {
  AddonMessagesNotificationPreferenceRecord,
  AddonMessagesPreferencesRecord,
  AddonMessagesProcessorRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonMessagesSettingsPage: {};
  }
}

type State = 'loggedin' | 'loggedoff';
type Processor = AddonMessagesProcessorRecord & {
  /** The one switch for both states. */
  checked?: boolean;
};
type Notification = Omit<AddonMessagesNotificationPreferenceRecord, 'processors'> & {
  processors: Processor[];
  /** What is being saved. */
  updating?: Partial<Record<State | 'all', boolean>>;
};

const STATES: State[] = ['loggedin', 'loggedoff'];

/** Who may write to the user, how the user is told of messages, and what the enter key does. Changes are saved at once. */
@Component({
  selector: 'page-addon-messages-settings',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonList,
    IonSpinner,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  templateUrl: 'settings.html',
  styleUrl: 'settings.scss',
})
export class AddonMessagesSettingsPage implements OnInit {
  private readonly messages = inject(AddonMessagesProvider);
  private readonly users = inject(CoreUserProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly app = inject(CoreAppProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly events = inject(CoreEventsProvider);

  readonly advancedContactable = !!this.site?.isVersionGreaterEqualThan('3.6');
  readonly groupMessagingEnabled = this.messages.isGroupMessagingEnabled(this.site);
  readonly privacyValues = [
    {
      value: AddonMessagesProvider.MESSAGE_PRIVACY_ONLYCONTACTS,
      title: 'addon.messages.contactableprivacy_onlycontacts',
    },
    {
      value: AddonMessagesProvider.MESSAGE_PRIVACY_COURSEMEMBER,
      title: 'addon.messages.contactableprivacy_coursemember',
    },
    ...(this.site?.canUseAdvancedFeature('messagingallusers')
      ? [{ value: AddonMessagesProvider.MESSAGE_PRIVACY_SITE, title: 'addon.messages.contactableprivacy_site' }]
      : []),
  ];
  readonly states = STATES;
  readonly isDesktop = !this.app.isMobile();
  readonly isMac = this.app.isMac();

  readonly preferences = new AddonMessageOutputSettingsLoader<AddonMessagesPreferencesRecord>({
    fetch: ({ siteId, preSets }) => this.messages.getMessagePreferences(siteId, preSets),
    invalidate: (siteId) => this.messages.invalidateMessagePreferences(siteId),
    onShown: (preferences) => this.show(preferences),
    errorMessage: 'addon.messages.errorloadpreferences',
  });

  notifications: Notification[] = [];
  contactablePrivacy?: number | boolean;
  isSavingPrivacy = false;
  sendOnEnter = false;

  /** What the site holds, as far as the page knows. */
  private previousContactableValue?: number | boolean;

  ngOnInit(): void {
    // Not what is stored: a change takes along the others that are shown, and they may have been changed elsewhere.
    void this.preferences.refresh();
    const isUsual = !this.app.hasScreenKeyboard();
    void this.config
      .get<boolean | number>(CoreConstants.SETTINGS_SEND_ON_ENTER, isUsual)
      .catch(() => isUsual)
      .then((isOn) => (this.sendOnEnter = !!isOn));
  }

  async saveContactablePrivacy(value: number | boolean): Promise<void> {
    this.contactablePrivacy = value;
    if (value === this.previousContactableValue) {
      return;
    }
    this.isSavingPrivacy = true;
    const preference = { name: 'message_blocknoncontacts', value: String(Number(value)) };
    if (await this.save([preference])) {
      this.previousContactableValue = value;
    } else {
      this.contactablePrivacy = this.previousContactableValue;
    }
    this.isSavingPrivacy = false;
  }

  /** @param state Without it the switch stands for both. */
  async changePreference(
    notification: Notification,
    processor: Processor,
    checked: boolean,
    state?: State,
  ): Promise<void> {
    const states = state ? [state] : STATES;
    const before = states.map((name) => processor[name].checked);
    states.forEach((name) => (processor[name].checked = checked));
    processor.checked = checked;
    notification.updating = { ...notification.updating, [state ?? 'all']: true };

    const isSaved = await this.save(
      states.map((name) => ({
        name: `${notification.preferencekey}_${name}`,
        value:
          notification.processors
            .filter((other) => other[name].checked)
            .map((other) => other.name)
            .join(',') || 'none',
      })),
    );
    if (!isSaved) {
      states.forEach((name, index) => (processor[name].checked = before[index]));
      processor.checked = before.includes(true);
    }
    notification.updating = { ...notification.updating, [state ?? 'all']: false };
  }

  sendOnEnterChanged(sendOnEnter: boolean): void {
    this.sendOnEnter = sendOnEnter;
    this.config.set(CoreConstants.SETTINGS_SEND_ON_ENTER, Number(sendOnEnter)).catch(() => undefined);
    this.events.trigger(CoreEventsProvider.SEND_ON_ENTER_CHANGED, { sendOnEnter }, this.preferences.siteId);
  }

  private show({ components, blocknoncontacts }: AddonMessagesPreferencesRecord): void {
    this.contactablePrivacy = this.previousContactableValue = blocknoncontacts;
    this.notifications = components
      .flatMap(({ notifications }) => notifications)
      .filter(
        ({ preferencekey }) =>
          !this.groupMessagingEnabled || preferencekey === AddonMessagesProvider.NOTIFICATION_PREFERENCES_KEY,
      )
      .map((notification) => ({
        ...notification,
        processors: notification.processors.map((processor) => ({
          ...processor,
          checked: processor.loggedin.checked || processor.loggedoff.checked,
        })),
      }));
  }

  private save(preferences: { name: string; value: string }[]): Promise<boolean> {
    return this.preferences.save(() =>
      this.users.updateUserPreferences(preferences, undefined, this.preferences.siteId),
    );
  }
}
