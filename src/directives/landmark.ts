import { Directive, type DoCheck, ElementRef, type OnDestroy, inject } from '@angular/core';

const ROLES: Record<string, string> = { 'ion-header': 'banner', 'ion-footer': 'contentinfo' };
/** What is a landmark, or a dialog, as a whole. */
const OUTER = 'ion-content, core-tabs, ion-modal, ion-popover, [role="main"], [role="navigation"]';

export function isInLandmark(element: Element): boolean {
  return !!element.parentElement?.closest(OUTER);
}

/**
 * Readers of the screen jump between its header, its main part and its footer, and there is one of each. The screen
 * framework makes one of every bar and every content area, also of those inside a tab or beside a list.
 */
@Directive({ selector: 'ion-header, ion-content, ion-footer' })
export class CoreLandmarkDirective implements DoCheck, OnDestroy {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** The framework's elements set their role when they first show. */
  private readonly changes = new MutationObserver(() => this.ngDoCheck());

  constructor() {
    this.changes.observe(this.element, { attributeFilter: ['role'] });
  }

  ngDoCheck(): void {
    const role = isInLandmark(this.element) ? 'none' : (ROLES[this.element.localName] ?? 'main');
    if (this.element.getAttribute('role') !== role) {
      this.element.setAttribute('role', role);
    }
  }

  ngOnDestroy(): void {
    this.changes.disconnect();
  }
}
