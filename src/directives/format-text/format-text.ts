import {
  ChangeDetectionStrategy,
  Component,
  type DoCheck,
  ElementRef,
  EventEmitter,
  Input,
  NgZone,
  type OnChanges,
  type OnDestroy,
  Output,
  ViewContainerRef,
  ViewEncapsulation,
  inject,
} from '@angular/core';

import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreFilterDelegate } from '@providers/filter/delegate';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreFilterHelperProvider } from '@providers/filter/helper';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreTranslateProvider } from '@providers/translate';
import { Breather } from '@providers/utils/breather';
import { parseMarkup, sanitizeInPieces } from '@providers/utils/sanitizer';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { injectPageNav } from '../page-nav';
import { CollapsibleText } from './collapse';
import { highlight } from './highlight';
import { TextPlayers } from './players';
import { CoreTextElements } from './text-elements';

/** Shows a text of a site. Whatever stands in it, nothing of it runs in the application. */
@Component({
  selector: 'core-format-text',
  template: '',
  // Users write in other directions than the application does.
  host: { dir: 'auto' },
  styleUrl: 'format-text.scss',
  encapsulation: ViewEncapsulation.None,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CoreFormatTextDirective implements DoCheck, OnChanges, OnDestroy {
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
  private readonly players = new TextPlayers(inject(ViewContainerRef));
  private readonly elements = inject(CoreTextElements);
  private readonly filterDelegate = inject(CoreFilterDelegate);
  private readonly filterHelper = inject(CoreFilterHelperProvider);
  private readonly filterProvider = inject(CoreFilterProvider);
  private readonly getNav = injectPageNav();
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFormatTextDirective');
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);
  private collapsible?: CollapsibleText;
  /** Grows with every change, so that an older text that took longer doesn't replace a newer one. */
  private rendering = 0;
  private language = this.translate.version;
  /** The site's filters have changed the text. */
  private isFiltered = false;

  constructor() {
    this.zone.runOutsideAngular(() => {
      const onTap = (event: Event): void => this.tapped(event);
      this.element.addEventListener('click', onTap);
      this.element.addEventListener('auxclick', onTap);
    });
  }

  ngOnChanges(): void {
    this.language = this.translate.version;
    void this.zone.runOutsideAngular(() => this.render());
  }

  ngDoCheck(): void {
    // A text may hold its words in several languages. Others stay, with what the user has typed into their fields.
    if ((this.isFiltered || this.collapsible) && this.language !== this.translate.version) {
      this.ngOnChanges();
    }
  }

  ngOnDestroy(): void {
    this.rendering++;
    this.players.drop();
    this.collapsible?.destroy();
  }

  private async render(): Promise<void> {
    const rendering = ++this.rendering;
    const isCurrent = (): boolean => rendering === this.rendering;
    const { text, contextLevel, contextInstanceId: instanceId } = this;
    const siteId = this.siteId ?? undefined;
    const options = {
      clean: !!this.clean,
      singleLine: !!this.singleLine,
      filter: !!this.filter,
      wsNotFiltered: !!this.wsNotFiltered,
      courseId: this.courseId,
    };

    const filters = await this.filterHelper.getFilters(text, contextLevel, instanceId, options, siteId);
    const formatted = await this.filterProvider.formatText(text, options, filters, siteId);
    if (!isCurrent()) {
      return;
    }
    this.isFiltered = !!filters.length && formatted !== text;

    if (options.clean || !/[<&]/.test(formatted)) {
      // Most texts are names, and lists have hundreds of them.
      this.showPlain(formatted);
    } else {
      await this.showMarkup(formatted, isCurrent);
    }
    if (isCurrent()) {
      this.element.dir = this.findDirection();
    }
    if (!options.clean) {
      await this.handleElement(filters, isCurrent);
    }
    if (isCurrent() && this.afterRender.observed) {
      this.zone.run(() => this.afterRender.emit());
    }
  }

  /** Pictures alone, and tables of numbers, follow the page. "17 / 20" has an order of its own in every language. */
  private findDirection(): string {
    const text = this.element.textContent ?? '';

    return /\p{L}/u.test(text) ? 'auto' : /\d/.test(text) && !this.element.querySelector('table') ? 'ltr' : '';
  }

  /** Formulas, for one, are typeset where they stand. The text is there already, in case that fails. */
  private async handleElement(filters: string[], isCurrent: () => boolean): Promise<void> {
    for (const name of filters) {
      try {
        if (isCurrent()) {
          await this.filterDelegate.getEnabledHandler(name)?.handleElement?.(this.element);
        }
      } catch (error) {
        this.logger.warn(`The filter "${name}" failed`, error);
      }
    }
  }

  private showPlain(text: string): void {
    const target = this.prepareTarget();
    target.textContent = text;
    this.players.drop();
    target.classList.toggle('core-single-line', !!this.clean && !!this.singleLine);
    this.mark(target);
  }

  /** A long text comes piece by piece: its beginning at once, and the screen goes on answering. */
  private async showMarkup(html: string, isCurrent: () => boolean): Promise<void> {
    const owner = { siteId: this.siteId, component: this.component, componentId: this.componentId };
    const breather = new Breather(16);
    const shown: Promise<unknown>[] = [];
    let target: HTMLElement | undefined;

    for (const { content, parent } of sanitizeInPieces(parseMarkup(html))) {
      const show = this.elements.prepare(content, { ...owner, adaptImg: !!this.adaptImg, players: this.players });
      this.mark(content);

      if (!target) {
        target = this.prepareTarget();
      }
      if (this.elements.isRich(content)) {
        target.classList.add('core-rich-text');
      }
      (parent ?? target).append(...Array.from(content.childNodes));
      shown.push(show());

      await breather.breathe();
      if (!isCurrent()) {
        return;
      }
    }
    void Promise.all(shown).then(() => isCurrent() && this.players.drop());
  }

  /** Empties the element, and gives what the new text goes into. */
  private prepareTarget(): HTMLElement {
    const maxHeight = Number(this.maxHeight) || 0;
    this.players.takeOut();
    this.collapsible?.destroy();
    this.collapsible = undefined;
    this.element.classList.remove('core-rich-text', 'core-single-line');

    if (maxHeight <= 0) {
      this.element.replaceChildren();

      return this.element;
    }
    this.collapsible = new CollapsibleText(this.element, {
      maxHeight,
      moreText: this.translate.instant('core.showmore'),
      lessText: this.translate.instant('core.showless'),
      openText: this.fullOnClick ? () => this.openText() : undefined,
    });

    return this.collapsible.content;
  }

  private mark(element: HTMLElement): void {
    const words = this.highlight?.trim();
    if (words) {
      highlight(element, new RegExp(`(${this.textUtils.escapeForRegex(words)})`, 'gi'));
    }
  }

  private tapped(event: Event): void {
    const owner = { siteId: this.siteId, component: this.component, componentId: this.componentId };
    const isTap = event.type === 'click' && !event.defaultPrevented;

    if (this.elements.tapped(event, this.element, { ...owner, nav: this.getNav() }) || !isTap) {
      return;
    }
    if (!this.fullOnClick) {
      this.elements.enlarge(event, owner);
    } else if (getSelection()?.isCollapsed !== false) {
      this.openText();
    }
  }

  private openText(): void {
    this.zone.run(() =>
      this.textUtils.expandText(
        this.fullTitle || this.translate.instant('core.description'),
        this.text ?? '',
        this.component ?? undefined,
        this.componentId ?? undefined,
        [],
        !!this.filter,
        this.contextLevel ?? undefined,
        this.contextInstanceId ?? undefined,
        Number(this.courseId) || undefined,
      ),
    );
  }
}
