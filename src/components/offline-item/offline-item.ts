import { NgTemplateOutlet } from '@angular/common';
import { Component, EventEmitter, Input, type OnChanges, type OnDestroy, Output, inject } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreFormatTextDirective } from '@directives/format-text/format-text';
import { CoreTranslatePipe } from '@pipes/translate';
import { Clipboard } from '@platform/plugins';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreModalRef, CoreNavigatorProvider } from '@providers/nav/navigator';
import { isUnfinished } from '@providers/offline/item';
import { type CoreOfflineItem, CoreOfflineQueue } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import type { CoreOfflineDescription } from '@providers/offline/sync-base';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { toPlainText } from '@providers/utils/html';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreFilesComponent } from '../files/files';
import { CoreIconComponent } from '../icon/icon';

/**
 * Says of the user's work that the site doesn't have it yet, or why the site didn't take it, and what can be done then.
 * Stands in what the screen draws of the work itself, or draws it too.
 */
@Component({
  selector: 'core-offline-item',
  imports: [CoreFilesComponent, CoreFormatTextDirective, CoreIconComponent, CoreTranslatePipe, NgTemplateOutlet],
  templateUrl: 'offline-item.html',
  styleUrl: 'offline-item.scss',
})
export class CoreOfflineItemComponent implements OnChanges, OnDestroy {
  @Input({ required: true }) item!: CoreOfflineItem;
  /** In place of "Not sent yet", while only the connection is missing. */
  @Input() waitingText?: string;
  /** Draws a card with the work's name, text and files. */
  @Input({ transform: flag }) whole: Flag = false;

  /** The user wants to change the work. Without a listener that isn't offered. */
  @Output() readonly edit = new EventEmitter<CoreOfflineItem>();

  protected description: CoreOfflineDescription = {};
  protected markup = '';
  protected isBusy = false;
  /** Only from a dialog there is a way to the work: everywhere else it stands where it belongs. */
  protected readonly modal = inject(CoreModalRef, { optional: true });

  private readonly announcer = inject(CoreAnnouncer);
  private readonly clipboard = inject(Clipboard);
  private readonly links = inject(CoreContentLinksHelperProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly queue = inject(CoreOfflineQueue);
  private readonly sites = inject(CoreSitesProvider);
  private readonly store = inject(CoreOfflineStore);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  async ngOnChanges(): Promise<void> {
    const { item } = this;
    const description = this.whole || item.problem ? await this.store.describe(item) : {};
    if (item === this.item) {
      this.description = description;
      this.markup = this.textUtils.formatHtmlLines(description.text);
    }
  }

  /** The last thing that was heard of it is that it waits. */
  async ngOnDestroy(): Promise<void> {
    const { siteId, component, localId, time } = this.item;
    const now = await this.store.getForForm(siteId, component, { localId }).catch(() => undefined);
    if (now?.isTaken && now.time === time) {
      this.announcer.say('core.form.sent', true);
    }
  }

  protected get isUnfinished(): boolean {
    return isUnfinished(this.item);
  }

  /** Lists show what was saved, also while its user is writing it anew. */
  protected get showsDraft(): boolean {
    return this.isUnfinished || (!!this.whole && !!this.item.draft);
  }

  /** Somebody has changed the same: without a decision the site would refuse this again. */
  protected get hasConflict(): boolean {
    const { theirs = {}, isOutdated } = this.item.problem ?? {};

    return !!isOutdated || !!Object.keys(theirs).length;
  }

  /** Opens the form again in which it was being written. */
  protected async goOn(): Promise<void> {
    const { name, params, isModal } = this.item.draft!.page!;
    const again = { ...params, localId: this.item.localId };
    if (isModal) {
      await this.navigator.openModalByName(name, again);
    } else {
      await this.modal?.dismiss();
      await this.navigator.getRoot().getInnerStack().pushByName(name, again);
    }
  }

  /** Shows the work where it belongs. */
  protected async goToPlace(): Promise<void> {
    const site = await this.sites.getSite(this.item.siteId);
    await this.modal?.dismiss();
    await this.links.handleLink(`${site.getURL()}${this.description.link}`);
  }

  protected async tryAgain(): Promise<void> {
    this.isBusy = true;
    try {
      await this.queue.sendItem(this.item);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.offline.refused', true);
    } finally {
      this.isBusy = false;
    }
  }

  protected async copy(): Promise<void> {
    try {
      await this.clipboard.copy(toPlainText(this.description.text!));
      this.domUtils.showToast('core.offline.copied', true);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.offline.errorcopy', true);
    }
  }

  protected async discard(): Promise<void> {
    try {
      const { item, isUnfinished, showsDraft } = this;
      await this.queue.confirmDiscard(item);
      if (showsDraft) {
        // It may change something that the site has, which stays.
        await this.store.discardDraft(item);
      }
      if (!isUnfinished && !(await this.queue.discard(item))) {
        this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);

        return;
      }
      this.announcer.say('core.deleted', true);
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }
}
