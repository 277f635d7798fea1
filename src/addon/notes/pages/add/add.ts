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
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonNotesProvider } from '../../providers/notes';
import { AddonNotesOfflineProvider, type AddonNotesWork } from '../../providers/offline';
import type { AddonNotesType } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonNotesAddPage: {
      userId: number;
      courseId: number;
      type?: AddonNotesType;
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
      <form
        class="core-form core-narrow core-padding"
        [coreForm]="form"
        [saveText]="'addon.notes.addnewnote' | translate"
      >
        <label>
          {{ 'addon.notes.publishstate' | translate }}
          <select class="core-input" name="type" [(ngModel)]="form.value.publishstate">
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
          [(ngModel)]="form.value.text"
        ></textarea>
      </form>
    </ion-content>`,
})
export class AddonNotesAddPage {
  private readonly modal = inject(CoreModalRef);
  private readonly notes = inject(AddonNotesProvider);
  private readonly params = inject(CoreNavParams<'AddonNotesAddPage'>).data;

  readonly form = new CoreForm<AddonNotesWork>({
    offline: inject(AddonNotesOfflineProvider),
    value: {
      courseid: this.params.courseId,
      userid: this.params.userId,
      publishstate: this.params.type || 'personal',
      text: '',
    },
    about: [this.params.courseId, this.params.userId],
    localId: this.params.localId,
    check: ({ text }) => ({ text: !text.trim() && 'core.required' }),
    saved: () => this.closeModal(true),
    // Who may read notes may write some.
    canStillSave: async ({ work: { courseid, userid, publishstate }, siteId, preSets }) =>
      !!(await this.notes.getNotes(courseid, publishstate, userid, siteId, preSets)),
  });

  closeModal(sent = false): void {
    void this.modal.dismiss({ type: this.form.value.publishstate, sent });
  }
}
