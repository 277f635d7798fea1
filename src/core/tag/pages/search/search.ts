/*
 * Shows the tag cloud of a site, with a text search and a choice of collection. One loader fetches
 * the collections and the cloud together, reading the collection and the query from the page's
 * fields at the moment it runs. A search therefore sets the query first and refreshes afterwards,
 * and it waits for a refresh by the user that is still under way. Tapping a tag passes its address
 * to the link handling, which picks the page.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreTagProvider } from '../../providers/tag';
import type { CoreTagCloudRecord, CoreTagCloudTagRecord, CoreTagCollectionRecord } from '../../server';

/**
 * The query is kept with the result, as the field on the page may already hold a newer one.
 */
interface Found {
  collections: CoreTagCollectionRecord[];
  cloud: CoreTagCloudRecord;
  /** For which it was found. */
  query: string;
}

declare module '@classes/pages' {
  interface CorePageParams {
    CoreTagSearchPage: { query?: string; collectionId?: number };
  }
}

/** The tags of the site, the more used ones larger. */
@Component({
  selector: 'page-core-tag-search',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'search.html',
  styleUrl: 'search.scss',
})
export class CoreTagSearchPage implements OnInit {
  private readonly params = inject(CoreNavParams<'CoreTagSearchPage'>);
  /** 0: all. */
  collectionId = this.params.get('collectionId') ?? 0;
  query = this.params.get('query') ?? '';
  searching = false;
  private refreshing?: Promise<void>;

  private readonly app = inject(CoreAppProvider);
  private readonly links = inject(CoreContentLinksHelperProvider);
  private readonly navCtrl = inject(CoreNavController);
  private readonly tags = inject(CoreTagProvider);

  readonly data = new CoreLoader<Found>({
    fetch: async ({ siteId, preSets }) => {
      // Read once, before anything is awaited, so that the result names the text it was really
      // asked for.
      const { query } = this;
      const [collections, cloud] = await Promise.all([
        this.tags.getTagCollections(siteId, preSets),
        this.tags.getTagCloud(this.collectionId, undefined, undefined, query, siteId, preSets),
      ]);

      return { collections, cloud, query };
    },
    // Reads the same fields as the fetch. The two `undefined` leave the provider's defaults in
    // both places, so both name the same cloud.
    invalidate: (siteId) =>
      Promise.all([
        this.tags.invalidateTagCollections(siteId),
        this.tags.invalidateTagCloud(this.collectionId, undefined, undefined, this.query, siteId),
      ]),
    errorMessage: 'core.tag.errorloadtags',
  });

  ngOnInit(): void {
    void this.data.load();
  }

  refreshData(refresher?: { complete(): void }): void {
    // Kept so that `searchTags` can wait for it.
    this.refreshing = this.data.refresh(refresher);
  }

  /** When it fails, the user is told, and what was found before stays. */
  async searchTags(query: string): Promise<void> {
    this.app.closeKeyboard();
    // Set before the refresh, because invalidation and fetch both take the query from here.
    this.query = query;
    this.searching = true;
    // What the user refreshes in this moment is still the former search.
    await this.refreshing;
    await this.data.refresh();
    this.searching = false;
  }

  openTag({ viewurl }: CoreTagCloudTagRecord): void {
    // Nobody waits for the result, so the promise is dropped on purpose.
    void this.links.handleLink(viewurl, undefined, this.navCtrl);
  }
}
