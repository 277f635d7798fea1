import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import type { CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import type { CoreUserParticipantRecord, CoreUserRecord } from '../server';

/** Reads the users of a site, and changes the current user's own data. */
@Injectable({ providedIn: 'root' })
export class CoreUserProvider {
  static readonly PARTICIPANTS_PER_PAGE = 50;
  /** A page has renewed a profile; `user` is what it shows now. */
  static readonly PROFILE_REFRESHED = 'core_user_profile_refreshed' as CoreSiteEvent<{
    courseId?: number;
    userId: number;
    user?: CoreUserRecord;
  }>;
  static readonly PROFILE_PICTURE_UPDATED = 'core_user_profile_picture_updated' as CoreSiteEvent<{
    userId: number;
    picture: string;
  }>;

  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * Rejects without a value when the site has no such user any more.
   *
   * @param nameIsEnough The caller needs the name and the picture only, so what was seen of the user before will do.
   */
  async getProfile(
    userId: number,
    courseId?: number,
    nameIsEnough = false,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreUserRecord> {
    const site = await this.sites.getSite(siteId);
    if (nameIsEnough) {
      const known = await site.findPerson(userId);
      if (known) {
        return known;
      }
    }

    return this.readProfile(site, userId, courseId, preSets);
  }

  /** The same, where the name and the picture do at first, and without a connection. */
  async getProfileOrName(
    userId: number,
    courseId?: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreUserRecord> {
    const site = await this.sites.getSite(siteId);

    return this.readProfile(site, userId, courseId, preSets, () => site.findPerson(userId));
  }

  /** Rejects with the code "userdeleted" or "notenrolledprofile" when the profile is not to be shown. */
  async logView(userId: number, courseId?: number, _fullname?: string, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_user_view_profile', { userid: userId, courseid: courseId ?? 0 });
  }

  async invalidateUserCache(userId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_user_get_profile', { userid: userId });
  }

  /** @param search Only those whose names hold the text. */
  async getParticipants(
    courseId: number,
    from = 0,
    count = CoreUserProvider.PARTICIPANTS_PER_PAGE,
    search = '',
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreListPart<CoreUserParticipantRecord>> {
    const site = await this.sites.getSite(siteId);
    const params = { courseid: courseId, from, count };
    const { users, total } = search
      ? await site.read('core_user_search_participants', { ...params, search }, preSets)
      : await site.read('core_user_get_participants', params, preSets);

    return { items: users, total, canLoadMore: from + users.length < total };
  }

  async invalidateParticipants(courseId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('core_user_get_participants', { courseid: courseId }),
      site.invalidate('core_user_search_participants', { courseid: courseId }),
    ]);
  }

  canSearchParticipantsInSite(site: CoreSite): boolean {
    return site.wsAvailable('core_user_search_participants');
  }

  /** @returns Address of the new picture. */
  async changeProfilePicture(draftItemId: number, userId: number, siteId?: string): Promise<string> {
    const site = await this.sites.getSite(siteId);
    const { profileimageurl } = await site.call('core_user_update_picture', {
      userid: userId,
      draftitemid: draftItemId,
    });
    // Any stored answer may hold the address of the old picture.
    await site.invalidateWsCache();

    return profileimageurl;
  }

  isUpdatePictureDisabledInSite(site: CoreSite): boolean {
    return site.isFeatureDisabled('CoreUserDelegate_picture');
  }

  async updateUserPreference(name: string, value: string, siteId?: string): Promise<void> {
    await this.updateUserPreferences([{ name, value }], undefined, siteId);
  }

  /** @param disableNotifications Switches all notifications of the user off or on. */
  async updateUserPreferences(
    preferences: { name: string; value: string }[],
    disableNotifications?: boolean,
    siteId?: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_user_update_preferences', { preferences, disablenotifications: disableNotifications });
  }

  private async readProfile(
    site: CoreSite,
    userId: number,
    courseId: number | undefined,
    preSets: CoreSiteWSPreSets,
    findName?: () => Promise<CoreUserRecord | undefined>,
  ): Promise<CoreUserRecord> {
    const place = { userid: userId, courseid: courseId ?? 0 };
    const { user } = await site.readOrFind('core_user_get_profile', place, preSets, async () => {
      // A profile that was seen in another course will do, but for the roles there.
      const stored = await site.findInStoredAnswers('core_user_get_profile', ({ user: known }) =>
        known?.id === userId ? { ...known, roles: undefined } : undefined,
      );
      const known = stored ?? (await findName?.());

      return known && { user: known };
    });
    if (!user) {
      return Promise.reject();
    }

    return { ...user, country: this.getCountryName(user.country) };
  }

  /** In the language of the application. */
  private getCountryName(country?: string): string | undefined {
    return country && /^[A-Z]{2}$/.test(country)
      ? new Intl.DisplayNames(this.translate.locale, { type: 'region' }).of(country)
      : country;
  }
}
