/*
 * Wraps the list of entries in a page with a title. The parameters of the navigation go unchanged
 * to the component, which makes a filter of them; the page itself looks at them only to choose its
 * title.
 */
import { Component, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonBlogComponentsModule } from '../../components/components.module';

/**
 * Merged into the shared interface, so that CoreNavParams<'AddonBlogEntriesPage'> knows these
 * types.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    AddonBlogEntriesPage: {
      userId?: number;
      courseId?: number;
      cmId?: number;
      entryId?: number;
      groupId?: number;
      tagId?: number;
    };
  }
}

@Component({
  selector: 'page-addon-blog-entries',
  imports: [AddonBlogComponentsModule, CoreDirectivesModule, CorePipesModule, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ title | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <addon-blog-entries
      [userId]="params.userId"
      [courseId]="params.courseId"
      [cmId]="params.cmId"
      [entryId]="params.entryId"
      [groupId]="params.groupId"
      [tagId]="params.tagId"
    />`,
})
export class AddonBlogEntriesPage {
  readonly params = inject(CoreNavParams<'AddonBlogEntriesPage'>).data;
  /**
   * Undefined, 0 and NaN don't count, so a link without usable parameters gets the title of the
   * site's blog, just as the list then shows everything. Needs params to be declared above it, as
   * fields are initialised in order.
   */
  readonly title = ['userId', 'courseId', 'cmId', 'entryId', 'groupId', 'tagId'].some((name) =>
    Number(this.params[name as keyof typeof this.params]),
  )
    ? 'addon.blog.blogentries'
    : 'addon.blog.siteblogheading';
}
