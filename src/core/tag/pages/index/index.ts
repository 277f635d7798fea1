/*
 * Shows, kind by kind, the things that carry one tag. The page parameters go unchanged into both
 * the fetch and the invalidation of a loader, which asks the provider for the first page of every
 * kind, keeps the kinds that the delegate has a handler for, and turns each record into a row.
 * After the first load, the first row is opened by itself where the split view is on. Opening a
 * row hands over the items that are already here, so the page that takes them goes on with the
 * next ones.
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

import { CoreTagAreaDelegate } from '../../providers/area-delegate';
import { CoreTagProvider } from '../../providers/tag';
import type { CoreTagIndexAreaRecord } from '../../server';

/** A tag, and where what carries it is looked for. The missing ones stand for all. */
export interface CoreTagIndexParams {
  tagId?: number;
  tagName?: string;
  collectionId?: number;
  fromContextId?: number;
  contextId?: number;
  recursive?: boolean;
}

/**
 * Ties the page's name to its parameters, so that the compiler checks what is passed to it and
 * what `CoreNavParams` gives back.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreTagIndexPage: CoreTagIndexParams;
  }
}

/** Things of one kind that carry the tag. */
export interface CoreTagIndexArea {
  id: number;
  component: string;
  itemType: string;
  /** Translation key. */
  nameKey: string;
  /** The first of them, as the component of the kind takes them. */
  items: unknown[];
  canLoadMore: boolean;
  /** How many there are. */
  badge: string;
}

/** The kinds of things that carry a tag. */
@Component({
  selector: 'page-core-tag-index',
  imports: [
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
  templateUrl: 'index.html',
})
export class CoreTagIndexPage implements OnInit {
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly params = inject(CoreNavParams<'CoreTagIndexPage'>).data;
  /**
   * A page that was opened by id alone has no name to show until something else supplies one.
   */
  readonly tagName = this.params.tagName ?? '';
  /** The area that was opened last. */
  selectedAreaId?: number;

  private readonly delegate = inject(CoreTagAreaDelegate);
  private readonly tags = inject(CoreTagProvider);

  readonly index = new CoreLoader<{ areas: CoreTagIndexArea[]; hasUnsupported: boolean }>({
    fetch: async ({ siteId, preSets }) => {
      const { tagId, tagName, collectionId, fromContextId, contextId, recursive } = this.params;
      // The handlers are awaited along with the records because the filter below asks for them: a
      // kind whose handler came later would count as unsupported.
      const [found] = await Promise.all([
        this.tags.getTagIndexPerArea(
          tagId,
          tagName,
          collectionId,
          0,
          fromContextId,
          contextId,
          recursive,
          0,
          CoreTagProvider.ITEMS_PER_PAGE,
          siteId,
          preSets,
        ),
        this.delegate.handlersLoaded(),
      ]);
      // Kinds without a handler can't be drawn. They are dropped here but still noticed: with 5
      // kinds found and 4 known, `hasUnsupported` is true.
      const known = found.filter(({ component, itemtype }) => this.delegate.hasHandler(component, itemtype));

      return {
        areas: await Promise.all(known.map((area) => this.toArea(area))),
        hasUnsupported: known.length < found.length,
      };
    },
    invalidate: (siteId) => {
      const { tagId, tagName, collectionId, fromContextId, contextId, recursive } = this.params;

      // Has to name the same tag, area 0 and place as the fetch above, or what is invalidated
      // isn't what is read again.
      return this.tags.invalidateTagIndexPerArea(
        tagId,
        tagName,
        collectionId,
        0,
        fromContextId,
        contextId,
        recursive,
        siteId,
      );
    },
    // A tag that only unsupported kinds carry isn't empty: no areas but `hasUnsupported` gives
    // false, so the page can tell the user that there is something.
    isEmpty: ({ areas, hasUnsupported }) => !areas.length && !hasUnsupported,
    errorMessage: 'core.tag.errorloadtags',
  });

  async ngOnInit(): Promise<void> {
    await this.index.load();
    // Without a value, as when nothing could be loaded, there is no first area and nothing is
    // opened.
    const [first] = this.index.value?.areas ?? [];
    // An area that was opened while the load was awaited keeps its place.
    if (first && this.splitView.isOn() && !this.selectedAreaId) {
      await this.openArea(first);
    }
  }

  async openArea({ id, component, itemType, nameKey, items, canLoadMore }: CoreTagIndexArea): Promise<void> {
    // The items are copied, so the opened page can add to its list without changing the row here.
    // It starts at page 1 because the loader has fetched page 0.
    const isOpen = await this.splitView.push('CoreTagIndexAreaPage', {
      ...this.params,
      areaId: id,
      areaNameKey: nameKey,
      componentName: component,
      itemType,
      items: [...items],
      canLoadMore,
      nextPage: 1,
    });
    // The mark moves only when the push reports success; otherwise the area that was open stays
    // marked.
    if (isOpen) {
      this.selectedAreaId = id;
    }
  }

  /**
   * `canLoadMore` compares the site's own items with the total, not the parsed ones, whose number
   * is up to the handler: 20 items of 45 give true, 5 of 5 false.
   */
  private async toArea({ id, component, itemtype, items, total }: CoreTagIndexAreaRecord): Promise<CoreTagIndexArea> {
    return {
      id,
      component,
      itemType: itemtype,
      nameKey: this.delegate.getNameKey(component, itemtype),
      items: (await this.delegate.parseContent(component, itemtype, items)) ?? [],
      canLoadMore: items.length < total,
      badge: String(total),
    };
  }
}
