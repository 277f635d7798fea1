/*
 * Downloads a small package of web files and shows it in a frame, either as a game with a folder
 * of icons or as a lesson that talks to an API. Opening fetches the files, sets the options and
 * then the address, which makes the frame appear. Leaving asks the frame to finish before the page
 * reached is read from it.
 */
import { Component, ViewChild, inject } from '@angular/core';

import { CoreIframeComponent } from '@components/iframe/iframe';
import { CoreFilepoolProvider } from '@providers/filepool';
import type { CorePackageOptions } from '@providers/packages/frames';
import { CoreSitesProvider } from '@providers/sites';

import { GALLERY_PARTS } from '../gallery-page';
import { GalleryLesson } from '../lesson';

/**
 * The page to start with has to stay first, since open takes the address of files[0] for the
 * frame.
 */
const FILES = ['index.html', 'inner.html', 'script.js', 'style.css'];

/** Pages with scripts that others have written, as they are downloaded from the site. */
@Component({
  selector: 'page-gallery-packages',
  imports: [GALLERY_PARTS],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Packages</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="core-padding">
        <button type="button" class="core-button" (click)="open('game')">Game</button>
        <button type="button" class="core-button" (click)="open('lesson')">Lesson</button>
        <button type="button" class="core-button" (click)="leave()">Leave the lesson</button>
        <span role="status">{{ left }}</span>
      </div>
      @if (address) {
        <core-iframe iframeHeight="400" [src]="address" [package]="package" />
      }
    </ion-content>`,
})
export class GalleryPackagesPage {
  protected address = '';
  protected package: CorePackageOptions = {};

  protected left = '';

  @ViewChild(CoreIframeComponent) private readonly frame?: CoreIframeComponent;
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly lesson = inject(GalleryLesson);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;

  /** What the page says at its very end is there by then. */
  protected async leave(): Promise<void> {
    await this.frame?.leave();
    this.left = `Left at page ${await this.frame?.callPackage('LMSGetValue', 'cmi.core.lesson_location')}`;
  }

  protected async open(name: 'game' | 'lesson'): Promise<void> {
    // Takes the old frame away while the files load, so that opening the same package twice starts
    // it afresh.
    this.address = '';
    const files = FILES.map((filename) => ({
      filename,
      fileurl: `${this.site.getURL()}/pluginfile/gallery/${name}/${filename}`,
    }));
    await this.filepool.downloadFiles(this.site.getId(), files, 'gallery', name, { dirPath: `packages/${name}` });

    // Set before the address, so the new frame has the right options from its start. The values
    // are asked for through a function, so they are read when needed and not now.
    this.package =
      name === 'lesson'
        ? { api: { name, getValues: () => this.lesson.getValues(), context: null } }
        : { folders: { icons: 'assets/img/mod' } };
    this.address = await this.filepool.getSrcByUrl(this.site.getId(), files[0].fileurl);
  }
}
