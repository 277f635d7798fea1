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

import { AddonNotesProvider } from '../../providers/notes';
import type { AddonNotesType } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonNotesAddPage: {
      userId: number;
      courseId: number;
      type?: AddonNotesType;
      /** What stands in the field at first. */
      text?: string;
      /** Of the waiting note that is changed. */
      localId?: number;
    };
  }
}

/** Where the user writes a note. Gives back its `type`, and `sent` when there is one. */
@Component({
  selector: 'page-addon-notes-add',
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
        <ion-title>{{ 'addon.notes.addnewnote' | translate }}</ion-title>
        <core-close-button slot="end" (click)="closeModal()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <form class="core-form core-narrow core-padding" (submit)="addNote($event)">
        <label>
          {{ 'addon.notes.publishstate' | translate }}
          <select class="core-input" name="type" [(ngModel)]="type" (ngModelChange)="keep()">
            <option value="personal">{{ 'addon.notes.personalnotes' | translate }}</option>
            <option value="course">{{ 'addon.notes.coursenotes' | translate }}</option>
            <option value="site">{{ 'addon.notes.sitenotes' | translate }}</option>
          </select>
        </label>
        <textarea
          class="core-input"
          name="text"
          rows="5"
          required
          core-auto-rows
          core-auto-focus
          [attr.aria-label]="'addon.notes.note' | translate"
          [placeholder]="'addon.notes.note' | translate"
          [(ngModel)]="text"
          (ngModelChange)="keep()"
        ></textarea>
        <button type="submit" class="core-button" [disabled]="processing || text.length < 2">
          {{ 'addon.notes.addnewnote' | translate }}
        </button>
      </form>
    </ion-content>`,
})
export class AddonNotesAddPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonNotesAddPage'>).data;
  type: AddonNotesType = this.params.type || 'personal';
  text = this.params.text ?? '';
  processing = false;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly draft = new CoreFormDraft<Pick<AddonNotesAddPage, 'text' | 'type'>>(['text', 'type']);
  private readonly modal = inject(CoreModalRef);
  private readonly notes = inject(AddonNotesProvider);

  async ngOnInit(): Promise<void> {
    Object.assign(this, await this.draft.read());
  }

  /** Who may read it belongs to what is written. */
  keep(): void {
    const { text, type } = this;
    this.draft.set({ text, type });
  }

  async addNote(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    this.app.closeKeyboard();
    const { userId, courseId, localId } = this.params;
    const sending = this.domUtils.showModalLoading('core.sending', true);
    this.processing = true;

    try {
      const isSent = await this.notes.addNote(userId, courseId, this.type, this.text, localId);
      const message = isSent ? 'addon.notes.eventnotecreated' : 'core.datastoredoffline';
      void this.modal
        .dismiss({ type: this.type, sent: true })
        .finally(() => this.domUtils.showToast(message, true, 3000));
    } catch (error) {
      this.domUtils.showErrorModal(error);
      this.processing = false;
    } finally {
      sending.dismiss();
    }
  }

  closeModal(): void {
    void this.modal.dismiss({ type: this.type });
  }
}
