import {
  Component,
  EventEmitter,
  Injector,
  Input,
  type OnChanges,
  type OnInit,
  Output,
  type SimpleChanges,
  type Type,
  inject,
} from '@angular/core';

import { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';

import type { AddonModDataFieldPluginData, AddonModDataFormRecord, AddonModDataMode } from '../../fields/field-base';
import { AddonModDataFieldsDelegate } from '../../providers/fields-delegate';
import type { AddonModDataContentRecord, AddonModDataDatabaseRecord, AddonModDataFieldRecord } from '../../server';

/** Stands for a field in a template, and shows the component of its kind. */
@Component({
  selector: 'addon-mod-data-field-plugin',
  imports: [CoreDynamicComponent],
  template: `<core-dynamic-component [component]="fieldComponent" [data]="data" />`,
})
export class AddonModDataFieldPluginComponent implements OnChanges, OnInit {
  @Input() mode!: AddonModDataMode;
  @Input() field?: AddonModDataFieldRecord;
  @Input() value?: AddonModDataContentRecord;
  @Input() database!: AddonModDataDatabaseRecord;
  @Input() form?: AddonModDataFormRecord;
  @Output() readonly gotoEntry = new EventEmitter<number>();

  protected fieldComponent?: Type<unknown>;
  protected data?: AddonModDataFieldPluginData & Record<string, unknown>;

  private readonly delegate = inject(AddonModDataFieldsDelegate);
  private readonly injector = inject(Injector);

  async ngOnInit(): Promise<void> {
    // Without its kind the field's place stays empty.
    const component =
      this.field && (await this.delegate.getComponentForField(this.injector, this.field).catch(() => undefined));
    if (component) {
      const { mode, value, database, gotoEntry, form } = this;
      this.data = { mode, field: this.field!, value, database, gotoEntry, form };
      this.fieldComponent = component;
    }
  }

  ngOnChanges({ field, value }: SimpleChanges): void {
    if (field && this.data) {
      // It may offer other choices by now, or be of another kind.
      void this.ngOnInit();
    }
    if (value && this.data && (this.mode === 'show' || this.mode === 'list')) {
      this.data.value = this.value;
    }
  }
}
