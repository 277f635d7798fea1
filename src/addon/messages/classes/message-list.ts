import { hash } from 'spark-md5';

import type { AddonMessagesOfflineMessage } from '../providers/offline';
import type { AddonMessagesMessageRecord, AddonMessagesMessagesRecord } from '../server';

/** A message as the conversation page shows it. */
export interface AddonMessagesShownMessage {
  /** Messages that the site doesn't have yet have none. */
  id?: number;
  useridfrom: number;
  /** Markup. */
  text: string;
  /** In milliseconds. */
  timecreated: number;
  clientid?: string;
  hash?: string;
  /** The site doesn't have it yet. */
  pending?: boolean;
  item?: AddonMessagesOfflineMessage;
  showDate?: boolean;
  showUserData?: boolean;
  showTail?: boolean;
}

/**
 * The messages of an open conversation, the oldest first and what waits on the device last. A message that is shown
 * keeps its object, however often it is fetched, so that only rows that have changed are drawn again.
 */
export class AddonMessagesMessageList {
  messages: AddonMessagesShownMessage[] = [];
  canLoadMore = false;

  /** By hash: whether the fetch that is being taken in has returned the message. */
  private readonly keepMessageMap = new Map<string, boolean>();
  private readonly shown = new Map<string, AddonMessagesShownMessage>();
  private hasChanged = false;
  /** Up to here nothing is missing. What the user has sent since may stand behind messages that were never fetched. */
  private reached = 0;

  /** @param showsAuthor Whether a message of somebody else names its author: in groups, when they are known. */
  constructor(private readonly showsAuthor: (userId: number) => boolean) {}

  /** Id of the oldest message that came from the site; 0 for none. */
  get oldestId(): number {
    return this.messages[0]?.id ?? 0;
  }

  /** Id of the newest one. */
  get newestId(): number {
    return this.reached;
  }

  /**
   * Takes in the newest messages of the site and the user's own. What neither of them has goes, as far back as the
   * site's answer reaches.
   *
   * @param own What waits, and what the site has taken since it was asked. The answer may know of it all the same.
   * @returns Whether the list is another one now.
   */
  update({ messages, canloadmore }: AddonMessagesMessagesRecord, own: AddonMessagesShownMessage[]): boolean {
    this.hasChanged = false;
    const oldest = canloadmore ? (messages[0]?.id ?? 0) : 0;
    // So much has come that nobody knows what stands between: the list begins anew.
    const reachesTo = this.newestId && oldest > this.newestId ? 0 : oldest;
    if (!this.oldestId || reachesTo <= this.oldestId) {
      this.canLoadMore = canloadmore;
    }
    const arrived = new Set(messages.map(({ clientid }) => clientid).filter(Boolean));
    messages.map(toShown).forEach((message) => this.addMessage(message));
    own.filter(({ clientid }) => !arrived.has(clientid)).forEach((message) => this.addMessage(message));

    for (let index = this.messages.length - 1; index >= 0; index--) {
      const { id, hash: key } = this.messages[index];
      if (id && id < reachesTo) {
        break;
      }
      this.removeMessage(key!);
    }
    this.reached = messages.at(-1)?.id ?? 0;
    this.arrange();

    return this.hasChanged;
  }

  /** Takes in a page of messages that stand above the others. */
  addOlder({ messages, canloadmore }: AddonMessagesMessagesRecord): void {
    this.hasChanged = false;
    this.canLoadMore = canloadmore;
    messages.map(toShown).forEach((message) => this.addMessage(message, false));
    this.arrange();
  }

  /** @param keep Whether the message stays when what the last fetch didn't return is removed. */
  addMessage(message: AddonMessagesShownMessage, keep = true): void {
    const own = hashOf(message);
    const known = this.shown.get(own);
    if (known) {
      // Why it waits may have changed.
      known.item = message.item;
    } else {
      message.hash = own;
      this.messages.push(message);
      this.shown.set(own, message);
      this.hasChanged = true;
    }
    this.keepMessageMap.set(own, keep);
  }

  removeMessage(own: string): void {
    if (this.keepMessageMap.get(own)) {
      this.keepMessageMap.set(own, false);
    } else if (this.keepMessageMap.delete(own)) {
      const message = this.shown.get(own)!;
      this.shown.delete(own);
      this.messages.splice(this.messages.lastIndexOf(message), 1);
      this.hasChanged = true;
    }
  }

  /** The user has deleted a message, which may be older than what a fetch looks at. */
  drop({ hash: own }: AddonMessagesShownMessage): void {
    this.keepMessageMap.set(own!, false);
    this.removeMessage(own!);
    this.arrange();
  }

  private arrange(): void {
    if (!this.hasChanged) {
      return;
    }
    this.messages.sort((a, b) => (a.id ?? Infinity) - (b.id ?? Infinity) || a.timecreated - b.timecreated);
    this.messages.forEach((message, index) => (message.showDate = showDate(message, this.messages[index - 1])));
    this.messages.forEach((message, index) => {
      const next = this.messages[index + 1];
      message.showUserData = this.showUserData(message, this.messages[index - 1]);
      message.showTail = !next || next.useridfrom !== message.useridfrom || !!next.showDate;
    });
  }

  private showUserData(message: AddonMessagesShownMessage, previous?: AddonMessagesShownMessage): boolean {
    const begins = !previous || previous.useridfrom !== message.useridfrom || !!message.showDate;

    return begins && this.showsAuthor(message.useridfrom);
  }
}

function showDate({ timecreated }: AddonMessagesShownMessage, previous?: AddonMessagesShownMessage): boolean {
  return !previous || new Date(timecreated).toDateString() !== new Date(previous.timecreated).toDateString();
}

export function toShown({ timecreated, ...message }: AddonMessagesMessageRecord): AddonMessagesShownMessage {
  return { ...message, timecreated: timecreated * 1000 };
}

/** The text of a message from the site may differ from one answer to the next. Others have nothing else. */
function hashOf({ id, text, timecreated, useridfrom }: AddonMessagesShownMessage): string {
  return hash(`${id || text || ''}#${timecreated}#${useridfrom}`);
}
