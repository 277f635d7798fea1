import { Injectable, inject } from '@angular/core';

import { CoreSite } from '@classes/site';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import type { AddonModAssignSubmissionStatusRecord } from '../server';
import { TEXT_FIELD } from '../submission/online-text/fields';
import { AddonModAssignProvider } from './assign';
import { type AddonModAssignSubmissionWork, AddonModAssignOfflineProvider } from './offline';

/** Sends what was done in assignments. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignSyncProvider extends CoreSyncBaseProvider<AddonModAssignSubmissionWork> {
  protected readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly assignments = inject(AddonModAssignProvider);

  async send(
    work: AddonModAssignSubmissionWork,
    { site, write, uploadFiles }: CoreOfflineSending,
  ): Promise<AddonModAssignSubmissionStatusRecord> {
    const { assignid, plugindata, filesfield, timemodified, editid, submitted, accepted } = work;
    try {
      const status = await write('mod_assign_save_submission', {
        assignid,
        plugindata: filesfield ? { ...plugindata, [filesfield]: await uploadFiles() } : plugindata,
        timemodified,
        editid,
        submit: submitted,
        acceptstatement: accepted,
      });
      await site.amendWsCache('mod_assign_get_submission_status', { assignid, userid: 0, groupid: 0 }, (stored) =>
        Object.assign(stored, status),
      );

      return status;
    } finally {
      // A refusal, too, says that something is other than the user knows.
      await this.invalidate(assignid, site);
    }
  }

  async describe(
    { assignid, courseid, plugindata }: AddonModAssignSubmissionWork,
    siteId: string,
  ): Promise<CoreOfflineDescription> {
    const assign = await this.assignments
      .getAssignmentById(courseid, assignid, siteId, { acceptStale: true })
      .catch(() => undefined);

    return {
      name: assign?.name ?? this.translate.instant('addon.mod_assign.submission'),
      text: plugindata?.[TEXT_FIELD] as string | undefined,
    };
  }

  private invalidate(assignid: number, site: CoreSite): Promise<void> {
    return site.invalidate('mod_assign_get_submission_status', { assignid });
  }
}
