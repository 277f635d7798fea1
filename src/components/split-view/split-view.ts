import { Component, ElementRef, Input, type OnDestroy, type OnInit, ViewChild, inject, signal } from '@angular/core';

import { CoreNavController } from '@providers/nav/nav-controller';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreNavComponent } from '../nav/nav';

const PLACEHOLDER = 'CoreSplitViewPlaceholderPage';
const WIDTHS: Record<string, string> = { xs: '0px', sm: '576px', md: '768px', lg: '992px', xl: '1200px' };

/** A list with, on a wide screen, the opened entry beside it. On a narrow one entries open as pages over the list. */
@Component({
  selector: 'core-split-view',
  imports: [CoreNavComponent],
  template: `<div class="core-split-master core-avoid-header"><ng-content /></div>
    <div class="core-split-detail core-avoid-header" [hidden]="!on()"><core-nav [root]="detailPage" /></div>`,
  styleUrl: 'split-view.scss',
})
export class CoreSplitViewComponent implements OnInit, OnDestroy {
  /** When both panes show: a screen width ("md"), a media query, or a flag. */
  @Input() when: string | boolean = 'md';

  readonly detailPage = PLACEHOLDER;

  @ViewChild(CoreNavComponent) private detail?: CoreNavComponent;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly masterNav = inject(CoreNavController, { optional: true });
  protected readonly on = signal(false);
  private readonly onResize = (): void => this.onSplitPaneChanged(this.isOn());

  constructor() {
    inject(CorePagesProvider).register({
      [PLACEHOLDER]: () => import('./placeholder').then((module) => module.CoreSplitViewPlaceholderPage),
    });
  }

  ngOnInit(): void {
    addEventListener('resize', this.onResize);
    this.onResize();
  }

  ngOnDestroy(): void {
    removeEventListener('resize', this.onResize);
    this.onSplitPaneChanged(false);
  }

  /** Opens a page beside the list or, on a narrow screen, over it. */
  push(pageName: string, params: Record<string, unknown> = {}): void {
    if (this.isOn()) {
      void this.detail?.nav.setRoot(pageName, params);
    } else {
      void this.masterNav?.push(pageName, params);
    }
  }

  /** Whether both panes show. */
  isOn(): boolean {
    const when = this.when;

    return typeof when === 'boolean' || when === 'true' || when === 'false'
      ? String(when) === 'true'
      : matchMedia(WIDTHS[when] ? `(min-width: ${WIDTHS[when]})` : when).matches;
  }

  /** Nothing in the list is open any more. */
  emptyDetails(): void {
    if (this.detail?.nav.getActive()?.name !== PLACEHOLDER) {
      void this.detail?.nav.setRoot(PLACEHOLDER);
    }
  }

  /** The stack that holds the list's page. A page pushed on it covers both panes. */
  getMasterNav(): CoreNavController {
    return this.masterNav!;
  }

  onSplitPaneChanged(visible: boolean): void {
    this.on.set(visible);
    this.element.closest('.ion-page')?.classList.toggle('core-split-on', visible);
  }
}
