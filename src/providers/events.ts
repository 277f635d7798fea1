import { Injectable, inject } from '@angular/core';

import { CoreLoggerProvider } from './logger';

export interface CoreEventObserver {
  off(): void;
}

interface Registration {
  callback: (data: any) => void;
  siteId?: string;
}

/** The application-wide event bus. A feature's own events are constants of the feature's provider. */
@Injectable({ providedIn: 'root' })
export class CoreEventsProvider {
  static readonly LOGIN = 'login';
  static readonly LOGOUT = 'logout';
  static readonly SITE_UPDATED = 'site_updated';
  static readonly SITE_DELETED = 'site_deleted';
  static readonly SITE_STORAGE_DELETED = 'site_storage_deleted';
  static readonly SITE_PLUGINS_LOADED = 'site_plugins_loaded';
  /** The account has to sign in again; data: {error}, what the server said. */
  static readonly SESSION_EXPIRED = 'session_expired';
  /** The site takes the account's calls again: what it refused may be asked for once more. */
  static readonly SESSION_RENEWED = 'session_renewed';
  /** The site wants the user to do something before anything else works; data: {error}. */
  static readonly PASSWORD_CHANGE_FORCED = 'password_change_forced';
  static readonly SITE_POLICY_NOT_AGREED = 'site_policy_not_agreed';
  static readonly LOGIN_SITE_CHECKED = 'login_site_checked';
  static readonly LOGIN_SITE_UNCHECKED = 'login_site_unchecked';
  static readonly LANGUAGE_CHANGED = 'language_changed';
  static readonly COURSE_STATUS_CHANGED = 'course_status_changed';
  static readonly PACKAGE_STATUS_CHANGED = 'package_status_changed';
  static readonly FILE_SHARED = 'file_shared';
  static readonly KEYBOARD_CHANGE = 'keyboard_change';
  static readonly SEND_ON_ENTER_CHANGED = 'send_on_enter_changed';
  static readonly NOTIFICATION_SOUND_CHANGED = 'notification_sound_changed';
  /** Asks the open main menu to show a page beside its tabs; data: {redirectPage, redirectParams}. */
  static readonly LOAD_PAGE_MAIN_MENU = 'load_page_main_menu';

  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreEventsProvider');
  private readonly registrations = new Map<string, Set<Registration>>();

  /**
   * Without a site id the callback receives every trigger of the name; with one, only the triggers for that site.
   */
  on<T = any>(name: string, callback: (data: T) => void, siteId?: string): CoreEventObserver {
    const registration: Registration = { callback, siteId: siteId || undefined };
    const list = this.registrations.get(name) ?? new Set<Registration>();
    this.registrations.set(name, list.add(registration));

    return { off: () => list.delete(registration) };
  }

  /** Spares the work for events that nobody wants to know of. */
  hasObservers(name: string): boolean {
    return !!this.registrations.get(name)?.size;
  }

  /** A trigger for a site delivers a record that carries the site's id as `siteId`. */
  trigger(name: string, data?: any, siteId?: string): void {
    const payload = siteId ? { ...data, siteId } : data;

    // An observer may register or release others: only those of this moment receive the event.
    const registrations = Array.from(this.registrations.get(name) ?? []);

    for (const { callback, siteId: wanted } of registrations) {
      if (!wanted || wanted === siteId) {
        try {
          callback(payload);
        } catch (error) {
          this.logger.error(`An observer of "${name}" failed`, error);
        }
      }
    }
  }
}
