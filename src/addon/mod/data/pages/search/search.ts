import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModDataTemplateComponent } from '../../components/template/template';
import type { AddonModDataValues } from '../../fields/handlers';
import type { AddonModDataSearchState } from '../../providers/data';
import { AddonModDataFieldsDelegate } from '../../providers/fields-delegate';
import type { AddonModDataCriterion, AddonModDataDatabaseRecord, AddonModDataFieldRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /** Gives back what the user wants to look for. */
    AddonModDataSearchPage: {
      search: AddonModDataSearchState;
      data: AddonModDataDatabaseRecord;
      fields: AddonModDataFieldRecord[];
    };
  }
}

/** What to look for in a database, and in which order to list what is found. */
@Component({
  selector: 'page-addon-mod-data-search',
  imports: [
    AddonModDataTemplateComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonFooter,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'search.html',
  styleUrl: 'search.scss',
})
export class AddonModDataSearchPage {
  private readonly params = inject(CoreNavParams<'AddonModDataSearchPage'>).data;
  /** The opener keeps its own: nothing has happened when the page is closed. */
  readonly search: AddonModDataSearchState = structuredClone(this.params.search);
  readonly data = this.params.data;
  readonly fieldsArray = this.params.fields;

  private readonly delegate = inject(AddonModDataFieldsDelegate);
  private readonly modal = inject(CoreModalRef);

  /** What stands in the fields of the advanced form. */
  protected readonly searchForm: { values: AddonModDataValues } = {
    values: Object.fromEntries(this.search.advanced.map(({ name, value }) => [name, value])),
  };

  protected readonly sortKeys = [
    ['0', 'addon.mod_data.timeadded'],
    ['-4', 'addon.mod_data.timemodified'],
    ['-1', 'addon.mod_data.authorfirstname'],
    ['-2', 'addon.mod_data.authorlastname'],
    ...(this.data.approval ? [['-3', 'addon.mod_data.approved']] : []),
  ];

  changeAdvanced(advanced: boolean): void {
    this.search.searchingAdvanced = advanced;
  }

  searchEntries(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    const { search } = this;
    if (search.searchingAdvanced) {
      search.advanced = this.getSearchDataFromForm(this.searchForm.values);
      search.searching = search.advanced.length > 0;
    } else {
      search.searching = search.text.length > 0;
    }
    this.closeModal(search);
  }

  getSearchDataFromForm(values: AddonModDataValues): AddonModDataCriterion[] {
    return this.delegate.getSearchData(this.fieldsArray, values);
  }

  closeModal(data?: AddonModDataSearchState): void {
    void this.modal.dismiss(data);
  }

  protected readonly toText = String;
}
