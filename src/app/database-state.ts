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
 * the next letter would put the older text in its place.
 */
const LONGEST_READING_MS = 10000;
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
  private wasReady = false;
  /** What gets the focus back when the dialog closes. */
  private focused: Element | null = null;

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

    if (hasText) {
      if (!dialog.open) {
        this.focused = document.activeElement;
        dialog.showModal();
      }

      return;
    }
    if (state === 'ready' && this.wasReady) {
      // What this page learns now has to be seen first. The next letter would put the older text in its place.
      void this.zone.run(() => this.compareSessions()).then(() => this.text() ?? this.giveBack(dialog));
    } else if (!this.wasReady) {
      // Later a worker may have to be started again, and the other tab still has the data.
      dialog.close();
    }
    this.wasReady ||= state === 'ready';
  }

  /** Where the text in a field has been replaced, the browser would put the cursor before it. */
  private giveBack(dialog: HTMLDialogElement): void {
    const field = this.focused as Partial<HTMLInputElement> | null;
    const { selectionStart, selectionEnd } = field ?? {};
    dialog.close();
    if (typeof selectionStart === 'number') {
      field!.setSelectionRange!(selectionStart, selectionEnd!);
    }
  }

  /**
   * The other tab may have changed the account: what this page shows is no good then. Otherwise the user may have gone on
   * there with what they write here.
   */
  private async compareSessions(): Promise<void> {
    // The answer comes when everything that had been waiting is written.
    const siteId = await this.sites.getStoredCurrentSiteId().catch(() => '');
    const isSame = siteId === this.sites.getCurrentSiteId();
    const enough = (): Promise<unknown> => firstValueFrom(timer(LONGEST_READING_MS));
    const isRead = isSame && (!siteId || (await Promise.race([this.readAgain(siteId), enough()])));

    // Another tab may have taken the data once more.
    if (!isRead && this.state() === 'ready') {
      this.databases.reloadPage();
      // Until then nobody writes here.
      await enough();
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
    // They are drawn a little later, and the next letter may have been typed already.
    await firstValueFrom(this.zone.onStable);

    return true;
  }
}
