/*
 * Shows a single entry together with its ratings, comments and tags. The loader requests the entry
 * and then lays the user's unsent ratings over the answer, and the getters hand the parts of that
 * result to the template. Until something is loaded they give undefined. A new rating makes the
 * stored answer outdated, so that a later load asks the site again.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCommentsComponentsModule } from '.@core/comments/components/components.module';
import { CoreCommentsProvider } from '@core/comments/providers/comments';
import { CoreRatingComponentsModule } from '.@core/rating/components/components.module';
import { addTakenRatings } from '@core/rating/place';
import { CoreRatingOfflineProvider } from '@core/rating/providers/offline';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import { CoreTagComponentsModule } from '.@core/tag/components/components.module';
import { CoreTagProvider } from '@core/tag/providers/tag';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModGlossaryProvider } from '../../providers/glossary';
import type { AddonModGlossaryEntryRecord, AddonModGlossaryRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModGlossaryEntryPage: { entryId: number; courseId: number };
  }
}

/**
 * What the loader holds. Glossary and ratinginfo can be absent, so whatever reads them has to cope
 * with undefined.
 */
interface Content {
  entry: AddonModGlossaryEntryRecord;
  glossary?: AddonModGlossaryRecord;
  ratinginfo?: CoreRatingInfoRecord;
}

/** One entry of a glossary, with what others say to it. */
@Component({
  selector: 'page-addon-mod-glossary-entry',
  imports: [
    CoreCommentsComponentsModule,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreRatingComponentsModule,
    CoreTagComponentsModule,
    CoreUserComponentsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'entry.html',
  styleUrl: 'entry.scss',
})
export class AddonModGlossaryEntryPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModGlossaryEntryPage'>).data;
  readonly entryId = this.params.entryId;
  readonly courseId = this.params.courseId;
  readonly component = AddonModGlossaryProvider.COMPONENT;
  /**
   * This and the next field are asked once, when the page is created, and do not change while it
   * is open.
   */
  readonly tagsEnabled = inject(CoreTagProvider).areTagsAvailableInSite();
  readonly commentsEnabled = inject(CoreCommentsProvider).areCommentsEnabledInSite();

  private readonly glossaries = inject(AddonModGlossaryProvider);
  private readonly ratings = inject(CoreRatingOfflineProvider);

  readonly content = new CoreLoader<Content>({
    fetch: ({ siteId, preSets }) => this.glossaries.getEntry(this.entryId, siteId, preSets),
    // Runs on the fetched answer. Unsent ratings are filed by activity, so the glossary's course
    // module is needed to find them; without a glossary in the answer, 0 is used.
    addOwnWork: async (answer, { getItems }) => {
      const instanceid = answer.glossary?.coursemodule ?? 0;
      const ratings = await getItems(this.ratings, this.ratings.syncIdOf({ contextlevel: 'module', instanceid }));

      // The answer is copied and only its ratinginfo replaced, so the object that was passed in
      // keeps its own.
      return { ...answer, ratinginfo: addTakenRatings(answer.ratinginfo, ratings) };
    },
    // Marks only this entry's stored answer as outdated, for the site the loader names.
    invalidate: (siteId) => this.glossaries.invalidateEntry(this.entryId, siteId),
    errorMessage: 'addon.mod_glossary.errorloadingentry',
  });

  get entry(): AddonModGlossaryEntryRecord | undefined {
    return this.content.value?.entry;
  }

  get glossary(): AddonModGlossaryRecord | undefined {
    return this.content.value?.glossary;
  }

  get ratingInfo(): CoreRatingInfoRecord | undefined {
    return this.content.value?.ratinginfo;
  }

  /**
   * Comes from the glossary, so it is undefined before loading and also for an entry that came
   * without one.
   */
  get componentId(): number | undefined {
    return this.glossary?.coursemodule;
  }

  ngOnInit(): void {
    // Not awaited, because the page is shown at once and the loader itself keeps the state and the
    // result.
    void this.content.load();
  }

  /**
   * Nothing is loaded here and the shown content stays. The site is the one the content belongs
   * to, so the right stored answer is dropped.
   */
  ratingUpdated(): void {
    void this.glossaries.invalidateEntry(this.entryId, this.content.siteId);
  }

  protected isApproved({ approved }: AddonModGlossaryEntryRecord): boolean {
    // Number takes 1, '1' and true alike as approved. A missing value becomes NaN, which equals
    // nothing, and so counts as not approved.
    return Number(approved) === 1;
  }
}
