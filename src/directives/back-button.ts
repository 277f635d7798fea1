import { Directive, ElementRef, type OnDestroy, type OnInit, inject } from '@angular/core';

import { type CoreEventObserver, CoreEventsProvider } from '@providers/events';
import { CoreHistoryProvider } from '@providers/nav/history';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreTranslateProvider } from '@providers/translate';

/**
 * Gives a page's bar its back button while there is a page to go back to. A modal page gets one too, unless its bar has a
 * button of its own to close it.
 */
@Directive({ selector: '[core-back-button]' })
export class CoreBackButtonDirective implements OnInit, OnDestroy {
  private readonly bar = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly history = inject(CoreHistoryProvider);
  private readonly isModal = !!inject(CoreModalRef, { optional: true });
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly translate = inject(CoreTranslateProvider);
  private readonly button = document.createElement('button');
  private readonly changes = this.nav?.changes.subscribe(() => this.update());
  private readonly events = inject(CoreEventsProvider);
  private observer?: CoreEventObserver;

  ngOnInit(): void {
    this.button.type = 'button';
    this.button.slot = 'start';
    this.button.className = 'core-back-button core-icon-button';
    this.button.hidden = true;
    this.button.innerHTML =
      '<svg viewBox="0 0 24 24" aria-hidden="true"><path d="M20 12H5m6-7-7 7 7 7"/></svg>' +
      '<span class="core-back-button-text core-sr-only"></span>';
    this.button.addEventListener('click', () => void (this.isModal ? this.history.back() : this.nav?.pop()));
    this.label();
    this.observer = this.events.on(CoreEventsProvider.LANGUAGE_CHANGED, () => this.label());
    this.bar.prepend(this.button);
    this.update();
  }

  ngOnDestroy(): void {
    this.observer?.off();
    this.changes?.unsubscribe();
  }

  private update(): void {
    if (this.isModal) {
      this.button.hidden = !!this.bar.querySelector('core-close-button');
    } else if (this.nav?.getActive()?.element.contains(this.bar)) {
      // A page behind another one keeps what it had, and shows it at once when the user comes back to it.
      this.button.hidden = !this.nav.canGoBack();
    }
  }

  private label(): void {
    const text = this.translate.instant('core.back');
    this.button.title = text;
    this.button.querySelector('span')!.textContent = text;
  }
}
