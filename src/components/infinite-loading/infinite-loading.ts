import {
  Component,
  type DoCheck,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  inject,
  signal,
} from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { type Flag, flag } from '@classes/flag';
import { findScroller } from '@directives/scroller';
import { CoreTranslatePipe } from '@pipes/translate';

/** The next page is loaded when the end of the list is this close to the screen, in parts of the screen's height. */
const AHEAD = '50%';

/** Loads the next page of a list when the user gets near its end, or asks for it. */
@Component({
  selector: 'core-infinite-loading',
  imports: [CoreTranslatePipe, IonButton, IonSpinner],
  template: `@if (loading()) {
      <div class="core-infinite-loading-spinner" role="status" [attr.aria-label]="'core.loading' | translate">
        <ion-spinner name="crescent" aria-hidden="true" />
      </div>
    } @else if (enabled || error) {
      <ion-button expand="block" color="light" (click)="load()">
        {{ (error ? 'core.tryagain' : 'core.loadmore') | translate }}
      </ion-button>
    }`,
  styles: `
    :host {
      display: block;
      width: min(100% - 2 * var(--space-4), 45rem);
      min-height: 1px;
      margin-inline: auto;
    }

    .core-infinite-loading-spinner {
      display: flex;
      align-items: center;
      justify-content: center;
      min-height: 64px;
      color: var(--brand);
    }
  `,
})
export class CoreInfiniteLoadingComponent implements DoCheck, OnChanges, OnDestroy {
  /** There is more to load. */
  @Input({ transform: flag }) enabled: Flag = false;
  /** The last load failed: the next one is up to the user. */
  @Input({ transform: flag }) error: Flag = false;
  /** "top" where earlier items are loaded at the start of a list. */
  @Input() position?: string;

  /** Carries the function to call when the load has ended, whatever its outcome. */
  @Output() readonly action = new EventEmitter<() => void>();

  protected readonly loading = signal(false);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private observer?: IntersectionObserver;
  private scroller?: HTMLElement;
  /** The end of the list is close to the screen. */
  private near = false;
  /** The last load brought nothing new, so it isn't repeated automatically. */
  private stalled = false;
  private watching = false;
  private destroyed = false;

  /** An element that waits behind a loading area is in no page yet, so it looks again until it is. */
  ngDoCheck(): void {
    if (!this.watching && this.element.isConnected) {
      this.watching = true;
      void this.watch();
    }
  }

  ngOnChanges(): void {
    // The items that came with these values are drawn first.
    setTimeout(() => this.loadWhenNear());
  }

  ngOnDestroy(): void {
    this.destroyed = true;
    this.observer?.disconnect();
  }

  protected load(): void {
    if (this.loading()) {
      return;
    }
    let ended = false;
    const before = this.measure();
    this.loading.set(true);

    this.action.emit(() => {
      if (!ended) {
        ended = true;
        const after = this.measure();
        this.loading.set(false);
        // The user may have moved on meanwhile.
        setTimeout(() => this.finishLoading(before.height, (after.top === before.top ? before : after).fromEnd));
      }
    });
  }

  private async watch(): Promise<void> {
    const scroller = await findScroller(this.element);
    if (!this.destroyed) {
      this.scroller = scroller;
      this.observer = new IntersectionObserver(
        (entries) => {
          this.near = entries[entries.length - 1].isIntersecting;
          this.stalled &&= this.near;
          this.loadWhenNear();
        },
        { root: scroller, rootMargin: `${AHEAD} 0px` },
      );
      this.observer.observe(this.element);
    }
  }

  private measure(): { height: number; top: number; fromEnd: number } {
    const { scrollHeight: height = 0, scrollTop: top = 0 } = this.scroller ?? {};

    return { height, top, fromEnd: height - top };
  }

  /** The new items are there. */
  private finishLoading(before: number, fromEnd: number): void {
    const { scroller } = this;
    if (scroller && !this.destroyed) {
      this.stalled = Math.abs(scroller.scrollHeight - before) < 80;
      // Keeps what the user was reading in place. Lists with `coreVirtualFor` do that themselves.
      if (this.position === 'top' && !this.stalled && scroller.style.overflowAnchor !== 'none') {
        scroller.scrollTop = scroller.scrollHeight - fromEnd;
      }
      // The end may still be close, but the observer only reports changes.
      this.observer?.unobserve(this.element);
      this.observer?.observe(this.element);
    }
  }

  private loadWhenNear(): void {
    if (this.near && this.enabled && !this.error && !this.stalled && !this.destroyed) {
      this.load();
    }
  }
}
