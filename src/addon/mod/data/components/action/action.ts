import { NgTemplateOutlet } from '@angular/common';
import { Component, Input, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCommentsComponentsModule } from '.@core/comments/components/components.module';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreTagComponentsModule } from '.@core/tag/components/components.module';
import { CoreTagProvider } from '@core/tag/providers/tag';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import type { AddonModDataMode } from '../../fields/field-base';
import { AddonModDataProvider } from '../../providers/data';
import { AddonModDataHelperProvider, type AddonModDataShownEntry } from '../../providers/helper';
import { AddonModDataOfflineProvider } from '../../providers/offline';
import type { AddonModDataDatabaseRecord } from '../../server';

/** What a template can say of an entry, besides its fields, and let the user do with it. */
@Component({
  selector: 'addon-mod-data-action',
  imports: [
    CoreCommentsComponentsModule,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreTagComponentsModule,
    CoreUserComponentsModule,
    NgTemplateOutlet,
  ],
  templateUrl: 'action.html',
  styleUrl: 'action.scss',
})
export class AddonModDataActionComponent {
  @Input() mode!: AddonModDataMode;
  @Input() action = '';
  @Input() entry!: AddonModDataShownEntry;
  @Input() database!: AddonModDataDatabaseRecord;
  @Input() module?: CoreCourseModuleRecord;
  /** In which the single entry begins to turn the pages. */
  @Input() group = 0;

  readonly tagsEnabled = inject(CoreTagProvider).areTagsAvailableInSite();

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly getNav = injectPageNav();
  private readonly helper = inject(AddonModDataHelperProvider);
  private readonly links = inject(CoreContentLinksHelperProvider);
  private readonly offline = inject(AddonModDataOfflineProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private readonly buttons: Record<string, { icon: string; title: string; press(): unknown }> = {
    more: { icon: 'search', title: 'addon.mod_data.more', press: () => this.viewEntry() },
    edit: { icon: 'cog', title: 'core.edit', press: () => this.editEntry() },
    delete: { icon: 'trash', title: 'core.delete', press: () => this.deleteEntry() },
    restore: { icon: 'undo', title: 'core.restore', press: () => this.undoDelete() },
    approve: { icon: 'thumbs-up', title: 'addon.mod_data.approve', press: () => this.approveEntry() },
    disapprove: { icon: 'thumbs-down', title: 'addon.mod_data.disapprove', press: () => this.disapproveEntry() },
  };

  /** Nothing for what only says something of the entry. */
  protected get button(): AddonModDataActionComponent['buttons'][string] | undefined {
    return this.buttons[this.action === 'delete' && this.entry.deleted ? 'restore' : this.action];
  }

  /** An entry that was opened by its address comes without. */
  private get place(): CoreCourseModuleRecord {
    const { id: instance, coursemodule: id, name } = this.database;

    return this.module ?? ({ id, instance, name } as CoreCourseModuleRecord);
  }

  viewEntry(): void {
    const { group, place: module, database, entry } = this;
    void this.links.goInSite(this.getNav(), 'AddonModDataEntryPage', {
      courseId: database.course,
      module,
      entryId: entry.id,
      group,
    });
  }

  editEntry(): void {
    const { place: module, database, entry } = this;
    void this.links.goInSite(this.getNav(), 'AddonModDataEditPage', {
      courseId: database.course,
      module,
      entryId: entry.id,
    });
  }

  deleteEntry(): void {
    void this.helper.showDeleteEntryModal(this.database.id, this.entry.id, this.database.course);
  }

  approveEntry(): void {
    void this.helper.approveOrDisapproveEntry(this.database.id, this.entry.id, true, this.database.course);
  }

  disapproveEntry(): void {
    void this.helper.approveOrDisapproveEntry(this.database.id, this.entry.id, false, this.database.course);
  }

  /** The site may have deleted it in the meantime. */
  async undoDelete(): Promise<void> {
    const { id: dataId } = this.database;
    const { id: entryId } = this.entry;
    if (!(await this.offline.deleteEntry(dataId, entryId, 'delete', this.siteId).catch(() => false))) {
      this.domUtils.showErrorModal('addon.mod_data.entrygone', true);
    }
    this.events.trigger(AddonModDataProvider.ENTRY_CHANGED, { dataId, entryId }, this.siteId);
  }
}
