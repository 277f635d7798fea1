/*
 * Shows the contact data, web page, interests and custom fields of one user, read through a
 * `CoreLoader`. The page starts the loader when it opens; what it fetches goes to `onShown`, which
 * turns the record into the two lists `contact` and `details`, and rows without a value drop out
 * there. After a refresh the new record is also sent out as an event, from which an open profile
 * page takes what it shows itself.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { keepSame } from '@classes/versions';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { toWebAddress } from '@providers/utils/url';

import { CoreUserProfileFieldComponent } from '../../components/profile-field/profile-field';
import { CoreUserHelperProvider } from '../../providers/helper';
import { CoreUserProvider } from '../../providers/user';
import type { CoreUserRecord } from '../../server';

/**
 * Adds this page to the map of page names and parameters, from which
 * `CoreNavParams<'CoreUserAboutPage'>` takes its types. The key has to match the name that is
 * given to `push`.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreUserAboutPage: { userId: number; courseId?: number };
  }
}

interface Fact {
  /** A translation key. */
  name: string;
  /**
   * Rows in which this is empty are filtered out before they are shown.
   */
  value: string;
  link?: string;
}

/** What the site holds about a user beyond the summary of the profile. */
@Component({
  selector: 'page-core-user-about',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserProfileFieldComponent,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
    NgTemplateOutlet,
  ],
  templateUrl: 'about.html',
  styleUrl: 'about.scss',
})
export class CoreUserAboutPage implements OnInit {
  private readonly params = inject(CoreNavParams<'CoreUserAboutPage'>);
  readonly userId = Number(this.params.get('userId'));
  /**
   * A missing course gives NaN, which becomes undefined just as 0 does.
   */
  readonly courseId = Number(this.params.get('courseId')) || undefined;

  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(CoreUserHelperProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly users = inject(CoreUserProvider);

  contact: Fact[] = [];
  details: Fact[] = [];

  readonly profile = new CoreLoader<CoreUserRecord>({
    fetch: async ({ siteId, preSets }) => {
      const user = await this.users.getProfile(this.userId, this.courseId, false, siteId, preSets);

      // Hands over the new custom fields along with those of the current record, which are
      // undefined on the first load. The spread makes a new object, so the record that came from
      // the provider isn't changed.
      return { ...user, customfields: keepSame(user.customfields, this.user?.customfields) };
    },
    invalidate: (siteId) => this.users.invalidateUserCache(this.userId, siteId),
    // Both lists are built anew from the record, so nothing of an earlier one stays in them.
    onShown: (user) => {
      this.contact = this.getContact(user);
      this.details = [
        { name: 'core.user.webpage', value: user.url ?? '', link: toWebAddress(user.url ?? '') },
        { name: 'core.user.interests', value: user.interests ?? '' },
      ].filter(({ value }) => value);
    },
    // Reads the lists that `onShown` fills, not the record's own contact fields, so the answer
    // fits the record that `onShown` got last.
    isEmpty: ({ customfields, description }) =>
      !this.contact.length && !this.details.length && !customfields?.length && !description,
    errorMessage: 'core.user.errorloaduser',
  });

  get user(): CoreUserRecord | undefined {
    return this.profile.value;
  }

  ngOnInit(): void {
    void this.profile.load();
  }

  /**
   * The event comes after the refresh, so that listeners get the new record, and the refresher is
   * told last.
   */
  async refreshUser(refresher?: { complete(): void }): Promise<void> {
    await this.profile.refresh();
    const { courseId, userId, user } = this;
    this.events.trigger(CoreUserProvider.PROFILE_REFRESHED, { courseId, userId, user }, this.profile.siteId);
    refresher?.complete();
  }

  /**
   * With an address, city and country become part of its one row and their own rows stay empty.
   * Without one, "Bergen" and "Norway" get a row each. The defaults stand in for undefined, not
   * for null.
   */
  private getContact({
    email = '',
    phone1 = '',
    phone2 = '',
    address,
    city = '',
    country = '',
  }: CoreUserRecord): Fact[] {
    const wholeAddress = address ? this.helper.formatAddress(address, city, country) : '';

    // An empty e-mail address would make the link "mailto:", but the filter below drops the row by
    // its value, link included.
    return [
      { name: 'core.user.email', value: email, link: `mailto:${email}` },
      { name: 'core.user.phone1', value: phone1, link: `tel:${phone1}` },
      { name: 'core.user.phone2', value: phone2, link: `tel:${phone2}` },
      { name: 'core.user.address', value: wholeAddress, link: this.textUtils.buildAddressURL(wholeAddress) },
      { name: 'core.user.city', value: address ? '' : city },
      { name: 'core.user.country', value: address ? '' : country },
    ].filter(({ value }) => value);
  }
}
