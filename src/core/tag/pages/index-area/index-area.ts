import { Component, Injector, type OnInit, type Type, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader, type CoreListPart } from '@providers/loader/list-loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';

import { CoreTagAreaDelegate } from '../../providers/area-delegate';
import { CoreTagProvider } from '../../providers/tag';
import type { CoreTagIndexParams } from '../index/index';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreTagIndexAreaPage: CoreTagIndexParams & {
      areaId: number;
      /** Translation key. */
      areaNameKey: string;
      componentName: string;
      itemType: string;
      /** The first of them, which whoever opens the page has at hand. */
      items?: unknown[];
      canLoadMore?: boolean;
      /** 1 when `items` are given. */
      nextPage?: number;
    };
  }
}

/** Things of one kind that carry a tag, as the feature shows them that they belong to. */
@Component({
  selector: 'page-core-tag-index-area',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title
          ><bdi>{{ title }}</bdi></ion-title
        >
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <core-refresher [enabled]="loaded" (refresh)="list.refresh($event)" />
      <core-loaded [by]="list" emptyIcon="pricetags" [emptyMessage]="'core.noresults' | translate">
        <core-dynamic-component [component]="areaComponent" [data]="{ items: list.items }" />
        <core-infinite-loading
          [enabled]="list.canLoadMore"
          [error]="list.loadMoreError"
          (action)="list.loadMore($event)"
        />
      </core-loaded>
    </ion-content>`,
})
export class CoreTagIndexAreaPage implements OnInit {
  private readonly delegate = inject(CoreTagAreaDelegate);
  private readonly injector = inject(Injector);
  private readonly params = inject(CoreNavParams<'CoreTagIndexAreaPage'>).data;
  private readonly tags = inject(CoreTagProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private given = this.params.nextPage ? this.params.items : undefined;

  areaComponent?: Type<unknown>;

  readonly list = new CoreListLoader<unknown>({
    fetch: async ({ siteId, preSets, page, count }) => this.takeGiven() ?? this.fetch(page, count, siteId, preSets),
    invalidate: (siteId) => {
      const { tagId, tagName, collectionId, areaId, fromContextId, contextId, recursive } = this.params;

      return this.tags.invalidateTagIndexPerArea(
        tagId,
        tagName,
        collectionId,
        areaId,
        fromContextId,
        contextId,
        recursive,
        siteId,
      );
    },
    // What the items hold is up to the feature that they belong to.
    id: (item) => JSON.stringify(item),
    pageSize: CoreTagProvider.ITEMS_PER_PAGE,
    errorMessage: 'core.tag.errorloadtags',
  });

  get loaded(): boolean {
    return this.list.loaded;
  }

  get title(): string {
    const { areaNameKey, tagName = '' } = this.params;

    return this.translate.instant('core.tag.itemstaggedwith', {
      $a: { tagarea: this.translate.instant(areaNameKey), tag: tagName },
    });
  }

  async ngOnInit(): Promise<void> {
    const { componentName, itemType } = this.params;
    this.areaComponent = await this.delegate.getComponent(componentName, itemType, this.injector);
    await this.list.load();
  }

  private takeGiven(): CoreListPart<unknown> | undefined {
    const items = this.given;
    this.given = undefined;

    return items && { items, canLoadMore: !!this.params.canLoadMore };
  }

  private async fetch(page: number, count: number, siteId: string, preSets: object): Promise<CoreListPart<unknown>> {
    const { tagId, tagName, collectionId, areaId, fromContextId, contextId, recursive, componentName, itemType } =
      this.params;
    const [area] = await this.tags.getTagIndexPerArea(
      tagId,
      tagName,
      collectionId,
      areaId,
      fromContextId,
      contextId,
      recursive,
      page,
      count,
      siteId,
      preSets,
    );
    if (!area) {
      return { items: [], canLoadMore: false };
    }

    return {
      items: (await this.delegate.parseContent(componentName, itemType, area.items)) ?? [],
      canLoadMore: page * count + area.items.length < area.total,
    };
  }
}
