import { DestroyRef, ElementRef, InjectionToken, NgZone, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreDraftsProvider } from '@providers/drafts';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

/**
 * What the parts of a form know about the form around them. If there is one, it stores everything, so that its parts
 * needn't.
 */
export interface CoreFormAround {
  /** The site takes nothing more of it: its parts can be read and copied, but not changed. */
  isLocked?: boolean;
  /** Files that are added without a connection go out later. */
  takesFilesOffline?: boolean;
  /** Under which path the user has chosen a file here, when the form has put its stored copy in its place. */
  originOf?(file: CoreAttachment): string | undefined;
}

export const CORE_FORM_AROUND = new InjectionToken<CoreFormAround>('CORE_FORM_AROUND');

/** How far what is kept may lag behind what is typed, in milliseconds. */
const LAG = 500;

/**
 * Keeps what one part of a form holds until the part is closed: by then it has been sent, stored or given up. Only what
 * a reload, a crash or the system has cut short is there the next time, unless `staysOnClose`. Made while a component is
 * constructed.
 */
export class CoreFormDraft<T> {
  private readonly isIdle = !!inject(CORE_FORM_AROUND, { optional: true });
  private readonly drafts = inject(CoreDraftsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly params = inject(CoreNavParams, { optional: true })?.data ?? {};
  private readonly sites = inject(CoreSitesProvider);
  private readonly zone = inject(NgZone);
  private readonly siteId = this.sites.getCurrentSiteId();
  private id?: string;
  private data?: T;
  private isSaved = true;
  private timer?: ReturnType<typeof setTimeout>;

  /**
   * @param ignored Names of page parameters that only fill the form in.
   * @param staysOnClose Whoever leaves the page goes on writing the next time.
   */
  constructor(
    private readonly ignored: string[] = [],
    staysOnClose = false,
  ) {
    const save = (): void => this.save();
    const ask = (event: Event): void => {
      this.save();
      if (!this.isSaved) {
        event.preventDefault();
      }
    };
    this.zone.runOutsideAngular(() => {
      // A phone may end an application that nobody looks at without another word.
      document.addEventListener('visibilitychange', save);
      addEventListener('beforeunload', ask);
    });
    inject(DestroyRef).onDestroy(() => {
      document.removeEventListener('visibilitychange', save);
      removeEventListener('beforeunload', ask);
      // After the session has ended, the user can continue later.
      if (!staysOnClose && this.siteId === this.sites.getCurrentSiteId()) {
        this.set(undefined);
      }
      this.save();
    });
  }

  /**
   * Gives what was typed the last time and not saved.
   *
   * @param names Tell the part from others of its kind on the same page.
   */
  async read(...names: unknown[]): Promise<T | undefined> {
    if (this.isIdle) {
      return undefined;
    }
    const page = this.element.closest('.ion-page');
    const position = Array.from(page?.querySelectorAll(this.element.tagName) ?? []).indexOf(this.element);
    this.id = JSON.stringify([
      page?.tagName,
      identify(this.params, this.ignored),
      this.element.tagName,
      position,
      ...names,
    ]);

    const data = this.siteId ? await this.drafts.get<T>(this.siteId, this.id).catch(() => undefined) : undefined;
    this.data ??= data;

    return data;
  }

  /** Gives what the part has to hold by now: in another tab it may have been changed, or sent. */
  async readAgain(): Promise<T | undefined> {
    const { data, id, siteId } = this;
    if (id && siteId && this.isSaved) {
      const stored = await this.drafts.get<T>(siteId, id).catch(() => data);
      // The user may have typed meanwhile.
      this.data = this.data === data ? stored : this.data;
    }

    return this.data;
  }

  /** @param data Nothing when the part holds only what its screen has put there. */
  set(data: T | undefined): void {
    // What is stored already may have been replaced since by the same part of a page that was opened later.
    if (!this.isIdle && data !== this.data) {
      this.data = data;
      this.isSaved = false;
      this.zone.runOutsideAngular(() => (this.timer ??= setTimeout(() => this.save(), LAG)));
    }
  }

  private save(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { data, id, siteId } = this;

    if (!this.isSaved && id && siteId) {
      void this.drafts.set(siteId, id, data).then(
        () => (this.isSaved ||= this.data === data),
        // If the user leaves the page now, the browser asks.
        () => undefined,
      );
    }
  }
}

/** Records among a page's parameters change from one time to the next, but for their ids. */
function identify(params: Record<string, any>, ignored: string[]): unknown[] {
  return Object.entries(params).flatMap(([name, value]) => {
    const id = typeof value === 'object' ? value?.id : value;

    return /^(string|number|boolean)$/.test(typeof id) && !ignored.includes(name) ? [[name, id]] : [];
  });
}
