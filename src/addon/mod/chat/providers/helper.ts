import { Injectable, inject } from '@angular/core';

import { CoreUserProvider } from '@core/user/providers/user';
import { CoreTranslateProvider } from '@providers/translate';

import type { AddonModChatMessageRecord, AddonModChatNotice } from './chat';

/** How somebody tells what they do: "/me waves". */
const ACTION = /^\/me\s+/;

/** Prepares messages for the screens. */
@Injectable({ providedIn: 'root' })
export class AddonModChatHelperProvider {
  private readonly translate = inject(CoreTranslateProvider);
  private readonly users = inject(CoreUserProvider);

  /**
   * Prepares what goes on from `previous`, and leaves out what is between two others.
   *
   * @param changed Called when the name of somebody who was called has come.
   */
  prepareMessages(
    messages: AddonModChatMessageRecord[],
    previous: AddonModChatMessageRecord | undefined,
    currentUserId: number,
    courseId: number,
    siteId: string,
    changed: () => void,
  ): AddonModChatMessageRecord[] {
    return messages.filter((message) => {
      this.formatMessage(currentUserId, message, previous);
      const { beep, special, userid, notice } = message;
      if (special && !notice) {
        return false;
      }
      if (beep && beep !== 'all' && userid === currentUserId) {
        void this.getUserFullname(beep, courseId, siteId).then((name) => {
          message.beepWho = name;
          message.notice = this.getNotice(message, currentUserId);
          changed();
        });
      }
      previous = message;

      return true;
    });
  }

  /** The name of whoever is called, or what stands there in place of one. */
  async getUserFullname(id: string, courseId: number, siteId?: string): Promise<string> {
    const userId = Number.parseInt(id, 10);
    if (!userId) {
      return id;
    }

    return this.users.getProfile(userId, courseId, true, siteId).then(
      ({ fullname }) => fullname ?? id,
      () => id,
    );
  }

  /** @param previous The one just before it on the screen; it loses its tail when the same person goes on. */
  formatMessage(
    currentUserId: number,
    message: AddonModChatMessageRecord,
    previous: AddonModChatMessageRecord | undefined,
  ): void {
    const isAction = !isSystem(message) && !message.beep && ACTION.test(message.message);
    message.special = isSystem(message) || !!message.beep || isAction;
    message.showDate = !previous || dayOf(previous) !== dayOf(message);

    const goesOn =
      !!previous && !previous.special && !message.special && !message.showDate && previous.userid === message.userid;
    message.showUserData = !message.special && message.userid !== currentUserId && !goesOn;
    message.showTail = !message.special;
    message.notice = this.getNotice(message, currentUserId);
    if (goesOn) {
      previous.showTail = false;
    }
  }

  /** The line in place of a bubble; nothing for what is between two others. */
  getNotice(message: AddonModChatMessageRecord, currentUserId: number): AddonModChatNotice | undefined {
    const { userid, userfullname, beep, beepWho, special } = message;
    const say = (key: string, name = userfullname): string =>
      this.translate.instant(`addon.mod_chat.message${key}`, { $a: name ?? '' });

    if (!special) {
      return undefined;
    }
    if (isSystem(message)) {
      const icons: Record<string, string> = { enter: 'fa-sign-in', exit: 'fa-sign-out' };
      const icon = icons[message.message];

      return icon ? { icon, text: say(message.message) } : undefined;
    }
    if (!beep) {
      return { icon: 'fa-asterisk', text: userfullname ?? '' };
    }
    if (beep === 'all') {
      return { icon: 'notifications', text: say('beepseveryone'), isForUser: userid !== currentUserId };
    }
    if (userid === currentUserId) {
      return { icon: 'notifications', text: say('youbeep', beepWho ?? '') };
    }

    return Number(beep) === currentUserId
      ? { icon: 'notifications', text: say('beepsyou'), isForUser: true }
      : undefined;
  }

  /** What somebody does, without the sign for it. */
  getText({ message, special }: AddonModChatMessageRecord): string {
    return special ? message.replace(ACTION, '') : message;
  }
}

function isSystem({ system, issystem }: AddonModChatMessageRecord): boolean {
  return !!(system || issystem);
}

function dayOf({ timestamp }: AddonModChatMessageRecord): string {
  return new Date(timestamp * 1000).toDateString();
}
