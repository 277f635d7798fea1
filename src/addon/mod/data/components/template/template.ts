import {
  Component,
  EventEmitter,
  Input,
  type OnChanges,
  Output,
  type SimpleChanges,
  ViewEncapsulation,
  inject,
} from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCompileHtmlComponent } from '@core/compile/components/compile-html/compile-html';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { injectPageNav } from '@directives/page-nav';
import { CoreTranslateProvider } from '@providers/translate';

import type { AddonModDataFormRecord, AddonModDataMode } from '../../fields/field-base';
import { AddonModDataFieldsDelegate } from '../../providers/fields-delegate';
import { AddonModDataHelperProvider, type AddonModDataShownEntry } from '../../providers/helper';
import type { AddonModDataItem } from '../../providers/offline';
import type { AddonModDataContentRecord, AddonModDataDatabaseRecord, AddonModDataFieldRecord } from '../../server';

/** Shows entries, a form or a search in the way that the activity's teachers have written for them. */
@Component({
  selector: 'addon-mod-data-template',
  imports: [CoreCompileHtmlComponent, CoreComponentsModule],
  template: `@if (mode !== 'search') {
      <core-style [css]="database.csstemplate" [prefix]="'.addon-data-entries-' + database.id" />
    }
    @if (extraImports) {
      <core-compile-html
        [text]="text"
        [jsData]="jsData"
        [extraImports]="extraImports"
        (compiling)="compiling.emit($event)"
      />
    }`,
  styleUrl: 'template.scss',
  // What is compiled isn't part of this component's own template.
  encapsulation: ViewEncapsulation.None,
})
export class AddonModDataTemplateComponent implements OnChanges {
  @Input({ required: true }) mode!: AddonModDataMode;
  @Input({ required: true }) database!: AddonModDataDatabaseRecord;
  @Input({ required: true }) fields!: AddonModDataFieldRecord[];
  @Input() entries: AddonModDataShownEntry[] = [];
  @Input() form?: AddonModDataFormRecord;
  @Input() module?: CoreCourseModuleRecord;
  @Input() group = 0;
  @Input() canApprove = false;
  /** The user has tapped something that leads to an entry. */
  @Output() readonly gotoEntry = new EventEmitter<number>();
  @Output() readonly compiling = new EventEmitter<boolean>();

  protected text = '';
  protected jsData: Record<string, unknown> = {};
  protected extraImports?: readonly unknown[];

  private readonly delegate = inject(AddonModDataFieldsDelegate);
  private readonly getNav = injectPageNav();
  private readonly helper = inject(AddonModDataHelperProvider);
  private readonly translate = inject(CoreTranslateProvider);

  constructor() {
    // The list holds a screen that shows this component.
    void import('../components.module').then((m) => (this.extraImports = m.AddonModDataComponentsModule));
  }

  ngOnChanges({ database, fields }: SimpleChanges): void {
    if (database || fields) {
      this.text = this.helper.getTemplate(this.mode, this.database, this.fields);
    }
    const { entries, form, module, group, canApprove } = this;
    this.jsData = {
      database: this.database,
      fields: Object.fromEntries(this.fields.map((field) => [field.id, field])),
      entries,
      entry: entries[0],
      form,
      module,
      group,
      canApprove,
      gotoEntry: this.open,
      edit: this.edit,
      textOf: this.textOf,
      showsTime: /action="time(added|modified)"/.test(this.text),
      hasProblem: ({ problem }: AddonModDataItem): boolean => !!problem,
      deletedText: this.translate.instant('addon.mod_data.deletednotsent'),
    };
  }

  private readonly open = (entryId: number): void => this.gotoEntry.emit(entryId);
  /** What the site won't take is changed in the form in which it was written. */
  private readonly edit = ({ localId, work }: AddonModDataItem): void => {
    const { id: instance, coursemodule: id, name, course: courseId } = this.database;
    const module = this.module ?? ({ id, instance, name } as CoreCourseModuleRecord);
    void this.getNav()?.push('AddonModDataEditPage', { module, courseId, entryId: work.entryid || localId });
  };
  private readonly textOf = (field: AddonModDataFieldRecord, content?: AddonModDataContentRecord): string =>
    this.delegate.getText(field, content);
}
