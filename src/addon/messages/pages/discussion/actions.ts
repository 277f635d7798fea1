import { inject } from '@angular/core';

import type { CoreLoader } from '@providers/loader/loader';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesConversationMemberRecord } from '../../server';
import type { AddonMessagesInfo } from './reader';

/** What stands at the foot: the form, or why there is none and what can be done about it. */
type FooterType = 'message' | 'blocked' | 'requestReceived' | 'requestSent' | 'requiresContact' | 'unable';

/** What the user may do with a conversation and with the other one in it. */
export class AddonMessagesActions {
  isChangingFavourite = false;
  isChangingMute = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly messages = inject(AddonMessagesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  constructor(private readonly info: CoreLoader<AddonMessagesInfo>) {}

  /** Of an individual conversation. */
  get otherMember(): AddonMessagesConversationMemberRecord | undefined {
    return this.info.value?.conversation?.otherUser ?? this.info.value?.otherMember;
  }

  get favouriteIcon(): string {
    return this.isChangingFavourite ? 'spinner' : 'fa-star';
  }

  get muteIcon(): string {
    if (this.isChangingMute) {
      return 'spinner';
    }

    return this.info.value?.conversation?.ismuted ? 'volume-high' : 'volume-off';
  }

  get requestContactSent(): boolean {
    return !!this.otherMember?.contactrequestsent;
  }

  get requestContactReceived(): boolean {
    return !!this.otherMember?.contactrequestreceived;
  }

  get footerType(): FooterType {
    const { otherMember } = this;
    if (!otherMember) {
      return 'message';
    }
    if (otherMember.isblocked) {
      return 'blocked';
    }
    if (this.requestContactReceived) {
      return 'requestReceived';
    }
    if (otherMember.canmessage) {
      return 'message';
    }
    if (this.requestContactSent) {
      return 'requestSent';
    }

    return otherMember.requirescontact ? 'requiresContact' : 'unable';
  }

  async blockUser(): Promise<void> {
    const { id, fullname } = this.otherMember!;
    await this.act(() => this.messages.blockUser(id, this.info.siteId), 'addon.messages.blockuserconfirm', fullname);
  }

  async unblockUser(): Promise<void> {
    await this.act(() => this.messages.unblockUser(this.otherMember!.id, this.info.siteId));
  }

  async createContactRequest(): Promise<void> {
    await this.act(() => this.messages.createContactRequest(this.otherMember!.id, this.info.siteId));
  }

  async confirmContactRequest(): Promise<void> {
    await this.act(() => this.messages.answerContactRequest(this.otherMember!.id, true, this.info.siteId));
  }

  async declineContactRequest(): Promise<void> {
    await this.act(() => this.messages.answerContactRequest(this.otherMember!.id, false, this.info.siteId));
  }

  async removeContact(): Promise<void> {
    const { id, fullname } = this.otherMember!;
    await this.act(
      () => this.messages.removeContact(id, this.info.siteId),
      'addon.messages.removecontactconfirm',
      fullname,
    );
  }

  async changeFavourite(done?: () => void): Promise<void> {
    const { id, isfavourite } = this.info.value!.conversation!;
    this.isChangingFavourite = true;
    await this.change(() => this.messages.setFavourite(id, !isfavourite, this.info.siteId));
    this.isChangingFavourite = false;
    done?.();
  }

  async changeMute(done?: () => void): Promise<void> {
    const { id, ismuted } = this.info.value!.conversation!;
    this.isChangingMute = true;
    await this.change(() => this.messages.setMuted(id, !ismuted, this.info.siteId));
    this.isChangingMute = false;
    done?.();
  }

  /**
   * Does what changes the way to the other user, once the user has agreed.
   *
   * @param question Translation key.
   * @returns Whether it is done.
   */
  async act(action: () => Promise<void>, question?: string, name?: string): Promise<boolean> {
    try {
      if (question) {
        await this.domUtils.showConfirm(this.translate.instant(question, { $a: name }));
      }
    } catch {
      return false;
    }
    const loading = this.domUtils.showModalLoading('core.sending', true);
    const isDone = await this.change(action);
    loading.dismiss();

    return isDone;
  }

  private async change(action: () => Promise<void>): Promise<boolean> {
    try {
      await action();

      return true;
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.messages.errorchange', true);

      return false;
    } finally {
      // After a refusal, too, something may be other than the user knows.
      await this.info.reload(true);
    }
  }
}
