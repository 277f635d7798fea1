import { Component, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreFormDraft } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCommentsProvider } from '../../providers/comments';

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
        <core-close-button slot="end" (click)="closeModal()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <form class="core-form core-narrow core-padding" (submit)="addComment($event)">
        <textarea
          class="core-input"
          name="content"
          rows="5"
          required
          core-auto-rows
          core-auto-focus
          [attr.aria-label]="'core.comments.comment' | translate"
          [placeholder]="'core.comments.comment' | translate"
          [ngModel]="content"
          (ngModelChange)="typed($event)"
        ></textarea>
        <button type="submit" class="core-button" [disabled]="processing || !content">
          {{ 'core.comments.savecomment' | translate }}
        </button>
      </form>
    </ion-content>`,
})
export class CoreCommentsAddPage implements OnInit {
  private readonly params = inject(CoreNavParams<'CoreCommentsAddPage'>).data;
  content = this.params.content ?? '';
  processing = false;

  private readonly app = inject(CoreAppProvider);
  private readonly comments = inject(CoreCommentsProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly draft = new CoreFormDraft<string>();
  private readonly modal = inject(CoreModalRef);

  async ngOnInit(): Promise<void> {
    this.content = (await this.draft.read()) ?? this.content;
  }

  typed(text: string): void {
    this.content = text;
    this.draft.set(text);
  }

  async addComment(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    this.app.closeKeyboard();
    const { contextLevel, instanceId, componentName, itemId, area, localId } = this.params;
    const sending = this.domUtils.showModalLoading('core.sending', true);
    this.processing = true;

    try {
      const comments = await this.comments.addComment(
        this.content,
        contextLevel,
        instanceId,
        componentName,
        itemId,
        area,
        localId,
      );
      const text = comments ? 'core.comments.eventcommentcreated' : 'core.datastoredoffline';
      void this.modal.dismiss({ comments }).finally(() => this.domUtils.showToast(text, true, 3000));
    } catch (error) {
      this.domUtils.showErrorModal(error);
      this.processing = false;
    } finally {
      sending.dismiss();
    }
  }

  closeModal(): void {
    void this.modal.dismiss();
  }
}
