/*
 * Shows answers with their author, a rating to give, the rating so far and comments. A loader
 * fetches them when the page starts, and the template reads its value, which has no answers until
 * then. The rating parts share one ratinginfo and pick their own item by the answer's id.
 */
import { Component, type OnInit, inject } from '@angular/core';

import { CoreCommentsComponentsModule } from '.@core/comments/components/components.module';
import { CoreRatingComponentsModule } from '.@core/rating/components/components.module';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

import { GALLERY_PARTS } from '../gallery-page';

interface GalleryAnswers {
  /**
   * The id is used three times over: to track the entry, as the item that is rated and as the item
   * that is commented on. The whole answer is also handed to the avatar as its user, so userid and
   * userfullname have to keep these names.
   */
  answers: { id: number; userid: number; userfullname: string; text: string; commentscount: number }[];
  /**
   * May be left out; the rating parts are then given undefined.
   */
  ratinginfo?: CoreRatingInfoRecord;
}

/**
 * Adds to an interface declared elsewhere, for types alone. It lets read and invalidate be called
 * with this name and gives the answer its type; nothing of it exists at run time.
 */
declare module '@classes/server' {
  interface ServerFunctions {
    gallery_get_answers: { params: {}; answer: GalleryAnswers };
  }
}

/** Answers of others and one of the user's own, which only others rate. */
@Component({
  selector: 'page-gallery-ratings',
  imports: [CoreCommentsComponentsModule, CoreRatingComponentsModule, CoreUserComponentsModule, GALLERY_PARTS],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Ratings</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <core-loaded [by]="content">
        <div class="core-readable core-padding">
          @for (answer of content.value?.answers; track answer.id) {
            <article class="core-entry">
              <header>
                <span core-user-avatar [user]="answer"></span>
                <div>
                  <h2>{{ answer.userfullname }}</h2>
                </div>
              </header>
              <p>{{ answer.text }}</p>
              <core-rating-rate
                contextLevel="module"
                instanceId="1"
                aggregateMethod="1"
                scaleId="-2"
                [ratingInfo]="content.value?.ratinginfo"
                [itemId]="answer.id"
                [userId]="answer.userid"
              />
              <core-rating-aggregate
                contextLevel="module"
                instanceId="1"
                aggregateMethod="1"
                scaleId="-2"
                [ratingInfo]="content.value?.ratinginfo"
                [itemId]="answer.id"
              />
              <core-comments
                contextLevel="module"
                instanceId="1"
                component="gallery"
                area="answer"
                [itemId]="answer.id"
                [count]="answer.commentscount"
              />
            </article>
          }
        </div>
      </core-loaded>
    </ion-content>`,
})
export class GalleryRatingsPage implements OnInit {
  private readonly sites = inject(CoreSitesProvider);

  protected readonly content = new CoreLoader<GalleryAnswers>({
    // The site is looked up by the id that the loader passes in, not taken as the current one. The
    // updateFrequency stands after the spread and so replaces one that preSets may bring.
    fetch: async ({ siteId, preSets }) =>
      (await this.sites.getSite(siteId)).read('gallery_get_answers', {}, { ...preSets, updateFrequency: 0 }),
    // Has to name the same function as the read above, or the stored answer would not be the one
    // invalidated.
    invalidate: async (siteId) => (await this.sites.getSite(siteId)).invalidate('gallery_get_answers'),
    errorMessage: 'core.rating.errorloadratings',
  });

  ngOnInit(): void {
    void this.content.load();
  }
}
