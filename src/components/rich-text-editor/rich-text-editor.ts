import {
  type AfterViewInit,
  Component,
  type DoCheck,
  ElementRef,
  EventEmitter,
  Input,
  NgZone,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  ViewChild,
  forwardRef,
  inject,
} from '@angular/core';
import { type AbstractControl, type ControlValueAccessor, NG_VALUE_ACCESSOR } from '@angular/forms';
import type { Subscription } from 'rxjs';

import { CoreConstants } from '@core/constants';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAppProvider } from '@providers/app';
import { CoreConfigProvider } from '@providers/config';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreIconComponent } from '../icon/icon';
import { cleanPasted, cleanSource, isEmptyText, readArea, textToMarkup, toElements } from './markup';

type Style = 'b' | 'i' | 'u' | 'strike' | 'p' | 'h1' | 'h2' | 'h3' | 'ul' | 'ol';

interface Format {
  icon: string;
  label: string;
  command: string;
  value?: string;
  style?: Style;
  /** Tells buttons with the same icon apart. */
  digit?: string;
}

const FORMATS: Format[] = [
  { icon: 'fa-bold', label: 'core.editor.bold', command: 'bold', style: 'b' },
  { icon: 'fa-italic', label: 'core.editor.italic', command: 'italic', style: 'i' },
  { icon: 'fa-underline', label: 'core.editor.underline', command: 'underline', style: 'u' },
  { icon: 'fa-strikethrough', label: 'core.editor.strike', command: 'strikeThrough', style: 'strike' },
  { icon: 'fa-paragraph', label: 'core.editor.p', command: 'formatBlock', value: '<p>', style: 'p' },
  { icon: 'fa-header', label: 'core.editor.h1', command: 'formatBlock', value: '<h1>', style: 'h1', digit: '1' },
  { icon: 'fa-header', label: 'core.editor.h2', command: 'formatBlock', value: '<h2>', style: 'h2', digit: '2' },
  { icon: 'fa-header', label: 'core.editor.h3', command: 'formatBlock', value: '<h3>', style: 'h3', digit: '3' },
  { icon: 'fa-list-ul', label: 'core.editor.unorderedlist', command: 'insertUnorderedList', style: 'ul' },
  { icon: 'fa-list-ol', label: 'core.editor.orderedlist', command: 'insertOrderedList', style: 'ol' },
  { icon: 'fa-eraser', label: 'core.editor.clear', command: 'removeFormat' },
];
const ELEMENTS: Record<Style, string> = {
  b: 'b, strong',
  i: 'i, em',
  u: 'u',
  strike: 's, strike, del',
  p: 'p',
  h1: 'h1',
  h2: 'h2',
  h3: 'h3',
  ul: 'ul',
  ol: 'ol',
};
const STYLES = Object.keys(ELEMENTS) as Style[];
/** Of a toolbar button, in pixels. */
const BUTTON_WIDTH = 48;

/** Edits a text of the site, which is HTML: as it will look, or in a plain field. */
@Component({
  selector: 'core-rich-text-editor',
  imports: [CoreIconComponent, CoreTranslatePipe],
  templateUrl: 'rich-text-editor.html',
  styleUrl: 'rich-text-editor.scss',
  host: { '[class.ng-invalid]': 'control?.invalid', '[class.ng-dirty]': 'control?.dirty' },
  providers: [{ provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => CoreRichTextEditorComponent), multi: true }],
})
export class CoreRichTextEditorComponent implements AfterViewInit, ControlValueAccessor, DoCheck, OnChanges, OnDestroy {
  @Input() control?: AbstractControl | null;
  /** Ready text. */
  @Input() placeholder?: string | null = '';
  /** Name of the plain field that holds the text for the form around the editor. */
  @Input() name?: string | null;
  /** Who owns the files in the text. */
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  @Output() readonly contentChanged = new EventEmitter<string>();

