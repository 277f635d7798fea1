import { Directive, ElementRef, type OnDestroy, type OnInit, inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreTranslateProvider } from '@providers/translate';

/**
 * Gives a page's bar its back button while there is a page to go back to. It stands in the bar's start slot, with its
 * text in the current language.
 */
@Directive({ selector: '[core-back-button]' })
export class CoreBackButtonDirective implements OnInit, OnDestroy {
  private readonly bar = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly translate = inject(CoreTranslateProvider);
  private readonly button = document.createElement('button');
  private readonly changes = this.nav?.changes.subscribe(() => this.update());
  private readonly observer = inject(CoreEventsProvider).on(CoreEventsProvider.LANGUAGE_CHANGED, () => this.label());

  ngOnInit(): void {
    this.button.type = 'button';
    this.button.slot = 'start';
    this.button.className = 'core-back-button core-icon-button';
    this.button.innerHTML =
      '<svg viewBox="0 0 24 24" aria-hidden="true"><path d="M20 12H5m6-7-7 7 7 7"/></svg>' +
      '<span class="core-back-button-text core-sr-only"></span>';
    this.button.addEventListener('click', () => void this.nav?.pop());
    this.label();
    this.bar.prepend(this.button);
    this.update();
  }

  ngOnDestroy(): void {
    this.observer.off();
    this.changes?.unsubscribe();
  }

  private update(): void {
    this.button.hidden = !this.nav?.canGoBack();
  }

  private label(): void {
    const text = this.translate.instant('core.back');
    this.button.title = text;
    this.button.querySelector('span')!.textContent = text;
  }
}
