/*
 * Loads the user's recent activities through a provider and opens the one that is tapped. The
 * loader in `content` does the fetching and tells when the list is empty; `action` passes the
 * activity's address on to the helper for links.
 */
import { Component, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';

import { AddonBlockRecentlyAccessedItemsProvider } from '../providers/recentlyaccesseditems';
import type { AddonBlockRecentlyAccessedItemRecord } from '../server';

/** The activities that the user opened last. */
@Component({
  selector: 'addon-block-recentlyaccesseditems',
  imports: [CoreComponentsModule, CoreCourseComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'recentlyaccesseditems.html',
  styleUrl: 'recentlyaccesseditems.scss',
})
export class AddonBlockRecentlyAccessedItemsComponent extends CoreBlockBaseComponent {
  /**
   * The functions use `provider`, which is set below, but run only after the fields are complete.
   */
  override readonly content = new CoreLoader<AddonBlockRecentlyAccessedItemRecord[]>({
    fetch: ({ siteId, preSets }) => this.provider.getRecentItems(siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateRecentItems(siteId),
    isEmpty: (items) => !items.length,
    reloadOnReturn: true,
    errorMessage: 'addon.block_recentlyaccesseditems.errorloading',
  });

  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  /**
   * `inject` gives null when there is no controller; it is turned into `undefined`, which stands
   * for a missing argument.
   */
  private readonly nav = inject(CoreNavController, { optional: true }) ?? undefined;
  private readonly provider = inject(AddonBlockRecentlyAccessedItemsProvider);

  async action(event: Event, { viewurl }: AddonBlockRecentlyAccessedItemRecord): Promise<void> {
    // The tap is handled here alone: the browser doesn't follow a link by itself, and elements
    // further out don't react as well.
    event.preventDefault();
    event.stopPropagation();
    await this.contentLinks.openTapped(viewurl, this.nav);
  }
}