  @ViewChild('editor', { static: true }) editor!: ElementRef<HTMLElement>;
  @ViewChild('textarea', { static: true }) textarea!: ElementRef<HTMLTextAreaElement>;
  @ViewChild('strip', { static: true }) strip!: ElementRef<HTMLElement>;

  rteEnabled = false;
  toolbarStyles = Object.fromEntries(STYLES.map((style) => [style, false])) as Record<Style, boolean>;
  toolbarHidden = false;
  toolbarArrows = false;
  toolbarPrevHidden = true;
  toolbarNextHidden = true;
  numToolbarButtons = 6;
  isEmpty = true;
  isDisabled = false;
  /** The toolbar is one stop of the tab key; the arrow keys lead from button to button. */
  reachableButton = 0;

  readonly formats = FORMATS;
  readonly isPhone: boolean;

  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly zone = inject(NgZone);
  private readonly resizeObserver = new ResizeObserver(() => this.zone.run(() => this.measureToolbar()));
  private readonly onSelection = (): void => this.selectionChanged();

  private text = '';
  private authored = new WeakSet<Element>();
  private addresses = new Map<string, string>();
  private selection?: Range;
  private changes?: Subscription;
  private onChange?: (text: string) => void;
  private onTouched?: () => void;

  constructor() {
    const app = inject(CoreAppProvider);
    this.isPhone = !app.isWide() && (app.isMobile() || matchMedia('(pointer: coarse)').matches);
  }

  ngOnChanges({ control }: SimpleChanges): void {
    if (control) {
      this.changes?.unsubscribe();
      this.changes = this.control?.valueChanges.subscribe((value) => this.show(value));
      if (this.control) {
        this.show(this.control.value);
      }
    }
  }

  async ngAfterViewInit(): Promise<void> {
    this.resizeObserver.observe(this.strip.nativeElement);
    this.zone.runOutsideAngular(() => document.addEventListener('selectionchange', this.onSelection));

    const isWanted = await this.config.get(CoreConstants.SETTINGS_RICH_TEXT_EDITOR, true).catch(() => true);
    this.rteEnabled = !!isWanted && this.domUtils.isRichTextEditorSupported();
  }

  /** Forms switch their controls on and off without a word. */
  ngDoCheck(): void {
    if (this.control) {
      this.isDisabled = this.control.disabled;
    }
  }

  ngOnDestroy(): void {
    this.changes?.unsubscribe();
    this.resizeObserver.disconnect();
    document.removeEventListener('selectionchange', this.onSelection);
  }

  clearText(): void {
    this.show('');
    this.publish('');
  }

  writeValue(text: string | null): void {
    this.show(text);
  }

