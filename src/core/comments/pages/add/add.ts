import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreCommentsProvider, areaOf } from '../../providers/comments';
import { type CoreCommentsAnswer, CoreCommentsOfflineProvider, type CoreCommentsWork } from '../../providers/offline';
import type { CoreCommentsArea } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreCommentsAddPage: {
      contextLevel: string;
      instanceId: number | string;
      componentName: string;
      itemId: number | string;
      area?: string;
      /** What stands in the field at first. */
      content?: string;
      /** Of the waiting comment that is changed. */
      localId?: number;
    };
  }
}

/** Where the user writes a comment. Gives back `comments`: the site's answer, or nothing when the comment has to wait. */
@Component({
  selector: 'page-core-comments-add',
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
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ 'core.comments.addcomment' | translate }}</ion-title>
        <core-close-button slot="end" (click)="form.close()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <form
        class="core-form core-narrow core-padding"
        [coreForm]="form"
        [saveText]="'core.comments.savecomment' | translate"
      >
        <textarea
          class="core-input"
          name="content"
          rows="5"
          required
          core-auto-rows
          core-auto-focus
          [attr.aria-label]="'core.comments.comment' | translate"
          [placeholder]="'core.comments.comment' | translate"
          [(ngModel)]="form.value.content"
        ></textarea>
      </form>
    </ion-content>`,
})
export class CoreCommentsAddPage {
  private readonly params = inject(CoreNavParams<'CoreCommentsAddPage'>).data;

  private readonly comments = inject(CoreCommentsProvider);

  readonly form: CoreForm<CoreCommentsWork, CoreCommentsAnswer> = new CoreForm<CoreCommentsWork, CoreCommentsAnswer>({
    offline: inject(CoreCommentsOfflineProvider),
    value: { ...this.getArea(), content: this.params.content ?? '' },
    localId: this.params.localId,
    check: ({ content }) => ({ content: !content.trim() && 'core.required' }),
    saved: (answer) => this.form.close({ comments: answer?.comment }),
    canStillSave: async ({ siteId, preSets }) =>
      (await this.comments.getComments(this.getArea(), 0, undefined, siteId, preSets)).canPost,
  });

  private getArea(): CoreCommentsArea {
    const { contextLevel, instanceId, componentName, itemId, area } = this.params;

    return areaOf(contextLevel, instanceId, componentName, itemId, area);
  }
}
