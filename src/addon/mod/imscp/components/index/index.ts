/*
 * Shows a package of pages in a frame and moves through it by arrows, a table of contents and
 * links inside the pages. The loader fetches the package and hands it to `show`, which picks the
 * page to open; `loadItem` and `pageShown` change the place later. They all go through `moveTo`,
 * so the current place and its two neighbours change together. Places count from 1 and belong to
 * `addresses[place - 1]`, where an empty address marks an item without a page.
 */
import { Component, ViewChild, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreIframeComponent } from '@components/iframe/iframe';
import { CoreHeldPackage } from '@core/course/classes/held-package';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreFillDirective } from '@directives/fill';
import { CorePipesModule } from '.@pipes/pipes.module';
import { decodePath } from '@platform/files/addresses';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';
import type { CorePackageOnSite } from '@providers/packages/store';

import { type AddonModImscpPackage, AddonModImscpProvider } from '../../providers/imscp';
import type { AddonModImscpRecord, AddonModImscpTocItem } from '../../server';

/** A package, open at one of its pages. */
@Component({
  selector: 'addon-mod-imscp-index',
  imports: [CoreComponentsModule, CoreCourseComponentsModule, CoreFillDirective, CorePipesModule],
  templateUrl: 'index.html',
  styles: `
    .addon-mod_imscp {
      display: flex;
      flex-direction: column;
    }
    core-iframe {
      flex: 1;
      min-height: 0;
    }
  `,
})
export class AddonModImscpIndexComponent extends CoreCourseResourceIndexBaseComponent<AddonModImscpRecord> {
  @ViewChild(CoreIframeComponent) private frame?: CoreIframeComponent;

  readonly component = AddonModImscpProvider.COMPONENT;

  items: AddonModImscpTocItem[] = [];
  src = '';
  /** Places in the list, counted from 1: a page may stand there more than once. 0 where there is none. */
  previousItem = 0;
  nextItem = 0;
  /** Where the package lies on the site, while it isn't on the device. */
  package: Partial<CorePackageOnSite> = {};

  private readonly held = new CoreHeldPackage();
  private readonly imscp = inject(AddonModImscpProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  /**
   * Place of the open item; 0 before a package is shown, and when none of its items has a page.
   */
  private current = 0;

  readonly content = new CoreLoader<AddonModImscpPackage>({
    fetch: ({ siteId, preSets }) => {
      // Handed on only until something is loaded. After that the package is chosen without a
      // callback for late answers.
      const answersLate = this.loaded ? undefined : preSets.onNewer;

      return this.imscp.getPackage(this.module.id, this.courseId, siteId, preSets, answersLate);
    },
    invalidate: (siteId) => this.imscp.invalidateImscp(this.module.id, siteId),
    onShown: (found) => this.show(found),
    errorMessage: 'core.course.erroropenmodule',
  });

  /** @param place Counted from 1. A heading leads to the first page below it. */
  loadItem(place: number): void {
    const { addresses, items } = this.content.value!;
    // The addresses of some headings only name a place.
    if (/^[^?#]/.test(items[place - 1]?.href ?? '') && !addresses[place - 1]) {
      // The item names a page, but no address was found for it. The user is told, and the open
      // page stays.
      this.domUtils.showErrorModal('addon.mod_imscp.errormissingpage', true);

      return;
    }
    // With the addresses "a", "" and "b", place 2 has no page and `findPage(2, 1)` gives 3. When
    // no page follows it gives 0, and nothing moves.
    const found = addresses[place - 1] ? place : this.findPage(place, 1);
    if (found) {
      this.moveTo(found);
      if (this.src === addresses[found - 1]) {
        // A link in the page may have led away from it.
        this.frame?.load();
      }
      this.src = addresses[found - 1];
    }
  }

  async showToc(_event?: Event): Promise<void> {
    const { data } = await this.navigator.openModal(
      'AddonModImscpTocPage',
      { items: this.items, selected: this.current },
      SIDE_MODAL,
    );
    // Places start at 1, so a chosen one is never falsy; closing the list brings no data.
    if (data) {
      this.loadItem(Number(data));
    }
  }

  /** A link in the package may have led to the page of another item. */
  protected pageShown(address?: string): void {
    const { addresses } = this.content.value!;
    const page = pageOf(address);
    // A page may stand in the list twice. Without this check, opening its second place would jump
    // back to the first, because `findIndex` stops there.
    if (page && page !== pageOf(addresses[this.current - 1])) {
      const place = addresses.findIndex((candidate) => pageOf(candidate) === page) + 1;
      if (place) {
        this.moveTo(place);
      }
    }
  }

  private show(found: AddonModImscpPackage): void {
    const { record, items, addresses, onSite, stored } = found;
    // Taken before `items` is replaced, since another item may stand at this place in the new
    // list.
    const shown = this.items[this.current - 1];
    this.held.show({ siteId: this.siteId, component: this.component, moduleId: this.module.id }, stored);
    this.items = items;
    // While the version stays the same, so does the object, and whatever is bound to it sees no
    // change.
    if (onSite?.version !== this.package.version) {
      this.package = onSite ?? {};
    }
    this.description = record.intro || this.description;
    this.dataRetrieved.emit(record);

    // A reload keeps the reader's page: at the same place if its href is still there, else at the
    // first item with that href, else at the first page of all. If b is open at place 2 of a, b
    // and the list becomes x, a, b, the place becomes 3.
    const isThere = !!shown && items[this.current - 1]?.href === shown.href;
    const place = isThere ? this.current : items.findIndex(({ href }) => !!shown && href === shown.href) + 1;
    const wanted = addresses[place - 1] ? place : this.findPage(0, 1);
    this.moveTo(wanted);
    this.src = addresses[wanted - 1] ?? '';
  }

  private moveTo(place: number): void {
    this.current = place;
    this.previousItem = this.findPage(place, -1);
    this.nextItem = this.findPage(place, 1);
  }

  /**
   * Steps over items without a page and gives 0 past either end: with "a", "" and "b", going back
   * from 3 gives 1, and from 1 gives 0. The addresses come from `content.value`, so the loader has
   * to hold the new package before `show` runs.
   */
  private findPage(place: number, step: 1 | -1): number {
    const addresses = this.content.value?.addresses ?? [];
    let next = place + step;
    while (next >= 1 && next <= addresses.length && !addresses[next - 1]) {
      next += step;
    }

    return addresses[next - 1] ? next : 0;
  }
}

/**
 * Compares pages, not places in them: the query and the fragment are cut off, and the path is
 * decoded.
 */
function pageOf(address = ''): string {
  return decodePath(address.split(/[?#]/)[0]);
}
