import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreAttachment } from '@classes/attachment';
import { isSame } from '@classes/versions';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { untilKeysRest } from '@providers/utils/typing';

import { AddonModDataComponentsModule } from '../../components/components.module';
import { AddonModDataTemplateComponent } from '../../components/template/template';
import type { AddonModDataFormRecord } from '../../fields/field-base';
import { controlOf } from '../../fields/handlers';
import { AddonModDataProvider, NO_SEARCH } from '../../providers/data';
import { AddonModDataFieldsDelegate } from '../../providers/fields-delegate';
import { AddonModDataHelperProvider } from '../../providers/helper';
import { AddonModDataOfflineProvider, type AddonModDataWork } from '../../providers/offline';
import type {
  AddonModDataContentRecord,
  AddonModDataDatabaseRecord,
  AddonModDataEntryRecord,
  AddonModDataFieldRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModDataEditPage: {
      module: CoreCourseModuleRecord;
      courseId: number;
      /** Nothing for a new one; below 0 for one that the site doesn't have yet. */
      entryId?: number;
      group?: number;
      localId?: number;
    };
  }
}

interface Content {
  data: AddonModDataDatabaseRecord;
  fieldsArray: AddonModDataFieldRecord[];
  groupInfo: CoreGroupInfoRecord;
  entry?: AddonModDataEntryRecord;
  entryId: number;
}

