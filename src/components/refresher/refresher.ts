import {
  type AfterViewInit,
  Component,
  ElementRef,
  EventEmitter,
  Input,
  NgZone,
  type OnDestroy,
  Output,
  ViewChild,
  inject,
  signal,
} from '@angular/core';
import { IonRefresher } from '@ionic/angular/ion-refresher';
import { IonRefresherContent } from '@ionic/angular/ion-refresher-content';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';
import { CorePageVisibility } from '@providers/nav/page-view';

import { CoreIconComponent } from '../icon/icon';
import { CoreNavBarButtonsComponent } from '../navbar-buttons/navbar-buttons';

/**
 * Loads a page's data again: when its content is pulled down or, with a mouse or a keyboard, by a button in its header.
 * It stands first in the `ion-content`.
 */
@Component({
  selector: 'core-refresher',
  imports: [
    CoreIconComponent,
    CoreNavBarButtonsComponent,
    CoreTranslatePipe,
    IonRefresher,
    IonRefresherContent,
    IonSpinner,
  ],
  templateUrl: 'refresher.html',
  styleUrl: 'refresher.scss',
  host: { slot: 'fixed' },
})
export class CoreRefresherComponent implements AfterViewInit, OnDestroy {
  @Input({ transform: flag }) enabled: Flag = true;

  /** Carries this component; call `complete()` when the data is there, or could not be loaded. */
  @Output() readonly refresh = new EventEmitter<CoreRefresherComponent>();

  protected readonly busy = signal(false);
  /** The content that this one lies in can be refreshed too, and takes it along: one button is enough. */
  protected readonly isInside = signal(true);

  @ViewChild(IonRefresher) private refresher!: IonRefresher;
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly page = inject(CorePageVisibility, { optional: true });
  private readonly zone = inject(NgZone);
  private content?: HTMLElement | null;
  private pulled = false;

  private readonly onPointer = (event: Event): void => {
    (this.refresher as unknown as { el: HTMLIonRefresherElement }).el.disabled =
      !this.enabled || isScrolledInside(event);
  };

  ngAfterViewInit(): void {
    this.content = this.element.closest('ion-content');
    const around = this.content?.parentElement?.closest('ion-content, .ion-page');
    this.isInside.set(!!around?.querySelector(':scope > core-refresher'));
    // Before the finger reaches the control that follows it.
    this.zone.runOutsideAngular(() => this.content?.addEventListener('pointerdown', this.onPointer, { capture: true }));
  }

  ngOnDestroy(): void {
    this.content?.removeEventListener('pointerdown', this.onPointer, { capture: true });
  }

  complete(): void {
    this.busy.set(false);
    if (this.pulled) {
      this.pulled = false;
      void (this.refresher as unknown as { el: HTMLIonRefresherElement }).el.complete();
    }
  }

  protected start(pulled: boolean): void {
    this.pulled ||= pulled;
    if (!this.busy()) {
      this.busy.set(true);
      this.refresh.emit(this);
      this.page?.refreshed.next();
    }
  }
}

/** A finger that moves down in a scrolled tab, or in a list with a content area of its own, doesn't pull the page. */
function isScrolledInside(event: Event): boolean {
  const path = event.composedPath() as HTMLElement[];

  return path
    .slice(0, path.indexOf(event.currentTarget as HTMLElement))
    .some(
      ({ localName, scrollTop, classList }) =>
        localName === 'ion-content' || (scrollTop > 0 && !classList.contains('inner-scroll')),
    );
}
