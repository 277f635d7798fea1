import { type AfterViewInit, Component, ElementRef, Input, type OnDestroy, inject } from '@angular/core';

import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

/** Holds a stack of pages, the first of which is `root`. */
@Component({
  selector: 'core-nav',
  template: '',
  styleUrl: 'nav.scss',
  providers: [CoreNavController],
})
export class CoreNavComponent implements AfterViewInit, OnDestroy {
  @Input() root = '';
  @Input() rootParams: object = {};
  /** For a stack that has nothing to go back to: called when its only page is closed. */
  @Input() set whenEmpty(leave: () => Promise<boolean>) {
    this.nav.whenEmpty = leave;
  }

  readonly nav = inject(CoreNavController);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    const navigator = inject(CoreNavigatorProvider);
    this.nav.attach(this.element);
    if (!this.nav.parent) {
      navigator.registerRoot(this.nav);
    }
    this.nav.changes.subscribe(() => navigator.changes.next());
  }

  ngAfterViewInit(): void {
    if (this.root) {
      void this.nav.setRootByName(this.root, this.rootParams, { animate: false });
    }
  }

  ngOnDestroy(): void {
    this.nav.destroy();
  }
}
