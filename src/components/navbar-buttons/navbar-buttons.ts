import { Component, type DoCheck, ElementRef, type OnDestroy, ViewChild, inject } from '@angular/core';

import { CoreTabComponent } from '../tabs/tab';

/** Shows the buttons that it holds in the header of the page, for components that are embedded in one. */
@Component({
  selector: 'core-navbar-buttons',
  template: `<div #buttons slot="end" class="core-navbar-buttons" [hidden]="tab?.selected() === false"><ng-content /></div>`,
})
export class CoreNavBarButtonsComponent implements DoCheck, OnDestroy {
  @ViewChild('buttons', { static: true }) private buttons!: ElementRef<HTMLElement>;

  protected readonly tab = inject(CoreTabComponent, { optional: true });
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private placed = false;

  ngDoCheck(): void {
    // An element that waits behind a loading area is in no page yet.
    const page = this.placed ? null : this.element.closest('.ion-page');
    const bar = page?.querySelector(':scope > ion-header ion-toolbar');
    if (bar) {
      this.placed = true;
      if (this.element.hasAttribute('prepend')) {
        bar.querySelector(':scope > [slot="end"]')?.before(this.buttons.nativeElement);
      }
      if (!this.buttons.nativeElement.isConnected || this.element.contains(this.buttons.nativeElement)) {
        bar.append(this.buttons.nativeElement);
      }
    }
  }

  ngOnDestroy(): void {
    this.buttons.nativeElement.remove();
  }
}
