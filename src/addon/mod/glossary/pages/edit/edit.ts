/*
 * Lets the user write a new entry or rewrite one that is still unsent. The form object holds the
 * text and files, checks them and saves them through the offline provider, while the categories
 * are loaded apart from it. Saving goes through a check for duplicate words first and reaches the
 * form only if that finds none. Lookups use the site the form belongs to.
 */
import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { isEmptyMarkup } from '@providers/utils/html';

import { AddonModGlossaryProvider } from '../../providers/glossary';
import {
  type AddonModGlossaryOfflineEntryRecord,
  AddonModGlossaryOfflineProvider,
  type AddonModGlossaryWork,
} from '../../providers/offline';
import type { AddonModGlossaryCategoryRecord, AddonModGlossaryRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModGlossaryEditPage: {
      courseId: number;
      module: CoreCourseModuleRecord;
      glossary: AddonModGlossaryRecord;
      /** An unsent one that is written anew. */
      entry?: AddonModGlossaryOfflineEntryRecord;
    };
  }
}

/** Where the user writes an entry. */
@Component({
  selector: 'page-addon-mod-glossary-edit',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonItem,
    IonList,
    IonSelect,
    IonSelectOption,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  templateUrl: 'edit.html',
})
export class AddonModGlossaryEditPage {
  readonly params = inject(CoreNavParams<'AddonModGlossaryEditPage'>).data;
  readonly glossary = this.params.glossary;
  readonly component = AddonModGlossaryProvider.COMPONENT;

  private readonly app = inject(CoreAppProvider);
  private readonly glossaries = inject(AddonModGlossaryProvider);
  private readonly offline = inject(AddonModGlossaryOfflineProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * Fields are set up in the order they are written, so glossary, offline and params have to stand
   * above this one. The value is what an empty form starts from: haslinks follows the glossary's
   * setting, while the entry's own usedynalink starts switched off.
   */
  readonly form = new CoreForm<AddonModGlossaryWork>({
    offline: this.offline,
    value: {
      glossaryid: this.glossary.id,
      cmid: this.glossary.cmid,
      concept: '',
      definition: '',
      categories: [],
      aliases: '',
      haslinks: !!this.glossary.usedynalink,
      usedynalink: false,
      casesensitive: false,
      fullmatch: false,
    },
    files: [],
    localId: this.params.entry?.localId,
    asksBeforeLeaving: true,
    // The glossary in the parameters may be old by now, so the permission is read from a newly
    // requested one.
    canStillSave: async ({ siteId, preSets }) =>
      (await this.glossaries.getGlossary(this.glossary.cmid, siteId, preSets)).canaddentry,
    // A field yields false if it is fine, otherwise the key of its message. A word of blanks only
    // is trimmed to nothing and counts as missing.
    check: ({ concept, definition }) => ({
      concept: !concept.trim() && 'addon.mod_glossary.fillfields',
      // Pictures say something too.
      definition: isEmptyMarkup(definition) && 'addon.mod_glossary.fillfields',
    }),
  });

  /** Without them the form is there all the same. */
  readonly categories = new CoreLoader<AddonModGlossaryCategoryRecord[]>({
    // A failed request becomes an empty list here, so the loader does not take it for an error.
    fetch: ({ siteId, preSets }) =>
      this.glossaries.getAllCategories(this.glossary.cmid, siteId, preSets).catch(() => []),
    errorMessage: 'core.course.erroropenmodule',
  });

  constructor() {
    void this.categories.load();
  }

  async save(): Promise<void> {
    const { concept } = this.form.value;
    // A blank word skips the search for duplicates and goes on to the form, whose own check
    // reports it.
    if (!this.glossary.allowduplicatedentries && concept.trim() && (await this.isConceptUsed(concept))) {
      const text = this.translate.instant('addon.mod_glossary.errconceptalreadyexists');
      // The message is attached to the word's field, and the return below keeps the entry from
      // being saved. The counter goes up each time, so a second refusal with the same text still
      // makes a difference.
      this.form.problem = { fields: { concept: text } };
      this.form.refusals++;

      return;
    }
    await this.form.save();
  }

  /** Whoever has no connection learns it now, not when the text is sent. Otherwise the site knows better what is left. */
  private async isConceptUsed(concept: string): Promise<boolean> {
    const { siteId } = this.form;
    // ' Osmosis' and 'osmosis ' are the same word here, since blanks at the ends and capitals are
    // dropped on both sides.
    const isSame = (other: string): boolean => other.trim().toLowerCase() === concept.trim().toLowerCase();
    const items = await this.offline.getItems(this.glossary.id, siteId);

    // Unsent entries are compared with or without a connection. The one being rewritten is left
    // out, or it would collide with itself, and refused ones do not block a word. The glossary's
    // known entries are searched only if no unsent one matches and the app is offline.
    return (
      items.some(
        ({ localId, work, isRefused }) => localId !== this.params.entry?.localId && !isRefused && isSame(work.concept),
      ) ||
      (!this.app.isOnline() && (await this.glossaries.isConceptUsed(this.glossary.id, concept, siteId)))
    );
  }
}
