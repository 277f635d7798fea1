/*
 * Shows one level of a folder and opens its subfolders as further pages. The loader fetches the
 * whole folder whatever the level, and the provider then picks the entries that lie directly under
 * `path`. Opening a subfolder pushes the same page with a longer path, and with the subfolder in
 * the place of the module. As a subfolder keeps the id of its folder, loading and invalidating
 * work alike on every level.
 */
import { Component, Input, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreCourseActivityPageParams } from '@core/course/classes/activity';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';

import { type AddonModFolderEntry, AddonModFolderProvider, type AddonModFolderSubfolder } from '../../providers/folder';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModFolderIndexPage: CoreCourseActivityPageParams & {
      /** Of the subfolder to show; the whole folder without one. */
      path?: string;
    };
  }
}

/** One level of a folder. */
@Component({
  selector: 'addon-mod-folder-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'index.html',
})
export class AddonModFolderIndexComponent extends CoreCourseResourceIndexBaseComponent<CoreCourseModuleRecord> {
  /** Of the level to show. */
  @Input() path?: string;

  readonly component = AddonModFolderProvider.COMPONENT;
  /**
   * Filled whenever the loader shows a folder, and empty until then.
   */
  contents: AddonModFolderEntry[] = [];

  /** All subfolders have the folder's id. */
  protected readonly pathOf = (entry: AddonModFolderEntry): string =>
    `${entry.filepath}${'filename' in entry ? entry.filename : ''}`;
  private readonly folders = inject(AddonModFolderProvider);

  readonly content = new CoreLoader<CoreCourseModuleRecord>({
    fetch: ({ siteId, preSets }) => this.folders.getFolder(this.module.id, this.courseId, siteId, preSets),
    invalidate: (siteId) => this.folders.invalidateFolder(this.module.id, siteId),
    onShown: (folder) => {
      // Without a path the provider takes "/", the top level.
      this.contents = this.folders.getEntries(folder, this.path);
      // The record is that of the whole folder, so its description would otherwise be repeated on
      // every level.
      this.description = (!this.path && folder.description) || '';
      // A subfolder's page keeps the module it was opened with: the loaded record describes the
      // whole folder, not the level on show.
      if (!this.path) {
        this.dataRetrieved.emit(folder);
      }
    },
    errorMessage: 'core.course.erroropenmodule',
  });

  /**
   * Narrows an entry to a subfolder, or gives undefined for a file. The value of `type` is
   * compared too, so having the key is not enough.
   */
  protected asFolder(entry: AddonModFolderEntry): AddonModFolderSubfolder | undefined {
    return 'type' in entry && entry.type === 'folder' ? entry : undefined;
  }

  /**
   * From the top level "Maps" opens with "/Maps/", and "Old maps" in there with "/Maps/Old maps/".
   * Without a controller nothing happens.
   */
  protected open(folder: AddonModFolderSubfolder): void {
    void this.navCtrl?.push('AddonModFolderIndexPage', {
      path: folder.filepath,
      courseId: this.courseId,
      module: folder,
    });
  }
}
