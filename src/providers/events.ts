import { Injectable, inject } from '@angular/core';

import type { CoreWSError } from '@classes/errors';
import type { CoreEvent, CoreSiteEvent } from '@classes/events';
import type { CoreSitePublicConfigRecord } from '@classes/server';
import type { CoreCourseRecord } from '@core/courses/server';

import type { CorePackageStatusChange } from './filepool/types';
import { CoreLoggerProvider } from './logger';

export interface CoreEventObserver {
  off(): void;
}

interface Registration {
  callback: (data: any) => void;
  siteId?: string;
}

/** The application-wide event bus. A feature's own events are constants of the feature's provider, declared like these. */
@Injectable({ providedIn: 'root' })
export class CoreEventsProvider {
  static readonly LOGIN = 'login' as CoreSiteEvent;
  static readonly LOGOUT = 'logout' as CoreSiteEvent;
  static readonly SITE_UPDATED = 'site_updated' as CoreSiteEvent;
  static readonly SITE_DELETED = 'site_deleted' as CoreSiteEvent;
  /** The site has answered after a call that got no answer. */
  static readonly SITE_ANSWERS_AGAIN = 'site_answers_again' as CoreSiteEvent;
  /** The site has carried out a call that changes something for the user. */
  static readonly SITE_HAS_TAKEN = 'site_has_taken' as CoreSiteEvent;
  static readonly SITE_STORAGE_DELETED = 'site_storage_deleted' as CoreSiteEvent;
  static readonly SITE_PLUGINS_LOADED = 'site_plugins_loaded' as CoreSiteEvent;
  /** The event is declared here for services that must not load the code of the courses. */
  static readonly MY_COURSES_CHANGED = 'courses_my_courses_changed' as CoreSiteEvent<{ added: CoreCourseRecord[] }>;
  /** The account has to sign in again; the error says why. */
  static readonly SESSION_EXPIRED = 'session_expired' as CoreSiteEvent<{ error: CoreWSError }>;
  /** The site takes the account's calls again: what it refused may be asked for once more. */
  static readonly SESSION_RENEWED = 'session_renewed' as CoreSiteEvent;
  /** The site wants the user to do something before anything else works. */
  static readonly PASSWORD_CHANGE_FORCED = 'password_change_forced' as CoreSiteEvent<{ error: CoreWSError }>;
  static readonly SITE_POLICY_NOT_AGREED = 'site_policy_not_agreed' as CoreSiteEvent<{ error: CoreWSError }>;
  static readonly LOGIN_SITE_CHECKED = 'login_site_checked' as CoreEvent<{ config: CoreSitePublicConfigRecord }>;
  /** For a site once the login has opened a session there. */
  static readonly LOGIN_SITE_UNCHECKED = 'login_site_unchecked' as CoreEvent<
    { config?: CoreSitePublicConfigRecord; siteId?: string },
    [data: { config?: CoreSitePublicConfigRecord }, siteId?: string]
  >;
  /** Some users have another name or picture than the device knew. The stored answers are changed already. */
  static readonly USERS_CHANGED = 'users_changed' as CoreSiteEvent<{ userIds: number[] }>;
  /**
   * The user has refreshed a screen, and it now shows what the site has. Before that, `CorePageVisibility.refreshed`
   * tells the parts of the page.
   */
  static readonly REFRESHED = 'refreshed' as CoreSiteEvent;
  static readonly LANGUAGE_CHANGED = 'language_changed' as CoreEvent<string>;
  static readonly COURSE_STATUS_CHANGED = 'course_status_changed' as CoreSiteEvent<{
    courseId: number;
    status: string;
  }>;
  static readonly PACKAGE_STATUS_CHANGED = 'package_status_changed' as CoreSiteEvent<CorePackageStatusChange>;
  static readonly FILE_SHARED = 'file_shared' as CoreSiteEvent;
  static readonly KEYBOARD_CHANGE = 'keyboard_change' as CoreEvent<number>;
  static readonly SEND_ON_ENTER_CHANGED = 'send_on_enter_changed' as CoreSiteEvent<{ sendOnEnter: boolean }>;
  static readonly NOTIFICATION_SOUND_CHANGED = 'notification_sound_changed' as CoreSiteEvent<{ enabled: boolean }>;
  /** Asks the open main menu to show a page beside its tabs. */
  static readonly LOAD_PAGE_MAIN_MENU = 'load_page_main_menu' as CoreSiteEvent<{
    redirectPage: string;
    redirectParams?: object;
  }>;

  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreEventsProvider');
  private readonly registrations = new Map<string, Set<Registration>>();

  /**
   * Without a site id the callback receives every trigger of the name; with one, only the triggers for that site.
   */
  on<T>(name: CoreEvent<T, any>, callback: (data: T) => void, siteId?: string): CoreEventObserver {
    const registration: Registration = { callback, siteId: siteId || undefined };
    const list = this.registrations.get(name) ?? new Set<Registration>();
    this.registrations.set(name, list.add(registration));

    return { off: () => list.delete(registration) };
  }

  /** Whether anybody listens to an event, for those who can save themselves the work. */
  hasObservers(name: CoreEvent<any, any>): boolean {
    return !!this.registrations.get(name)?.size;
  }

  /** A trigger for a site delivers a record that carries the site's id as `siteId`. */
  trigger<Sent extends unknown[]>(name: CoreEvent<any, Sent>, ...sent: NoInfer<Sent>): void {
    const [data, siteId] = sent as unknown[] as [data: any, siteId?: string];
    const payload = siteId ? { ...data, siteId } : data;

    const registrations = this.registrations.get(name) ?? new Set();

    // Observers may add others, which only hear the next event, and remove others, which hear nothing any more.
    for (const registration of Array.from(registrations)) {
      const { callback, siteId: wanted } = registration;
      if (registrations.has(registration) && (!wanted || wanted === siteId)) {
        try {
          callback(payload);
        } catch (error) {
          this.logger.error(`An observer of "${name}" failed`, error);
        }
      }
    }
  }
}
