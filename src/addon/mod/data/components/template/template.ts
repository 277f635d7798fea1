import { NgTemplateOutlet } from '@angular/common';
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
import { CoreWrittenComponent } from '@core/compile/components/written/written';
import type { CoreWrittenTemplate } from '@core/compile/written-template';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModDataFormRecord, AddonModDataMode } from '../../fields/field-base';
import { AddonModDataProvider } from '../../providers/data';
import { AddonModDataFieldsDelegate } from '../../providers/fields-delegate';
import {
  ACTIONS,
  AddonModDataHelperProvider,
  type AddonModDataShownEntry,
  nameInTemplate,
} from '../../providers/helper';
import type { AddonModDataItem } from '../../providers/offline';
import type { AddonModDataDatabaseRecord, AddonModDataFieldRecord } from '../../server';
import { AddonModDataComponentsModule } from '../components.module';

/** Shows entries, a form or a search in the way that the activity's teachers have written for them. */
@Component({
  selector: 'addon-mod-data-template',
  imports: [
    AddonModDataComponentsModule,
    CoreComponentsModule,
    CorePipesModule,
    CoreWrittenComponent,
    NgTemplateOutlet,
  ],
  templateUrl: 'template.html',
  styleUrl: 'template.scss',
  // What teachers have written isn't part of this component's own template.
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

  protected readonly component = AddonModDataProvider.COMPONENT;
  protected template!: CoreWrittenTemplate;
  protected fieldsByName = new Map<string, AddonModDataFieldRecord>();
  /** Says of an entry what only waits. */
  private showsTime = false;
  /** What the template was made of. */
  private source = '';

  private readonly delegate = inject(AddonModDataFieldsDelegate);
  private readonly getNav = injectPageNav();
  private readonly helper = inject(AddonModDataHelperProvider);

  ngOnChanges({ database, fields }: SimpleChanges): void {
    if (!database && !fields) {
      return;
    }
    this.fieldsByName = new Map(this.fields.map((field) => [nameInTemplate(field), field]));
    const { listtemplate, listtemplateheader, listtemplatefooter, singletemplate, addtemplate, asearchtemplate } =
      this.database;
    const source = JSON.stringify([
      [listtemplate, listtemplateheader, listtemplatefooter, singletemplate, addtemplate, asearchtemplate],
      this.fields.map(({ id, name }) => [id, name]),
    ]);
    // What somebody is doing in the elements of the same template goes on.
    if (source !== this.source) {
      this.source = source;
      this.template = this.helper.getTemplate(this.mode, this.database, this.fields);
      this.showsTime = ['##timeadded##', '##timemodified##'].some((name) => this.template.shownNames.has(name));
    }
  }

  protected get isForm(): boolean {
    return this.mode === 'edit' || this.mode === 'search';
  }

  protected isOffered(name: string, entry?: AddonModDataShownEntry): boolean {
    return !this.isForm && !!entry && ACTIONS[name](entry, this.canApprove && this.database.approval);
  }

  /** What of it the site doesn't know yet, or won't take. */
  protected statesOf({ items }: AddonModDataShownEntry): AddonModDataItem[] {
    return items.filter(({ problem }) => problem || !this.showsTime);
  }

  protected readonly textOf = (name: string, entry?: AddonModDataShownEntry): string => {
    const field = this.fieldsByName.get(name);

    return field && entry ? this.delegate.getText(field, entry.contents[field.id]) : '';
  };

  /** What the site won't take is changed in the form in which it was written. */
  protected edit({ localId, work }: AddonModDataItem): void {
    const { id: instance, coursemodule: id, name, course: courseId } = this.database;
    const module = this.module ?? ({ id, instance, name } as CoreCourseModuleRecord);
    void this.getNav()?.push('AddonModDataEditPage', { module, courseId, entryId: work.entryid || localId });
  }
}
