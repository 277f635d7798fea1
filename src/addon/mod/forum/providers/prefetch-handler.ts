import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import type { AddonModForumPostsRecord } from '../server';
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

  /** @returns How far the discussions are known, so that the next download reads only what has changed since. */
  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<string> {
    const { siteId, preSets } = options;
    const { forum } = await this.forums.getForum(module.id, siteId, preSets);
    const [all, data] = await Promise.all([
      this.forums.getAllDiscussions(forum.id, siteId, preSets),
      this.filepoolProvider.getPackageData(siteId, this.component, module.id),
      this.forums.prepareNewDiscussion(forum, siteId, preSets),
    ]);
    const known: Record<number, number> = JSON.parse(data?.extra || '{}');
    const changed = all.filter(({ discussion, revision }) => known[discussion] !== revision);

    for (let from = 0; from < changed.length; from += AT_ONCE) {
      const ids = changed.slice(from, from + AT_ONCE).map(({ discussion }) => discussion);
      for (const discussion of await this.forums.downloadDiscussions(ids, siteId)) {
        await this.downloadAttachments(module, discussion, options);
      }
    }

    return JSON.stringify(Object.fromEntries(all.map(({ discussion, revision }) => [discussion, revision])));
  }

  private async downloadAttachments(
    module: CoreCourseModuleRecord,
    { discussion, posts }: AddonModForumPostsRecord,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const all = [discussion, ...posts];
    await this.downloadFiles(
      module,
      [
        ...all.flatMap(({ attachments = [] }) => attachments),
        ...(await this.getEmbeddedFiles(all.map(({ message }) => message).join(''), options.siteId)),
      ],
      options,
    );
  }
}
