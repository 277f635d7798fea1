/*
 * Puts a folder, or one of its subfolders, on a page of its own with a title and a back button.
 * The page itself loads nothing: it hands module, course and path to the folder component. What
 * that component emits goes to `updateData`, which happens only at the top level, so a subfolder's
 * page keeps the module it was given.
 */
import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreCourseIndexPage, type CoreCourseIndexPageParams } from '@core/course/classes/index-page';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModFolderIndexComponent } from '../../components/index/index';

export interface AddonModFolderIndexPageParams extends CoreCourseIndexPageParams {
  /** Of the subfolder to show; the whole folder without one. */
  path?: string;
}

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModFolderIndexPage: AddonModFolderIndexPageParams;
  }
}

@Component({
  selector: 'page-addon-mod-folder-index',
  imports: [AddonModFolderIndexComponent, CoreDirectivesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>
          <core-format-text
            contextLevel="module"
            [text]="title"
            [contextInstanceId]="module.id"
            [courseId]="courseId"
          />
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <addon-mod-folder-index
        [module]="module"
        [courseId]="courseId"
        [path]="path"
        (dataRetrieved)="updateData($event)"
      />
    </ion-content>`,
})
export class AddonModFolderIndexPage extends CoreCourseIndexPage {
  /**
   * Read once when the page is created. Field initialisers run after the base constructor, so the
   * parameters are there by then. The cast is needed to reach `path`, which this page adds to the
   * base parameters.
   */
  readonly path = (this.navParams as AddonModFolderIndexPageParams).path;
}
