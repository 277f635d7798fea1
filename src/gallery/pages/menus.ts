/*
 * Brings together menus from several places: the page's own toolbar, an embedded part that can be
 * switched on and off, and the content itself. Handlers in the template change a few fields, and
 * the same template shows them as counts, as a chapter number or as the state of a menu entry. The
 * side contents and the main menu are reached through services and the tab bar that Angular
 * injects.
 */
import { Component, Injector, inject } from '@angular/core';

import { CoreMainTabsComponent } from '@components/main-tabs/main-tabs';
import { CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

/** A part of a page that brings actions of its own. */
@Component({
  selector: 'gallery-embedded',
  imports: [GALLERY_PARTS],
  template: `<core-navbar-buttons end prepend>
      <button type="button" class="core-icon-button" aria-label="Search the embedded part">
        <core-icon name="search" />
      </button>
      <core-context-menu>
        <core-context-menu-item [priority]="500" content="Choose a section" iconAction="list" />
      </core-context-menu>
    </core-navbar-buttons>
    <p>An embedded part with actions of its own</p>`,
})
export class GalleryEmbeddedComponent {}

/**
 * The toolbar's entries stand in the order 100, 700, 900, 600, so their place in the markup
 * doesn't follow their priority, and the embedded part adds one with 500. The last menu in the
 * content has a single entry, which is hidden.
 */
@Component({
  selector: 'page-gallery-menus',
  imports: [GALLERY_PARTS, GalleryPartComponent, GalleryEmbeddedComponent],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>Menus</ion-title>
        <core-context-menu slot="end">
          <core-context-menu-item
            [priority]="100"
            content="Remove files"
            iconDescription="cube"
            iconAction="trash"
            badge="2"
          />
          <core-context-menu-item
            [priority]="700"
            content="Refresh"
            [iconAction]="busy ? 'spinner' : 'refresh'"
            [closeOnClick]="false"
            (action)="refresh($event)"
            (onClosed)="closed = closed + 1"
          />
          <core-context-menu-item
            [priority]="900"
            content="Open in browser"
            iconAction="open"
            href="https://learn.example.org/"
          />
          <core-context-menu-item
            [priority]="600"
            content="Turn on"
            iconAction="notifications"
            iconSlash="true"
            [hidden]="!busy"
          />
        </core-context-menu>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Embedded">
        <button type="button" class="core-button" (click)="embedded = !embedded">Switch the embedded part</button>
        @if (embedded) {
          <gallery-embedded />
        }
        <p>Refreshed {{ refreshed }} times, closed {{ closed }} times</p>
      </gallery-part>
      <gallery-part name="In the content">
        <core-context-menu aria-label="Options of the list" icon="options" title="Sort by">
          <core-context-menu-item [priority]="2" content="Name" iconAction="checkmark" />
          <core-context-menu-item [priority]="1" content="Last access" />
        </core-context-menu>
        <core-context-menu aria-label="Nothing to offer">
          <core-context-menu-item [hidden]="true" content="Hidden" />
        </core-context-menu>
      </gallery-part>
      <gallery-part name="Steps">
        <core-navigation-bar
          [previous]="false"
          info="<p>What this chapter is about</p>"
          title="Description"
          [next]="2"
          (action)="chapter = $event"
        />
        <p>Chapter {{ chapter }}</p>
      </gallery-part>
      <gallery-part name="From the side">
        <button type="button" class="core-button" (click)="openContents()">Table of contents</button>
        <button type="button" class="core-button" (click)="tabBar.changeVisibility(tabBar.hidden)">
          Switch the main menu
        </button>
      </gallery-part>
    </ion-content>`,
})
export class GalleryMenusPage {
  /**
   * Drives two entries at once: "Refresh" shows a spinner while this is true, and "Turn on" is
   * hidden while it is false.
   */
  protected busy = false;
  /**
   * Switching this off destroys the embedded component, and with it the buttons it has declared
   * for the bar.
   */
  protected embedded = true;
  protected refreshed = 0;
  protected closed = 0;
  /**
   * Takes whatever the navigation bar emits, which has 2 as its next step and false for the
   * previous one.
   */
  protected chapter = 1;
  /**
   * Has to be provided above this page. Without a provider inject throws, and the page can't be
   * created.
   */
  protected readonly tabBar = inject(CoreMainTabsComponent);
  /**
   * The injector of this page, handed to the modal so that it can be given what is provided here.
   */
  private readonly injector = inject(Injector);
  private readonly navigator = inject(CoreNavigatorProvider);

  protected openContents(): void {
    void this.navigator.openModal('GalleryEntryPage', { name: 'Contents' }, SIDE_MODAL, this.injector);
  }

  /**
   * The entry has closeOnClick off and passes a function as its event, which has to be called when
   * the work is over.
   */
  protected refresh(done: () => void): void {
    this.busy = true;
    setTimeout(() => {
      this.busy = false;
      this.refreshed++;
      // Comes after busy and the count have been set, so whoever is told finds the final state.
      done();
    }, 1000);
  }
}
