import { Injectable, type Type, inject } from '@angular/core';
import { Subject } from 'rxjs';

import type { CorePageName } from '@classes/pages';

import { CoreTranslateProvider } from '../translate';

export type CorePageLoader = () => Promise<Type<unknown>>;

/** What a page may have, besides its template. The names are those of the screen framework's life cycle. */
export interface CorePage {
  ionViewWillEnter?(): void;
  ionViewDidEnter?(): void;
  /**
   * Asked before the page is left for good. False or a rejection keeps it open, so a confirmation dialog can be
   * returned as it is.
   */
  ionViewCanLeave?(): boolean | void | Promise<boolean | void>;
  ionViewWillLeave?(): void;
  ionViewDidLeave?(): void;
}

/** How long a tap may show nothing, in milliseconds. */
const NOTICE_DELAY = 1000;

/** Pages by class name. A page's code is loaded when the page is first opened. */
@Injectable({ providedIn: 'root' })
export class CorePagesProvider {
  /** Pages that could not be opened, with their errors. */
  readonly failures = new Subject<unknown>();

  private readonly loaders = new Map<string, CorePageLoader>();
  private readonly translate = inject(CoreTranslateProvider);

  register(pages: Partial<Record<CorePageName, CorePageLoader>>): void {
    for (const [name, loader] of Object.entries(pages)) {
      this.loaders.set(name, loader);
    }
  }

  has(name: string): boolean {
    return this.loaders.has(name);
  }

  async load(name: string): Promise<Type<unknown>> {
    const loader = this.loaders.get(name);
    if (!loader) {
      throw new Error(`There is no page "${name}"`);
    }
    // Over a bad connection its code may take long, and nobody would know whether their tap has counted.
    const notice = Object.assign(document.createElement('p'), { className: 'core-opening', role: 'status' });
    const timer = setTimeout(() => {
      notice.textContent = this.translate.instant('core.loading');
      document.body.append(notice);
    }, NOTICE_DELAY);

    try {
      return await loader();
    } finally {
      clearTimeout(timer);
      notice.remove();
    }
  }
}
