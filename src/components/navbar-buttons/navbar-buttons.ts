import { Component, type DoCheck, ElementRef, type OnDestroy, ViewChild, inject } from '@angular/core';

import { CoreTabComponent } from '../tabs/tab';

/**
 * Shows the buttons that it holds in the header of the page, for components that are embedded in one. They stand after
 * the page's own buttons or, with the attribute `prepend`, before them.
 */
@Component({
  selector: 'core-navbar-buttons',
  template: `<div #buttons slot="end" class="core-navbar-buttons" [hidden]="tab?.isShown() === false">
    <ng-content />
  </div>`,
  styles: `
    .core-navbar-buttons {
      display: flex;
      align-items: center;
    }
  `,
})
export class CoreNavBarButtonsComponent implements DoCheck, OnDestroy {
  @ViewChild('buttons', { static: true }) private buttons!: ElementRef<HTMLElement>;

  protected readonly tab = inject(CoreTabComponent, { optional: true });
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private placed = false;

  /** An element that waits behind a loading area is in no page yet, so it looks again until it is. */
  ngDoCheck(): void {
    if (!this.placed) {
      const page = this.element.closest('.ion-page');
      const bar = [...(page?.querySelectorAll('ion-header ion-toolbar') ?? [])].find(
        (toolbar) => toolbar.closest('.ion-page') === page,
      );
      if (bar) {
        this.placed = true;
        this.place(bar);
      }
    }
  }

  ngOnDestroy(): void {
    this.buttons.nativeElement.remove();
  }

  private place(bar: Element): void {
    const buttons = this.buttons.nativeElement;
    // The page's own buttons all follow its title, also those that come later.
    const title = this.element.hasAttribute('prepend') ? bar.querySelector(':scope > ion-title') : null;
    bar.insertBefore(buttons, title?.nextSibling ?? null);
  }
}