  registerOnChange(onChange: (text: string) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(onTouched: () => void): void {
    this.onTouched = onTouched;
  }

  setDisabledState(isDisabled: boolean): void {
    this.isDisabled = isDisabled;
  }

  /** Text that stands in no paragraph would get one only with the second line. */
  areaEntered(): void {
    const area = this.editor.nativeElement;
    this.toolbarHidden = false;
    if (this.isEmpty && !area.firstElementChild) {
      area.innerHTML = '<p><br></p>';
    }
  }

  /** Something was typed into the area, or done to it. */
  areaChanged(): void {
    const area = this.editor.nativeElement;
    this.isEmpty = isEmptyText(area) && !area.querySelector('li, h1, h2, h3');
    const text = readArea(area, this.authored, this.addresses);
    this.textarea.nativeElement.value = text;
    this.publish(text);
    this.selectionChanged();
    this.keepCursorInView();
  }

  sourceChanged(): void {
    this.publish(this.textarea.nativeElement.value);
  }

  /** What nobody may see leaves the text when the field is left, and not under the user's fingers. */
  sourceLeft(): void {
    const field = this.textarea.nativeElement;
    const text = cleanSource(field.value);
    if (text !== field.value) {
      field.value = text;
      this.publish(text);
    }
    this.left();
  }

  left(): void {
    this.onTouched?.();
    this.control?.markAsTouched();
  }

  toggleEditor(): void {
    if (!this.rteEnabled) {
      this.fillArea(this.text);
    }
    this.rteEnabled = !this.rteEnabled;
    // The other area is hidden until the screen has been refreshed.
    setTimeout(() => (this.rteEnabled ? this.editor : this.textarea).nativeElement.focus());
  }

  applyFormat({ command, value }: Format): void {
    this.restoreSelection();
    this.prepareCommands();

    if (command === 'removeFormat') {
      document.execCommand(command);
      document.execCommand('formatBlock', false, '<p>');
    } else {
      // A second tap on a heading makes it a paragraph again.
      const isOn = value && value !== '<p>' && this.toolbarStyles[value.slice(1, -1) as Style];
      document.execCommand(command, false, isOn ? '<p>' : value);
    }
    this.areaChanged();
  }

  /** Browsers differ in what they make of a new line and of bold letters, until they are told. */
  prepareCommands(): void {
    document.execCommand('defaultParagraphSeparator', false, 'p');
    document.execCommand('styleWithCSS', false, 'false');
  }

  /** Office programs and web pages bring their looks along. */
  paste(event: ClipboardEvent | DragEvent): void {
    const data = event instanceof ClipboardEvent ? event.clipboardData : event.dataTransfer;
    const html = data?.getData('text/html');
    const text = data?.getData('text/plain');
    event.preventDefault();

    if (event instanceof DragEvent) {
      this.moveCursorTo(event);
    }
    const markup = html ? cleanPasted(html) : text ? textToMarkup(text) : '';
    if (markup) {
      this.prepareCommands();
      document.execCommand('insertHTML', false, markup);
      this.areaChanged();
    } else if (data?.files.length) {
      this.domUtils.showToast('core.editor.nofiles', true, 4000);
    }
  }

  toolbarPrev(): void {
    this.scrollToolbar(-1);
  }

  toolbarNext(): void {
    this.scrollToolbar(1);
  }

  updateArrows(): void {
    const { scrollLeft, scrollWidth, clientWidth } = this.strip.nativeElement;
    // Counted from the start of the line, which lies on the right in some languages.
    const position = Math.abs(scrollLeft);
    this.toolbarPrevHidden = position < 2;
    this.toolbarNextHidden = position > scrollWidth - clientWidth - 2;
  }

  hideToolbar(event: Event): void {
    this.stopBubble(event);
    this.toolbarHidden = true;
  }

  /** Pressing a button must take neither the focus nor the selection from the text. */
  stopBubble(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
  }

  moveInToolbar(event: KeyboardEvent): void {
    const buttons = Array.from(this.strip.nativeElement.querySelectorAll<HTMLButtonElement>('button'));
    const enabled = buttons.filter(({ disabled }) => !disabled);
    const position = enabled.indexOf(event.target as HTMLButtonElement);
    const forward = getComputedStyle(this.strip.nativeElement).direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
    const targets: Record<string, number> = {
      ArrowLeft: position - 1,
      ArrowRight: position - 1,
      [forward]: position + 1,
      Home: 0,
      End: enabled.length - 1,
    };

    if (event.key in targets) {
      const button = enabled[(targets[event.key] + enabled.length) % enabled.length];
      event.preventDefault();
      this.reachableButton = buttons.indexOf(button);
      button.focus();
    }
  }

  /** Shows a value that comes from the screen. */
  private show(value: unknown): void {
    const text = typeof value === 'string' ? value : '';
    if (text !== this.text || !this.textarea.nativeElement.value) {
      this.text = text;
      this.textarea.nativeElement.value = text;
      this.fillArea(text);
    }
  }

  private fillArea(text: string): void {
    const area = this.editor.nativeElement;
    area.replaceChildren(toElements(this.textUtils.formatHtmlLines(text)));
    this.authored = new WeakSet(area.querySelectorAll('[style], span, font'));
    this.isEmpty = isEmptyText(area);
    void this.showFiles(area);
  }

  /** The web view can't load the site's files from their addresses, which the text keeps. */
  private async showFiles(area: HTMLElement): Promise<void> {
    const { site } = this;

    await Promise.all(
      Array.from(area.querySelectorAll('[src]'), async (element) => {
        const address = element.getAttribute('src')!;
        if (site?.containsUrl(address)) {
          const shown = await this.filepool.getSrcByUrl(
            site.getId(),
            address,
            this.component ?? undefined,
            this.componentId ?? undefined,
            0,
            true,
            true,
          );
          this.addresses.set(shown, address);
          element.setAttribute('src', shown);
        }
      }),
    );
  }

  private publish(text: string): void {
    if (text === this.text) {
      return;
    }
    this.text = text;
    this.onChange?.(text);
    if (this.control && this.control.value !== text) {
      this.control.markAsDirty();
      this.control.setValue(text);
    }
    this.contentChanged.emit(text);
  }

  private selectionChanged(): void {
    const selection = document.getSelection();
    const area = this.editor.nativeElement;
    if (!selection?.rangeCount || !area.contains(selection.anchorNode)) {
      return;
    }
    this.selection = selection.getRangeAt(0).cloneRange();
    const node = selection.anchorNode!;
    const element = node instanceof Element ? node : node.parentElement!;
    const isInHeading = !!element.closest('h1, h2, h3, h4, h5, h6');
    const styles = Object.fromEntries(
      STYLES.map((style) => {
        const match = element.closest(ELEMENTS[style]);

        return [style, !!match && area.contains(match) && match !== area];
      }),
    ) as Record<Style, boolean>;
    // What the next letter will be; headings are bold by themselves.
    styles.b ||= !isInHeading && document.queryCommandState('bold');
    styles.i ||= document.queryCommandState('italic');
    styles.u ||= !element.closest('a') && document.queryCommandState('underline');
    styles.strike ||= document.queryCommandState('strikeThrough');

    if (STYLES.some((style) => styles[style] !== this.toolbarStyles[style])) {
      this.zone.run(() => (this.toolbarStyles = styles));
    }
  }

  private restoreSelection(): void {
    const area = this.editor.nativeElement;
    if (document.activeElement !== area) {
      const { selection } = this;
      area.focus();
      if (selection) {
        document.getSelection()?.removeAllRanges();
        document.getSelection()?.addRange(selection);
      }
    }
  }

  private moveCursorTo({ clientX, clientY }: DragEvent): void {
    const range = document.caretRangeFromPoint?.(clientX, clientY);
    if (range) {
      this.editor.nativeElement.focus();
      document.getSelection()?.removeAllRanges();
      document.getSelection()?.addRange(range);
    }
  }

  /** The toolbar stays at the foot of the screen, over the line that is being written. */
  private keepCursorInView(): void {
    const cursor = document.getSelection()?.rangeCount ? document.getSelection()!.getRangeAt(0).getBoundingClientRect() : undefined;
    const toolbar = this.strip.nativeElement.getBoundingClientRect();
    if (cursor?.height && toolbar.height && cursor.bottom > toolbar.top) {
      const line = document.getSelection()!.anchorNode;
      (line instanceof HTMLElement ? line : line?.parentElement)?.scrollIntoView({ block: 'center' });
    }
  }

  private measureToolbar(): void {
    const { clientWidth, children } = this.strip.nativeElement;
    if (clientWidth) {
      this.numToolbarButtons = Math.floor(clientWidth / BUTTON_WIDTH);
      this.toolbarArrows = this.numToolbarButtons < children.length;
      this.updateArrows();
    }
  }

  private scrollToolbar(direction: number): void {
    const strip = this.strip.nativeElement;
    const sign = getComputedStyle(strip).direction === 'rtl' ? -direction : direction;
    strip.scrollBy({ left: sign * Math.max(1, this.numToolbarButtons - 2) * BUTTON_WIDTH, behavior: 'smooth' });
  }
}
