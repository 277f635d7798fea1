import { Injectable, inject } from '@angular/core';

import { unlessRefused } from '@classes/errors';
import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreGroupsProvider } from '@providers/groups';

import { AddonModChatProvider } from './chat';

/** Makes the past sessions readable offline. */
@Injectable({ providedIn: 'root' })
export class AddonModChatPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModChat';
  readonly modName = 'chat';
  readonly component = AddonModChatProvider.COMPONENT;
  private readonly chats = inject(AddonModChatProvider);
  private readonly groups = inject(CoreGroupsProvider);

  protected override async downloadContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<void> {
    const chat = await this.chats.getChat(id, siteId, preSets);
    if (!chat.canviewsessions) {
      return;
    }
    const { groups } = await this.groups.getActivityGroupInfo(id, siteId, preSets);
    for (const groupId of groups.length ? groups.map((group) => group.id) : [0]) {
      const sessions = await unlessRefused(this.chats.getSessions(chat.id, groupId, false, siteId, preSets));
      for (const { sessionstart, sessionend } of sessions ?? []) {
        await this.chats.getSessionMessages(chat.id, sessionstart, sessionend, groupId, siteId, preSets);
      }
    }
  }
}
