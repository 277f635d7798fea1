import { Directive, ElementRef, type OnDestroy, type OnInit, inject } from '@angular/core';

/** In parts of the visible area: what stands above may be so high that hardly any room is left. */
const LEAST = 0.6;

/**
 * For what scrolls on its own inside a page's content, such as a list in a tab: it gets the room that is left on the
 * screen. Without that it would be as high as its own content, or have no height at all.
 */
@Directive({ selector: '[core-fill]' })
export class CoreFillDirective implements OnInit, OnDestroy {
  /** Off where the page's content scrolls it. */
  enabled = true;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly resizes = new ResizeObserver(() => void this.fit());
  private content?: HTMLIonContentElement | null;

  ngOnInit(): void {
    this.resizes.observe(this.element);
  }

  ngOnDestroy(): void {
    this.resizes.disconnect();
  }

  private async fit(): Promise<void> {
    if (this.content === undefined) {
      this.content = this.element.parentElement?.closest('ion-content') ?? null;
      if (this.content) {
        this.resizes.observe(this.content);
      }
    }
    const scroller = await this.content?.getScrollElement();
    if (scroller?.clientHeight && this.element.getClientRects().length) {
      const above =
        this.element.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop;
      const height = Math.max(scroller.clientHeight - above, scroller.clientHeight * LEAST);
      this.element.style.height = this.enabled ? `${height}px` : '';
    }
  }
}
