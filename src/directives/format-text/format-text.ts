import {
  Component,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  Output,
  ViewEncapsulation,
  inject,
} from '@angular/core';

import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreFilterHelperProvider } from '@providers/filter/helper';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreLinkOpener } from '@providers/utils/link-opener';
import { parseMarkup, sanitize } from '@providers/utils/sanitizer';

import { injectPageNav } from '../page-nav';

/** Shows a text of a site. */
@Component({
  selector: 'core-format-text',
  template: '',
  styleUrl: 'format-text.scss',
  encapsulation: ViewEncapsulation.None,
})
export class CoreFormatTextDirective implements OnChanges {
  @Input() text?: string | null;
  /** Site whose filters, files and links apply; the current one when there is none. */
  @Input() siteId?: string | null;
  /** Files of the text are stored for this pair. */
  @Input() component?: string | null;
  @Input() componentId?: string | number | null;
  /** Pictures are no wider than the text. */
  @Input({ transform: flagOn }) adaptImg: Flag = true;
  /** Shows plain text. */
  @Input({ transform: flag }) clean: Flag = false;
  /** Together with `clean`: on one line. */
  @Input({ transform: flag }) singleLine: Flag = false;
  /** A text that is higher, in pixels, is shown collapsed; 0 for no limit. */
  @Input() maxHeight?: number | string | null;
  /** A tap opens the text over the whole screen. */
  @Input({ transform: flag }) fullOnClick: Flag = false;
  @Input() fullTitle?: string | null;
  /** Words to mark in the text. */
  @Input() highlight?: string | null;
  /** The site's filters apply. */
  @Input({ transform: flagOn }) filter: Flag = true;
  /** Where the text belongs: "system", "user", "coursecat", "course", "module" or "block", with the id of the instance. */
  @Input() contextLevel?: string | null;
  @Input() contextInstanceId?: string | number | null;
  @Input() courseId?: string | number | null;
  /** The server has not run its filters on the text. */
  @Input({ transform: flag }) wsNotFiltered: Flag = false;

  /** Emits each time the text stands in the element. */
  @Output() readonly afterRender = new EventEmitter<void>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filterHelper = inject(CoreFilterHelperProvider);
  private readonly getNav = injectPageNav();
  private readonly opener = inject(CoreLinkOpener);
  /** Grows with every change, so that an older text that took longer doesn't replace a newer one. */
  private rendering = 0;

  constructor() {
    this.element.addEventListener('click', (event) => this.openLink(event));
  }

  ngOnChanges(): void {
    void this.render();
  }

  private async render(): Promise<void> {
    const rendering = ++this.rendering;
    const html = await this.filterHelper.formatTextInContext(
      this.text,
      this.contextLevel,
      this.contextInstanceId,
      {
        clean: !!this.clean,
        singleLine: !!this.singleLine,
        filter: !!this.filter,
        wsNotFiltered: !!this.wsNotFiltered,
        courseId: this.courseId,
      },
      this.siteId ?? undefined,
    );
    if (rendering !== this.rendering) {
      return;
    }

    if (this.clean) {
      this.element.textContent = html;
    } else {
      const content = parseMarkup(html);
      sanitize(content);
      content.querySelectorAll('img').forEach((image) => image.classList.toggle('core-media-adapt-width', !!this.adaptImg));
      this.element.replaceChildren(...Array.from(content.childNodes));
    }
    this.afterRender.emit();
  }

  private openLink(event: Event): void {
    const link = (event.target as Element).closest('a[href], area[href]');
    if (link && this.element.contains(link)) {
      event.preventDefault();
      event.stopPropagation();
      this.opener
        .open(link.getAttribute('href')!, { capture: true, nav: this.getNav() })
        .catch((error) => this.domUtils.showErrorModal(error));
    }
  }
}
