/*
 * Lists in a modal who has given an item which rating. The place from the page's parameters drives
 * both the reading and the invalidating, which the loader does through the rating provider.
 * Choosing a user closes the modal first and then pushes their profile, with the course id that
 * came in the parameters.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonNote } from '@ionic/angular/ion-note';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreRatingProvider } from '../../providers/rating';
import type { CoreRatingPlace, CoreRatingRecord } from '../../server';

/**
 * Ties the page's name to the type of its parameters, which `CoreNavParams` is given by that name
 * below.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreRatingRatingsPage: { place: CoreRatingPlace; courseId?: number };
  }
}

/** Who has rated an item, and how. */
@Component({
  selector: 'page-core-rating-ratings',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonNote,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'ratings.html',
})
export class CoreRatingRatingsPage implements OnInit {
  private readonly params = inject(CoreNavParams<'CoreRatingRatingsPage'>).data;
  readonly courseId = this.params.courseId;

  private readonly getNav = injectPageNav();
  private readonly modal = inject(CoreModalRef);
  private readonly provider = inject(CoreRatingProvider);

  /**
   * Both calls have to use the same place, or a refresh would invalidate another answer than the
   * one that is read again.
   */
  readonly ratings = new CoreLoader<CoreRatingRecord[]>({
    fetch: ({ siteId, preSets }) => this.provider.getItemRatings(this.params.place, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateItemRatings(this.params.place, siteId),
    isEmpty: (ratings) => !ratings.length,
    errorMessage: 'core.rating.errorloadratings',
  });

  ngOnInit(): void {
    void this.ratings.load();
  }

  /**
   * A user has one rating of an item at most, so the user id is enough to tell the rows apart.
   */
  protected readonly idOf = ({ userid }: CoreRatingRecord): number => userid;

  /** The profile opens where the item stands. */
  async openProfile({ userid }: CoreRatingRecord): Promise<void> {
    // The push waits until the modal has been dismissed. When `getNav` gives nothing, the modal
    // closes and no profile opens.
    await this.modal.dismiss();
    await this.getNav()?.pushByName('CoreUserProfilePage', { userId: userid, courseId: this.courseId });
  }

  closeModal(): void {
    void this.modal.dismiss();
  }
}
