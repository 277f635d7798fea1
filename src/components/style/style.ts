import { Component, ElementRef, Input, type OnChanges, inject } from '@angular/core';

import { CoreSitesProvider } from '@providers/sites';

import { limitRules } from './limit-rules';

/** Puts style rules of a site into the page, for the elements inside `prefix` alone. */
@Component({ selector: 'core-style', template: '', host: { hidden: '' } })
export class CoreStyleComponent implements OnChanges {
  @Input() css?: string | null;
  /** A selector. Without it the rules would style the whole application, so they style nothing. */
  @Input() prefix?: string | null;

  private readonly siteUrl = inject(CoreSitesProvider).getCurrentSite()?.getURL();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngOnChanges(): void {
    const style = document.createElement('style');
    style.textContent = this.css && this.prefix ? limitRules(this.css, this.prefix, this.siteUrl) : '';
    this.element.replaceChildren(style);
  }
}
