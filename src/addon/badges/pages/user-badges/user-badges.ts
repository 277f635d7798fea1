/*
 * Lists the badges of a user, in one course or on the site, and opens the chosen one in the split
 * view. A single loader feeds the list, and each time it shows something the page takes the time
 * anew, against which `isExpired` can be held. `loadIssuedBadge` passes on the page's own course
 * and user with the hash, so that the badge is looked up under the same course and user as the
 * list.
 */
import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonBadgesPictureComponent } from '../../components/picture/picture';
import { isExpired } from '../../expired';
import { AddonBadgesProvider } from '../../providers/badges';
import type { AddonBadgesIssuedBadgeRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /** Without a course the badges of the site, and without a user one's own. */
    AddonBadgesUserBadgesPage: { courseId?: number; userId?: number };
  }
}

/** The badges of a user, with the opened one beside them. */
@Component({
  selector: 'page-addon-badges-user-badges',
  imports: [
    AddonBadgesPictureComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'user-badges.html',
})
export class AddonBadgesUserBadgesPage implements OnInit {
  /**
   * Angular sets this when the view is built, after `ngOnInit`. `loadIssuedBadge` must not be
   * called before that.
   */
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly params = inject(CoreNavParams<'AddonBadgesUserBadgesPage'>);
  /**
   * Course and user may be missing or NaN, as from a link without them. They become 0 and the user
   * who is signed in.
   */
  readonly courseId = Number(this.params.get('courseId')) || 0;
  readonly userId = Number(this.params.get('userId')) || inject(CoreSitesProvider).getCurrentSiteUserId();

  private readonly provider = inject(AddonBadgesProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  /**
   * A template reaches only members of its class, so the imported function is made one.
   */
  protected readonly isExpired = isExpired;

  readonly badges = new CoreLoader<AddonBadgesIssuedBadgeRecord[]>({
    // The loader gives the site and the cache settings, and the page adds whose badges they are.
    // `invalidate` has to name the same course and user, or a refresh would renew another list.
    fetch: ({ siteId, preSets }) => this.provider.getIssuedBadges(this.courseId, this.userId, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateIssuedBadges(this.courseId, this.userId, siteId),
    // One time serves all rows, so two badges with the same expiry date can't differ. It moves on
    // only when the loader shows something again.
    onShown: () => (this.currentTime = this.timeUtils.timestamp()),
    // At each of these times a row changes without new data. With dates at 1000 and 2000, the
    // first badge counts as expired from 1000 on and the second from 2000 on.
    changesAt: (badges) => badges.map(({ dateexpire }) => dateexpire),
    // A list that arrived with nothing in it is a result of its own, different from a load that
    // failed.
    isEmpty: (badges) => !badges.length,
    errorMessage: 'addon.badges.errorload',
  });
  /** In seconds. */
  currentTime = 0;
  /** The badge that was opened last. */
  badgeHash?: string;

  ngOnInit(): void {
    void this.badges.load();
  }

  async loadIssuedBadge(badgeHash: string): Promise<void> {
    const { courseId, userId } = this;
    // Set before the push is awaited, so the choice is already known while the badge is still
    // opening.
    this.badgeHash = badgeHash;
    await this.splitView.push('AddonBadgesIssuedBadgePage', { courseId, userId, badgeHash });
  }

  /**
   * The same string that `loadIssuedBadge` takes and `badgeHash` holds, so a row can be matched
   * with the opened badge.
   */
  protected hashOf({ uniquehash }: AddonBadgesIssuedBadgeRecord): string {
    return uniquehash;
  }
}
