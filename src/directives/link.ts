import { Directive, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreLinkOpener } from '@providers/utils/link-opener';

import { injectPageNav } from './page-nav';

/** Opens the address of a link inside the application or in a browser, never in place of the application. */
@Directive({ selector: '[core-link]' })
export class CoreLinkDirective implements OnInit {
  /** Features may open the address inside the application. */
  @Input({ transform: flag }) capture: Flag = false;
  /** Opens the address in a browser within the application. */
  @Input({ transform: flag }) inApp: Flag = false;
  /** "yes" or "no": whether the site's pages open with the user signed in. They do unless it is "no". */
  @Input() autoLogin?: string | null;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly getNav = injectPageNav();
  private readonly opener = inject(CoreLinkOpener);

  ngOnInit(): void {
    const open = (event: MouseEvent): void => this.open(event);
    this.element.addEventListener('click', open);
    // The middle button of a mouse.
    this.element.addEventListener('auxclick', open);
  }

  private open(event: MouseEvent): void {
    const address = this.element.getAttribute('href');
    if (event.button > 1 || event.defaultPrevented || !address) {
      return;
    }
    event.preventDefault();
    event.stopPropagation();

    this.opener
      .open(address, {
        capture: !!this.capture,
        inApp: !!this.inApp,
        autoLogin: this.autoLogin ?? this.element.getAttribute('auto-login'),
        nav: this.getNav(),
      })
      .catch((error) => this.domUtils.showErrorModal(error));
  }
}