/** Where somebody writes an entry. */
@Component({
  selector: 'page-addon-mod-data-edit',
  imports: [
    AddonModDataComponentsModule,
    AddonModDataTemplateComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'edit.html',
})
export class AddonModDataEditPage {
  readonly params = inject(CoreNavParams<'AddonModDataEditPage'>).data;

  private readonly databases = inject(AddonModDataProvider);
  private readonly delegate = inject(AddonModDataFieldsDelegate);
  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModDataHelperProvider);
  private readonly offline = inject(AddonModDataOfflineProvider);

  readonly editForm: CoreForm<AddonModDataWork> = new CoreForm<AddonModDataWork>({
    offline: this.offline,
    asksBeforeLeaving: true,
    check: ({ values }) => {
      const { data, fieldsArray } = this.content.value!;
      const shown = this.helper.getShownFields(data, fieldsArray);

      return this.delegate.getProblems(shown, values, (list) => this.editForm.filesOf(list));
    },
    describe: (path, theirs) => this.describe(path, theirs),
    canStillSave: async ({ work: { databaseid, entryid }, siteId, preSets }) => {
      const { module, courseId, group = 0 } = this.params;
      // The list that the user comes from is on the device. That of the entry's own group may not be.
      const { groupInfo } = this.content.value ?? {};
      const groupId = groupInfo ? this.groups.validateGroupId(group, groupInfo) : group;
      // Teachers go on after the end, also without a connection.
      const orStored = { ...preSets, emergencyCache: true };
      const [data, fieldsArray, known, list] = await Promise.all([
        this.databases.getDatabase(courseId, module.id, siteId, orStored),
        this.databases.getFields(databaseid, siteId, orStored),
        entryid ? this.databases.getEntry(entryid, 0, siteId, orStored) : undefined,
        this.databases.getEntries(databaseid, groupId, NO_SEARCH, siteId, orStored),
      ]);
      // Another field draws the form anew, which would take the rest of a word that is being typed.
      await untilKeysRest();
      const { value } = this.content;
      if (value && this.editForm.isOpen) {
        // The site may have refused the entry for a field that was added while it was written.
        await this.begin(Object.assign(value, { data, fieldsArray, entry: known?.entry }), this.editForm.isLocked);
      }

      return !this.helper.hasClosedSince(list, data) && (known ? known.entry.canmanageentry : list.access.canaddentry);
    },
  });

  /** Found out once: what is sent while its form is open goes on under the same id. */
  private readonly entryId = this.offline.getFormId(this.params.module.instance, this.params.entryId ?? 0);

  readonly content = new CoreLoader<Content>({
    fetch: async ({ siteId, preSets }) => {
      const { module, courseId } = this.params;
      const entryId = await this.entryId;
      // How old the entry is doesn't depend on the rest.
      const rest = { ...preSets, onStored: undefined };
      const [data, fieldsArray, groupInfo, answer] = await Promise.all([
        this.databases.getDatabase(courseId, module.id, siteId, rest),
        this.databases.getFields(module.instance, siteId, rest),
        this.groups.getActivityGroupInfo(module.id, siteId, rest),
        entryId > 0 ? this.databases.getEntry(entryId, 0, siteId, preSets) : undefined,
      ]);

      return { data, fieldsArray, groupInfo, entry: answer?.entry, entryId };
    },
    onShown: (content) => void this.begin(content),
    hasUnsaved: () => this.editForm.isInUse,
    errorMessage: 'addon.mod_data.errorloadingentry',
  });

  /** What the fields of the template change. */
  protected readonly fields: AddonModDataFormRecord = formOf(this.editForm);
  /** What was written in fields that were removed since, or are of another kind now. */
  protected gone: { field: AddonModDataFieldRecord; content?: AddonModDataContentRecord }[] = [];
  /** The fields that the form had so far, and what the site had in them. */
  private known: Pick<Content, 'entry' | 'fieldsArray'> = { fieldsArray: [] };

  constructor() {
    void this.content.load();
  }

  private async begin({ data, fieldsArray, groupInfo, entry, entryId }: Content, isLocked?: boolean): Promise<void> {
    const { group = 0, localId = entryId < 0 ? entryId : undefined } = this.params;
    this.followFields(fieldsArray, entry);
    const files = this.delegate.getFileLists(fieldsArray);
    const filesOf = (list: string): CoreAttachment[] =>
      fieldsArray.flatMap((field) => (controlOf(field) === list ? (entry?.contents[field.id]?.files ?? []) : []));
    await this.editForm.begin({
      value: {
        databaseid: data.id,
        cmid: data.coursemodule,
        action: entry ? 'edit' : 'add',
        entryid: entry?.id ?? 0,
        groupid: entry?.groupid ?? this.groups.validateGroupId(group, groupInfo),
        name: data.name,
        values: this.delegate.getValues(fieldsArray, entry?.contents),
        files,
      },
      files: Object.fromEntries(files.map((list) => [list, filesOf(list)])),
      askedAt: entry && this.content.askedAt,
      localId,
      isLocked,
      until: data.timeavailableto,
    });
    if (!entry && !localId) {
      // The form may have opened with a stored answer, and the user may be in another group by now.
      const { value } = this.editForm;
      value.groupid = this.groups.validateGroupId(value.groupid, this.content.value!.groupInfo);
    }
  }

  /** Keeps in view what the user has written in fields that the site doesn't have any more. */
  private followFields(fields: AddonModDataFieldRecord[], entry?: AddonModDataEntryRecord): void {
    const { delegate, editForm, known } = this;
    const { values } = editForm.value;
    const isGone = (field: AddonModDataFieldRecord): boolean =>
      !fields.some(({ id, type }) => id === field.id && type === field.type);
    const lost = known.fieldsArray.filter(isGone);
    this.known = { fieldsArray: fields, entry };
    const files = lost.map(controlOf).flatMap((field) => editForm.filesOf(field).map((file) => ({ ...file, field })));
    const isOwn = (field: AddonModDataFieldRecord): boolean =>
      files.some((file) => file.name && file.field === controlOf(field)) ||
      Object.entries(delegate.getValues([field], known.entry?.contents)).some(
        ([control, before]) => !isSame(values[control], before),
      );
    const written = delegate.getContents(lost, values, files, 0);
    this.gone = [...this.gone, ...lost.filter(isOwn).map((field) => ({ field, content: written[field.id] }))].filter(
      ({ field, content }) => isGone(field) && !!(content?.content || content?.content1 || content?.files?.length),
    );
    // Another kind of field may take it over, in a form of its own.
    const changed = fields.filter(({ id }) => lost.some((field) => field.id === id));
    if (changed.length) {
      Object.assign(values, delegate.getValues(changed, written));
    }
  }

  /** What somebody else has chosen meanwhile, as this user would read it. */
  private describe(path: string, theirs: unknown): string | undefined {
    const { fieldsArray, groupInfo } = this.content.value!;
    const field = fieldsArray.find((candidate) => path === `values.${controlOf(candidate)}`);

    return path === 'groupid'
      ? groupInfo.groups.find(({ id }) => id === theirs)?.name
      : field && this.delegate.getText(field, { content: Array.isArray(theirs) ? theirs.join('\n') : String(theirs) });
  }
}

function formOf(form: CoreForm<AddonModDataWork>): AddonModDataFormRecord {
  return {
    get values() {
      return form.value.values;
    },
    filesOf: (list) => form.filesOf(list),
  };
}
