import { Directive, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreUtilsProvider } from '@providers/utils/utils';

/** Gives an input the focus, and with it the keyboard, once its page stands still. */
@Directive({ selector: '[core-auto-focus]' })
export class CoreAutoFocusDirective implements OnInit {
  @Input('core-auto-focus') coreAutoFocus: boolean | string = true;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly utils = inject(CoreUtilsProvider);

  ngOnInit(): void {
    if (this.coreAutoFocus === '' || this.utils.isTrueOrOne(this.coreAutoFocus)) {
      const arrival = this.nav?.changes.subscribe(() => {
        arrival?.unsubscribe();
        this.focus();
      });
      if (!arrival) {
        setTimeout(() => this.focus());
      }
    }
  }

  private focus(): void {
    const target = this.element.matches('input, textarea, select')
      ? this.element
      : this.element.querySelector<HTMLElement>('input, textarea, select');
    target?.focus();
  }
}
