import { Component, inject } from '@angular/core';
import { IonList } from '@ionic/angular/ion-list';

import type { CoreAttachment } from '@classes/attachment';
import { CoreConstants } from '@core/constants';
import { CoreFileProvider } from '@providers/file';
import { CoreSitesProvider } from '@providers/sites';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

@Component({
  selector: 'page-gallery-files',
  imports: [GALLERY_PARTS, GalleryPartComponent, IonList],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Files</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Files of the site">
        <core-file
          component="gallery"
          componentId="1"
          canDelete="true"
          [file]="notes"
          (onDelete)="told = 'Delete notes'"
        />
        <core-file component="gallery" componentId="1" alwaysDownload="true" [file]="picture" />
        <core-file
          canDownload="false"
          showTime="false"
          [file]="{ filename: 'Waits for a connection.docx', filesize: 20480 }"
        />
      </gallery-part>
      <gallery-part name="Files of the device">
        @for (file of stored; track file) {
          <core-local-file
            manage="true"
            overrideClick="true"
            [file]="file"
            (onClick)="told = told + ' Chosen ' + file.name"
            (onRename)="stored = [$event.file]"
            (onDelete)="stored = []"
          />
        }
        <output>{{ told }}</output>
      </gallery-part>
      <gallery-part name="A list with pictures in it">
        <core-files component="gallery" componentId="1" showInline="true" [files]="mixed" />
        <button
          type="button"
          class="core-button"
          (click)="mixed.push({ filename: 'page.html', fileurl: address + 'page.html' })"
        >
          Add to the list
        </button>
      </gallery-part>
      <gallery-part name="States of a download">
        @for (state of states; track state) {
          <core-download-refresh enabled="true" canTrustDownload="true" [status]="state" />
        }
      </gallery-part>
      <gallery-part name="A page in a frame">
        <core-iframe iframeHeight="240" [src]="frame" (loaded)="told = told + ' Loaded'" />
        <button type="button" class="core-button" (click)="frame = frame ? '' : address + 'page.html'">
          Leave or open the page
        </button>
      </gallery-part>
      <gallery-part name="Accounts"><core-site-picker (siteSelected)="told = 'Site ' + $event" /></gallery-part>
      <gallery-part name="Groups">
        <ion-list>
          <core-group-selector
            labelId="gallery-groups"
            [groupInfo]="groupInfo"
            [(selected)]="group"
            (selectedChange)="told = 'Group ' + group"
          />
        </ion-list>
      </gallery-part>
    </ion-content>`,
})
export class GalleryFilesPage {
  protected readonly address = `${inject(CoreSitesProvider).getCurrentSite()!.getURL()}/pluginfile/gallery/`;
  protected readonly notes: CoreAttachment = {
    filename: 'notes.pdf',
    fileurl: `${this.address}notes.pdf`,
    filesize: 230,
    timemodified: 1790000000,
    mimetype: 'application/pdf',
  };
  protected readonly picture: CoreAttachment = {
    filename: 'A leaf with a name so long that it needs more than one line on a phone.svg',
    fileurl: `${this.address}leaf.svg`,
    filesize: 204800,
    timemodified: 1790000000,
  };
  protected readonly mixed: CoreAttachment[] = [this.notes, this.picture];
  protected readonly states = [
    CoreConstants.NOT_DOWNLOADED,
    CoreConstants.DOWNLOADING,
    CoreConstants.DOWNLOADED,
    CoreConstants.OUTDATED,
  ];
  protected readonly groupInfo = {
    groups: [
      { id: 0, name: 'All participants' },
      { id: 21, name: 'Morning group' },
      { id: 22, name: 'Those who could come neither in the morning nor in the evening' },
    ],
    separateGroups: true,
    visibleGroups: false,
  };
  protected group = 0;
  protected frame = `${this.address}page.html`;
  protected stored: CoreAttachment[] = [];
  protected told = '';

  constructor() {
    void inject(CoreFileProvider)
      .writeFile('gallery/draft.txt', 'A draft')
      .then((file) => {
        this.stored = [file];
        this.mixed.push(file);
      });
  }
}
