import { Directive, type EventEmitter, Input } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';

import type { AddonModDataContentRecord, AddonModDataDatabaseRecord, AddonModDataFieldRecord } from '../server';
import { type AddonModDataValues, controlOf } from './handlers';

/** Where a field stands: in a list of entries, in an entry that is shown alone, in the form of one, or in a search. */
export type AddonModDataMode = 'edit' | 'list' | 'search' | 'show';

/** The fields' side of a form. */
export interface AddonModDataFormRecord {
  values: AddonModDataValues;
  /** Only in the form of an entry. */
  filesOf?(list: string): CoreAttachment[];
}

/** What each kind of field gets. */
export interface AddonModDataFieldPluginData {
  mode: AddonModDataMode;
  field: AddonModDataFieldRecord;
  value?: AddonModDataContentRecord;
  database: AddonModDataDatabaseRecord;
  /** Takes the id of an entry that is to be opened. */
  gotoEntry: EventEmitter<number>;
  form?: AddonModDataFormRecord;
}

/** Base of the kinds. In a list and alone they show what is entered, in a form and in a search they have controls. */
@Directive()
export abstract class AddonModDataFieldBaseComponent {
  @Input() mode!: AddonModDataMode;
  @Input() field!: AddonModDataFieldRecord;
  @Input() value?: AddonModDataContentRecord;
  @Input() database!: AddonModDataDatabaseRecord;
  @Input() gotoEntry!: EventEmitter<number>;
  @Input() form?: AddonModDataFormRecord;

  isShowOrListMode(): boolean {
    return this.mode === 'show' || this.mode === 'list';
  }

  protected get control(): string {
    return controlOf(this.field);
  }

  protected get values(): AddonModDataValues {
    return this.form!.values;
  }

  protected get isRequired(): boolean {
    return this.mode === 'edit' && this.field.required;
  }
}
