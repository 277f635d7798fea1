import { Component, type DoCheck, type OnInit, inject } from '@angular/core';
import { FormControl, FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreAttachment } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreFormDraft } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFileUploaderProvider } from '@providers/fileuploader';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { toPlainText } from '@providers/utils/html';

import { AddonModForumPostFieldsComponent } from '../../components/post-fields/post-fields';
import { AddonModForumHelperProvider } from '../../providers/helper';
import type { AddonModForumPostRecord, AddonModForumRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModForumEditPostPage: {
      post: AddonModForumPostRecord;
      component: string;
      componentId?: number;
      forum: Partial<AddonModForumRecord>;
      /** What the user has made of it already, and could not be stored. */
      edited?: AddonModForumEditedPost;
    };
  }
}

/** What the user has made of a post. The subject is what was typed, and no markup. */
export interface AddonModForumEditedPost {
  id: number;
  subject: string;
  message: string | null;
  files: CoreAttachment[];
}

/** Where the user changes a post that the site has. Gives back the `AddonModForumEditedPost`, for the opener to send. */
@Component({
  selector: 'addon-mod-forum-edit-post',
  imports: [
    AddonModForumPostFieldsComponent,
    CoreComponentsModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ 'addon.mod_forum.yourreply' | translate }}</ion-title>
        <core-close-button slot="end" (click)="closeModal()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <form class="core-form core-readable core-padding" (submit)="reply($event)">
        <addon-mod-forum-post-fields
          [data]="replyData"
          [control]="messageControl"
          [name]="'mod_forum_reply_' + replyData.id"
          [component]="component"
          [componentId]="componentId"
          [forum]="forum"
          [(advanced)]="advanced"
        />
        <div class="addon-mod-forum-buttons">
          <button type="button" class="core-text-button" (click)="closeModal()">{{ 'core.cancel' | translate }}</button>
          <button type="submit" class="core-button" [disabled]="replyData.subject === '' || replyData.message === null">
            {{ 'core.savechanges' | translate }}
          </button>
        </div>
      </form>
    </ion-content>`,
  styleUrl: '../../components/form.scss',
})
export class AddonModForumEditPostPage implements DoCheck, OnInit {
  private readonly params = inject(CoreNavParams<'AddonModForumEditPostPage'>).data;
  readonly component = this.params.component;
  readonly componentId = this.params.componentId;
  readonly forum = this.params.forum;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly draft = new CoreFormDraft<string>();
  private readonly helper = inject(AddonModForumHelperProvider);
  private readonly modal = inject(CoreModalRef);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);

  private readonly originalData = this.readPost();
  readonly replyData = this.params.edited ?? { ...this.originalData, files: [...this.originalData.files] };
  readonly messageControl = new FormControl<string | null>(this.replyData.message);
  advanced = this.replyData.files.length > 0;

  /** The subject as it was kept last. */
  private kept = this.replyData.subject;
  private forceLeave = false;

  async ngOnInit(): Promise<void> {
    this.replyData.subject = (await this.draft.read()) ?? this.replyData.subject;
  }

  /** The message and the files are kept by their own parts of the form. */
  ngDoCheck(): void {
    const { subject } = this.replyData;
    if (subject !== this.kept) {
      this.kept = subject;
      this.draft.set(subject === this.originalData.subject ? undefined : subject);
    }
  }

  async ionViewCanLeave(): Promise<boolean> {
    if (!this.forceLeave) {
      if (this.helper.hasPostDataChanged(this.replyData, this.originalData)) {
        await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
      }
      this.uploader.clearTmpFiles(this.replyData.files);
    }

    return true;
  }

  closeModal(data?: AddonModForumEditedPost): void {
    void this.modal.dismiss(data);
  }

  reply(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    if (this.helper.isComplete(this.replyData)) {
      this.forceLeave = true;
      this.closeModal(this.replyData);
    }
  }

  /** The site's filters have changed what is read. Their work must not get into the post. */
  private readPost(): AddonModForumEditedPost {
    const { id, subject, message, written, attachments = [] } = this.params.post;

    return {
      id: id!,
      subject: toPlainText(subject),
      message: written ?? message,
      files: attachments,
    };
  }
}
