import { Injectable, inject } from '@angular/core';
import { type Observable, Subject } from 'rxjs';

import type { CorePageTarget } from '@classes/pages';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

/** A notification that a site has pushed to the device. */
export interface CorePushNotification {
  /** The account that it is for. */
  siteId: string;
  title?: string;
  message?: string;
  /** The feature that it comes from, as the server names it, and what happened there: "mod_forum", "posts". */
  component?: string;
  eventtype?: string;
  /** Addresses of the site that it is about; the first is the better one for the application. */
  appurl?: string;
  contexturl?: string;
  courseid?: number;
  userfromid?: number;
  conversationid?: number;
  [name: string]: any;
}

export interface CorePushNotificationsHandler extends CoreDelegateHandler {
  /** Higher is asked first. */
  priority?: number;
  handles(notification: CorePushNotification): boolean;
  /** The user has tapped a notification of the current account. */
  handleClick(notification: CorePushNotification): void | Promise<void>;
  /** The page that this opens, for an account whose user has to sign in first. */
  getPage?(notification: CorePushNotification): CorePageTarget;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CorePushNotificationsDelegate: CorePushNotificationsHandler;
  }
}

/** Passes pushed notifications to the screens and features that follow them. */
@Injectable({ providedIn: 'root' })
export class CorePushNotificationsDelegate extends CoreDelegate<CorePushNotificationsHandler> {
  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  private readonly received = new Subject<CorePushNotification>();

  constructor() {
    super('CorePushNotificationsDelegate');
  }

  /** What arrives while the application runs. */
  getNotificationStream(): Observable<CorePushNotification> {
    return this.received;
  }

  notify(notification: CorePushNotification): void {
    this.received.next(notification);
  }

  /** What no feature opens by itself is opened by this address. */
  getAddress(notification: CorePushNotification): string | undefined {
    const isOpened = this.getRegisteredHandlers().some((handler) => handler.handles(notification));

    return isOpened ? undefined : notification.appurl || notification.contexturl;
  }

  /** The same for what a feature opens on a page of its own. */
  getPage(notification: CorePushNotification): CorePageTarget | undefined {
    return findHandler(this.getRegisteredHandlers(), notification)?.getPage?.(notification);
  }

  async clicked(notification: CorePushNotification): Promise<void> {
    await this.handlersLoaded();
    const handler = findHandler(Object.values(this.getEnabledHandlers()), notification);

    if (handler) {
      await handler.handleClick(notification);

      return;
    }
    const url = this.getAddress(notification);
    if (url) {
      await this.contentLinks.openReceived(url);
    }
  }
}

function findHandler(
  handlers: CorePushNotificationsHandler[],
  notification: CorePushNotification,
): CorePushNotificationsHandler | undefined {
  return [...handlers]
    .sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0))
    .find((candidate) => candidate.handles(notification));
}
