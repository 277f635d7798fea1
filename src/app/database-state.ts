import {
  Component,
  type ElementRef,
  NgZone,
  afterRenderEffect,
  computed,
  inject,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { distinctUntilChanged, filter, firstValueFrom, fromEvent, merge, switchMap, throttleTime, timer } from 'rxjs';

import { CorePipesModule } from '.@pipes/pipes.module';
import type { DatabaseFailure } from '@platform/database/protocol';
import { WebDatabases, type WebDatabasesState } from '@platform/database/web-databases';
import { CoreEventsProvider } from '@providers/events';
import { CoreOfflineEvents } from '@providers/offline/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

interface StateText {
  title: string;
  description: string;
  /** Without one there is nothing to do but to wait. */
  action?: string;
  isBad?: boolean;
}

const TEXTS: Partial<Record<WebDatabasesState, StateText>> = {
  elsewhere: { title: 'core.openelsewhere', description: 'core.openelsewheredesc', action: 'core.usehere' },
  silent: { title: 'core.openelsewhere', description: 'core.openelsewheresilent' },
  failed: { title: 'core.opendatabase', description: 'core.opendatabasedesc', action: 'core.tryagain', isBad: true },
};

const DAMAGED: StateText = {
  title: 'core.datadamaged',
  description: 'core.datadamageddesc',
  action: 'core.startafresh',
  isBad: true,
};

/** When to look whether the other tab still has the data: one that is being closed keeps it for a moment. */
const LOOKS_MS = [0, 300, 1000, 3000];
/**
 * How long nobody can write because a form still reads what the other tab has made of its text. Then the page loads again:
 * the next letter would put the older text in its place. Slow devices need a few seconds, and still more to load it.
 */
const LONGEST_READING_MS = 20000;
const FULL_NOTICE_MS = 8000;
const FULL_NOTICE_PAUSE_MS = 300000;

/** Says why the application can't get at its data, and offers the way on. What the user was doing stays as it is. */
@Component({
  selector: 'core-database-state',
  imports: [CorePipesModule],
  templateUrl: 'database-state.html',
  styleUrl: 'database-state.scss',
})
export class CoreDatabaseStateComponent {
  private readonly databases = inject(WebDatabases);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly zone = inject(NgZone);
  private readonly cover = viewChild.required<ElementRef<HTMLDialogElement>>('cover');
  private lastChange = 0;
  /** What gets the focus back when the dialog closes, where its cursor was, and the text behind that. */
  private focused: Partial<HTMLInputElement> | null = null;
  private place = 0;
  private rest = '';

  protected readonly state = toSignal(this.databases.state, { requireSync: true });
  protected readonly damaged = toSignal(this.databases.damaged, { requireSync: true });
  /** The damaged data found no room for its copy. */
  private readonly isFull = signal(false);
  protected readonly text = computed(
    () =>
      TEXTS[this.state()] ??
      (this.damaged() ? { ...DAMAGED, ...(this.isFull() && { description: 'core.errordiskfull' }) } : undefined),
  );
  /** Stays until the dialog has closed. */
  protected readonly lastText = linkedSignal<StateText | undefined, StateText | undefined>({
    source: this.text,
    computation: (text, before) => text ?? before?.value,
  });
  protected readonly busy = signal(false);

  constructor() {
    // The dialog gives the focus to the button that it has by then.
    afterRenderEffect(() => this.follow(this.state(), !!this.text()));
    // An attempt may end in the state in which it began.
    this.databases.state.pipe(takeUntilDestroyed()).subscribe(() => this.busy.set(false));

    // Whoever has closed the other tab and comes back to this one need not be asked.
    merge(this.databases.state.pipe(distinctUntilChanged()), fromEvent(document, 'visibilitychange'))
      .pipe(
        switchMap(() => merge(...LOOKS_MS.map((pause) => timer(pause)))),
        filter(() => this.state() === 'elsewhere' && !document.hidden),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.databases.retry());

    // Much of what is written is only kept for later, and its failure shown nowhere.
    this.databases.full
      .pipe(throttleTime(FULL_NOTICE_PAUSE_MS), takeUntilDestroyed())
      .subscribe(() => this.domUtils.showToast('core.errordiskfull', true, FULL_NOTICE_MS, '', false));
  }

  protected goOn(): void {
    this.busy.set(true);
    if (this.state() === 'failed') {
      this.databases.retry();
    } else if (this.state() === 'ready' && this.damaged()) {
      void this.startAfresh();
    } else {
      this.databases.takeOver();
    }
  }

  /** What has been made from the damaged data is no good either. */
  private async startAfresh(): Promise<void> {
    try {
      await this.databases.setAside(this.damaged());
      location.reload();
    } catch (error) {
      this.isFull.set((error as DatabaseFailure).errorcode === 'diskfull');
      this.busy.set(false);
    }
  }

  private follow(state: WebDatabasesState, hasText: boolean): void {
    const dialog = this.cover().nativeElement;
    const change = ++this.lastChange;

    if (hasText) {
      if (!dialog.open) {
        this.focused = document.activeElement as HTMLInputElement | null;
        const { value, selectionEnd } = this.focused ?? {};
        this.place = selectionEnd ?? 0;
        this.rest = typeof selectionEnd === 'number' ? value!.slice(selectionEnd) : '';
        dialog.showModal();
      }
    } else if (!this.databases.haveLeft) {
      dialog.close();
    } else if (state === 'ready') {
      void this.zone.run(() => this.comeBack(dialog, () => change === this.lastChange));
    }
  }

  /**
   * The other tab may have changed the account: what this page shows is no good then. Otherwise the user may have gone on
   * there with what they write here, and that has to be seen first: the next letter would put the older text in its place.
   *
   * @param isCurrent Another tab may take the data once more, and the worker may end.
   */
  private async comeBack(dialog: HTMLDialogElement, isCurrent: () => boolean): Promise<void> {
    // The answer comes when everything that had been waiting is written.
    const siteId = await this.sites.getStoredCurrentSiteId().catch(() => '');
    const isSame = siteId === this.sites.getCurrentSiteId();
    const longest = (): Promise<unknown> => firstValueFrom(timer(LONGEST_READING_MS));
    const isRead = isSame && (!siteId || (await Promise.race([this.readAgain(siteId), longest()])));

    // While there is no dialog, the user has been writing here all the time.
    if (isCurrent() && (!isSame || (!isRead && dialog.open))) {
      this.databases.reloadPage();
      // The browser asks whoever would lose something, and who stays wants to copy it.
      await longest();
    }
    if (isCurrent() && dialog.open) {
      this.close(dialog);
    }
  }

  /** @returns True when the pages show what is stored. */
  private async readAgain(siteId: string): Promise<true> {
    const readings: Promise<unknown>[] = [];
    const anything = { component: '', syncId: '', readings };
    [CoreOfflineEvents.CHANGED, CoreOfflineEvents.SETTLED].forEach((name) =>
      this.events.trigger(name, anything, siteId),
    );
    await Promise.allSettled(readings);
    // Angular draws them later than the next frame, and this comes when it has.
    await firstValueFrom(this.zone.onStable);

    return true;
  }

  /** Where the text in a field has been replaced, the browser would put the cursor before it. */
  private close(dialog: HTMLDialogElement): void {
    const { focused, rest } = this;
    const { value, selectionStart } = focused ?? {};
    dialog.close();
    if (typeof selectionStart === 'number') {
      // The user goes on before the same letters, however much was written in front of them.
      const place = value!.endsWith(rest) ? value!.length - rest.length : this.place;
      focused!.setSelectionRange!(Math.min(selectionStart, place), place);
    }
  }
}
