import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
  JUST_READ,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import type { AddonModForumPostRecord } from '../server';
import { AddonModForumProvider } from './forum';

/** As many discussions as the site gives at once. */
const AT_ONCE = 20;

/** Takes forums along, with all that is written in them. */
@Injectable({ providedIn: 'root' })
export class AddonModForumPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModForum';
  readonly modName = 'forum';
  readonly component = AddonModForumProvider.COMPONENT;

  private readonly forums = inject(AddonModForumProvider);

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.forums.invalidateForum(moduleId, siteId),
    ]);
  }

  /** The first posts of all discussions, which the site gives at once. */
  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { forum } = await this.forums.getForum(id, siteId, preSets);
    const discussions = await this.forums.getAllDiscussions(forum.id, siteId, preSets);

    return {
      texts: discussions.map(({ message }) => message),
      files: discussions.flatMap(({ attachments = [] }) => attachments),
    };
  }

  /** @returns How far the discussions are known, so that the next download reads only what has changed since. */
  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<string> {
    const { siteId, preSets } = options;
    const { forum } = await this.forums.getForum(module.id, siteId, JUST_READ);
    const [all, data] = await Promise.all([
      this.forums.getAllDiscussions(forum.id, siteId, JUST_READ),
      this.filepoolProvider.getPackageData(siteId, this.component, module.id),
      this.forums.prepareNewDiscussion(forum, siteId, preSets),
    ]);
    const known: Record<number, number> = JSON.parse(data?.extra || '{}');
    const changed = all.filter(({ discussion, revision }) => known[discussion] !== revision);

    for (let from = 0; from < changed.length; from += AT_ONCE) {
      const ids = changed.slice(from, from + AT_ONCE).map(({ discussion }) => discussion);
      for (const { posts } of await this.forums.downloadDiscussions(ids, siteId)) {
        await this.downloadAttachments(module, posts, options);
      }
    }

    return JSON.stringify(Object.fromEntries(all.map(({ discussion, revision }) => [discussion, revision])));
  }

  private async downloadAttachments(
    module: CoreCourseModuleRecord,
    posts: AddonModForumPostRecord[],
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    await this.downloadFiles(
      module,
      [
        ...posts.flatMap(({ attachments = [] }) => attachments),
        ...(await this.getEmbeddedFiles(posts.map(({ message }) => message).join(''), options.siteId)),
      ],
      options,
    );
  }
}
