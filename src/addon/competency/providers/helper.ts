import { Injectable, inject } from '@angular/core';

import { CoreUserProvider } from '@core/user/providers/user';
import type { CoreUserSummaryRecord } from '@core/user/server';
import { CoreAppProvider } from '@providers/app';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonCompetencyPlace } from './competency';

/** What several screens do with competencies. */
@Injectable({ providedIn: 'root' })
export class AddonCompetencyHelperProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly users = inject(CoreUserProvider);

  /** Whose competencies are shown, when it is somebody else. Nothing when the name can't be had: the rest shows without it. */
  async getOther(userId: number | undefined, siteId: string): Promise<CoreUserSummaryRecord | undefined> {
    const site = await this.sites.getSite(siteId);

    return userId && userId !== site.getUserId()
      ? this.users.getProfile(userId, undefined, true, siteId).catch(() => undefined)
      : undefined;
  }

  /** On a wide screen the others of its plan or course stay beside the competency. */
  async openCompetency(nav: CoreNavController | undefined, place: AddonCompetencyPlace): Promise<void> {
    await (this.app.isWide()
      ? nav?.push('AddonCompetencyCompetenciesPage', place)
      : nav?.push('AddonCompetencyCompetencyPage', place));
  }
}
