import {
  type AfterViewInit,
  ChangeDetectorRef,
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
import { CORE_FORM_AROUND, CoreFormDraft } from '@directives/form-draft';
import { CoreTextElements } from '@directives/format-text/text-elements';
import { injectPageNav } from '@directives/page-nav';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAppProvider } from '@providers/app';
import { CoreConfigProvider } from '@providers/config';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { SITE_ADDRESS } from '@providers/utils/file-names';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { divideItem, endStylesWithLines, formatLines, isInLongItem } from './blocks';
import { endSelectionWithLine, replaceAll, returnBehind, textBefore } from './cursor';
import { type CoreTextFormat, type CoreTextStyles, STYLED, STYLES } from './formats';
import { CoreTextFormulas } from './formulas';
import { CoreTextHistory } from './history';
import { cleanPasted, holdTogether, isEmptyText, readArea, replaceFrames, styleOf, textToMarkup } from './markup';
import { CoreTextSource, cleanSource } from './source';
import { CoreRichTextToolbarComponent } from './toolbar';

/** A typed text, and the text that the screen had given before. */
interface Draft {
  given: string;
  text: string;
}

/** Edits a text of the site, which is HTML: as it will look, or in a plain field. */
@Component({
  selector: 'core-rich-text-editor',
  imports: [CoreRichTextToolbarComponent, CoreTranslatePipe],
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
  /** The owner of the files in the text. */
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  @Output() readonly contentChanged = new EventEmitter<string>();

  @ViewChild('editor', { static: true }) editor!: ElementRef<HTMLElement>;
  @ViewChild('textarea', { static: true }) textarea!: ElementRef<HTMLTextAreaElement>;
  @ViewChild(CoreRichTextToolbarComponent, { read: ElementRef }) toolbar?: ElementRef<HTMLElement>;

  rteEnabled: boolean;
  toolbarStyles = Object.fromEntries(STYLES.map((style) => [style, false])) as CoreTextStyles;
  toolbarHidden = false;
  isEmpty = true;
  isDisabled = false;
  /** A text that was typed before a reload or a crash. */
  recovered?: Draft;

  readonly isPhone: boolean;

  private readonly changeDetector = inject(ChangeDetectorRef);
  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly elements = inject(CoreTextElements);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly form = inject(CORE_FORM_AROUND, { optional: true });
  private readonly getNav = injectPageNav();
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly zone = inject(NgZone);
  private readonly onSelection = (): void => this.selectionChanged();
  private readonly draft = new CoreFormDraft<Draft>();
  private readonly history = new CoreTextHistory(() => this.editor.nativeElement);
  private readonly formulas = new CoreTextFormulas(() => this.editor.nativeElement);

  private text = '';
  /** What the screen has put into the control. */
  private given = '';
  private isDragging = false;
  /** Several commands of the browser make one change. */
  private isChanging = false;
  /** The area doesn't show it yet. */
  private isSourceChanged = false;
  private authored = new Set<string>();
  private source?: CoreTextSource;
  private selection?: Range;
  private changes?: Subscription;
  private onChange?: (text: string) => void;
  private onTouched?: () => void;

  constructor() {
    const app = inject(CoreAppProvider);
    this.isPhone = !app.isWide() && app.hasScreenKeyboard();
    this.rteEnabled = this.domUtils.isRichTextEditorSupported();
    // Few people want the plain field; everybody else should not see it first.
    this.config
      .get(CoreConstants.SETTINGS_RICH_TEXT_EDITOR, true)
      .then((isWanted) => (this.rteEnabled &&= !!isWanted))
      .catch(() => undefined);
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

  ngAfterViewInit(): void {
    this.zone.runOutsideAngular(() => document.addEventListener('selectionchange', this.onSelection));
    void this.recover();
  }

  /** Forms switch their controls on and off without a word. */
  ngDoCheck(): void {
    if (this.control) {
      this.isDisabled = this.control.disabled;
    }
  }

  ngOnDestroy(): void {
    this.changes?.unsubscribe();
    document.removeEventListener('selectionchange', this.onSelection);
  }

  get isReadOnly(): boolean {
    return this.isDisabled || !!this.form?.isLocked;
  }

  /** The editor shows the recovered text. */
  get isRecovered(): boolean {
    return this.recovered?.text === this.text;
  }

  clearText(): void {
    this.recovered = undefined;
    this.given = '';
    this.replaceText('');
  }

  /** Switches between the recovered text and the one that was there in its place. */
  toggleRecovered(): void {
    this.replaceText(this.isRecovered ? this.given : this.recovered!.text);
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

  areaEntered(): void {
    this.toolbarHidden = false;
    this.keepParagraph();
  }

  /** Called before each change. */
  prepareChange(event: InputEvent): void {
    const { inputType } = event;
    if (inputType.startsWith('history')) {
      event.preventDefault();
      this.undo(inputType === 'historyUndo' ? -1 : 1);
    } else if (event.cancelable && inputType === 'insertParagraph' && isInLongItem(this.editor.nativeElement)) {
      event.preventDefault();
      this.change(divideItem);
    } else if (!this.isChanging) {
      if (!event.isComposing) {
        this.prepareCommands();
      }
      if (inputType.startsWith('insert')) {
        this.formulas.close();
      }
    }
  }

  /** While it grows, the browser has all of it selected. */
  wordBegun(): void {
    this.history.prepare(true);
  }

  /** The browser calls for its own history only while that has something to give. */
  keyPressed(event: KeyboardEvent): void {
    // On keyboards with other letters the place of the key counts.
    const key = /^[a-z]$/i.test(event.key) ? event.key.toLowerCase() : event.code.slice(3).toLowerCase();
    const isRedo = (key === 'z' && event.shiftKey) || (key === 'y' && event.ctrlKey);
    if ((event.ctrlKey || event.metaKey) && !event.altKey && !event.isComposing && (key === 'z' || isRedo)) {
      event.preventDefault();
      this.undo(isRedo ? 1 : -1);
    }
  }

  /** Something was typed into the area, or done to it. */
  areaChanged({ inputType, data }: Partial<InputEvent> = {}): void {
    if (!this.isChanging) {
      this.formulas.open(inputType === 'insertText' ? data : undefined);
      this.keepParagraph();
      // What is dragged is deleted first.
      if (inputType !== 'deleteByDrag') {
        this.history.add(inputType);
      }
      this.readArea();
    }
  }

  sourceChanged(): void {
    this.isSourceChanged = true;
    this.typed(this.textarea.nativeElement.value);
  }

  /** Removes what may not be shown when the field is left, and not while the user is typing. */
  sourceLeft(): void {
    const field = this.textarea.nativeElement;
    const text = cleanSource(field.value, this.given);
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
    this.rteEnabled = !this.rteEnabled;
    // A hidden area takes no focus.
    this.changeDetector.detectChanges();
    if (this.rteEnabled) {
      this.restoreSelection();
      // Who has only looked at the source goes on as before, and can still undo.
      if (this.isSourceChanged) {
        this.fillArea(this.text);
        this.keepParagraph();
      }
    } else {
      this.textarea.nativeElement.focus();
    }
  }

  applyFormat({ command, style }: CoreTextFormat): void {
    this.restoreSelection();
    const area = this.editor.nativeElement;
    const selection = document.getSelection()!;
    const before = selection.isCollapsed ? textBefore(area, selection) : '';

    this.change(() => {
      if (command?.endsWith('List')) {
        endStylesWithLines(area);
      }
      if (command) {
        document.execCommand(command);
      } else {
        // A second tap on a heading makes it a paragraph again.
        formatLines(area, this.toolbarStyles[style!] ? 'p' : style!);
      }
      if (command === 'removeFormat' && /^h\d$/i.test(document.queryCommandValue('formatBlock'))) {
        formatLines(area, 'p');
      }
      // A new list takes the cursor to the start of its line. The letters of formulas count, too.
      this.formulas.show();
      if (before) {
        returnBehind(area, before);
      }
    });
  }

  /** The browser itself moves text within the area. */
  dragged(isDragging: boolean): void {
    this.isDragging = isDragging;
  }

  drop(event: DragEvent): void {
    if (!this.isDragging) {
      this.moveCursorTo(event);
      this.paste(event);
    }
  }

  /** Office programs and web pages bring their looks along. */
  paste(event: ClipboardEvent | DragEvent): void {
    const data = event instanceof ClipboardEvent ? event.clipboardData : event.dataTransfer;
    const html = data?.getData('text/html');
    const text = data?.getData('text/plain');
    event.preventDefault();

    const markup = html ? cleanPasted(html, this.given) : text ? textToMarkup(text) : '';
    if (markup) {
      this.change(() => {
        if (markup.startsWith('<p>')) {
          this.leaveEmptied();
        }
        if (markup.startsWith('<') && isInLongItem(this.editor.nativeElement)) {
          divideItem();
          document.getSelection()!.modify('move', 'backward', 'character');
        }
        document.execCommand('insertHTML', false, holdTogether(this.formulas.hideIn(markup)));
      });
    }
    const countFiles = (source = ''): number => source.split(/<(?:img|video|audio)\b/i).length;
    if (countFiles(html) > countFiles(markup) || (!markup && data?.files.length)) {
      this.domUtils.showToast('core.editor.nofiles', true, 4000);
    }
  }

  /** When the whole text is replaced, its first heading or list would stay, and take up all of the new one. */
  private leaveEmptied(): void {
    const area = this.editor.nativeElement;
    const selection = document.getSelection()!;
    const lettersOf = (text: string): string => text.replace(/\s/g, '');
    if (!selection.isCollapsed && lettersOf(`${selection}`) === lettersOf(area.innerText)) {
      document.execCommand('delete');
    }
    if (isEmptyText(area)) {
      area.replaceChildren();
      this.keepParagraph();
    }
  }

  /** Nothing in the text acts by itself, such as a button that would send the form. Where nobody writes, links open. */
  tapped(event: Event): void {
    const { component, componentId } = this;
    if (!(event.target as Element).closest('summary')) {
      event.preventDefault();
    }
    if (this.isReadOnly) {
      this.elements.tapped(event, this.editor.nativeElement, { component, componentId, nav: this.getNav() });
    } else if (event instanceof MouseEvent && event.detail > 2) {
      endSelectionWithLine();
    } else if (event instanceof MouseEvent && event.target instanceof HTMLImageElement) {
      // The browser leaves the cursor where it was, perhaps outside, and then nothing takes what is typed.
      this.moveCursorTo(event);
    }
  }

  /** Shows a value that comes from the screen. */
  private show(value: unknown): void {
    const text = typeof value === 'string' ? value : '';
    if (text !== this.text) {
      // A form that is emptied has been sent.
      this.recovered = text ? this.recovered : undefined;
      this.text = text;
      this.given = text;
      this.fill(text);
      this.draft.set(undefined);
      if (this.recovered?.given === text) {
        // Not before everybody has heard of the screen's own value.
        void Promise.resolve().then(() => this.toggleRecovered());
      }
    }
  }

  private async recover(): Promise<void> {
    const draft = await this.draft.read(this.component, this.componentId, this.name);
    if (draft && draft.text !== this.text) {
      this.recovered = draft;
      // If the text has been changed elsewhere since, the user decides.
      if (draft.given === this.text) {
        this.toggleRecovered();
      }
    }
  }

  /** Called for each change. A user who goes on typing has accepted the recovered text. */
  private typed(text: string): void {
    if (this.isRecovered) {
      this.recovered = undefined;
    }
    this.publish(text);
  }

  private replaceText(text: string): void {
    this.fill(text);
    this.publish(text);
  }

  private fill(text: string): void {
    this.textarea.nativeElement.value = text;
    this.fillArea(text);
  }

  private fillArea(text: string): void {
    const area = this.editor.nativeElement;
    this.isSourceChanged = false;
    this.source = new CoreTextSource(this.textUtils.formatHtmlLines(text), text);
    const { content } = this.source;
    replaceFrames(content);
    content.querySelectorAll('[src]').forEach((element) => void this.showFile(element));
    replaceAll(area, content);
    this.history.clear();
    this.authored = new Set(Array.from(area.querySelectorAll('[style], span, font'), styleOf));
    this.isEmpty = isEmptyText(area);
  }

  /** The web view can't load a file of the site from its address, which the text keeps. */
  private async showFile(element: Element): Promise<void> {
    const { site, component, componentId } = this;
    const address = element.getAttribute('src')!;
    element.removeAttribute(SITE_ADDRESS);
    const show = (shown: string): void => {
      element.setAttribute(SITE_ADDRESS, address);
      element.setAttribute('src', shown);
    };

    if (site?.containsUrl(address)) {
      show(site.getFileUrl(address));
      show(
        await this.filepool.getSrcByUrl(
          site.getId(),
          address,
          component ?? undefined,
          componentId ?? undefined,
          0,
          true,
          true,
        ),
      );
    }
  }

  private publish(text: string): void {
    if (text === this.text) {
      return;
    }
    this.text = text;
    this.draft.set(text === this.given ? undefined : { given: this.given, text });
    this.onChange?.(text);
    if (this.control && this.control.value !== text) {
      this.control.markAsDirty();
      this.control.setValue(text);
    }
    this.contentChanged.emit(text);
  }

  /** Typing and other changes, and what takes them back, end here. */
  private readArea(): void {
    const area = this.editor.nativeElement;
    area.querySelectorAll(`img:not([${SITE_ADDRESS}])`).forEach((picture) => void this.showFile(picture));
    this.isEmpty = isEmptyText(area) && !area.querySelector('li, h1, h2, h3');
    const text = readArea(area, this.authored, this.source);
    this.textarea.nativeElement.value = text;
    this.typed(text);
    this.selectionChanged();
    this.keepCursorInView();
  }

  /** One step to undo, however many commands of the browser it takes. */
  private change(work: () => void): void {
    this.prepareCommands();
    this.formulas.hide();
    this.isChanging = true;
    try {
      work();
    } finally {
      this.formulas.show();
      this.isChanging = false;
      this.areaChanged();
      this.tellForms();
    }
  }

  private prepareCommands(): void {
    // Browsers differ in what they make of a new line and of bold letters, until they are told.
    document.execCommand('defaultParagraphSeparator', false, 'p');
    document.execCommand('styleWithCSS', false, 'false');
    this.history.prepare();
  }

  private undo(by: -1 | 1): void {
    if (this.history.move(by)) {
      document.getSelection()!.anchorNode!.parentElement!.scrollIntoView({ block: 'nearest' });
      this.readArea();
      this.tellForms();
    }
  }

  /** Some listen for what is typed around them, and what was pasted or undone is as good as that. */
  private tellForms(): void {
    this.textarea.nativeElement.parentElement!.dispatchEvent(new Event('input', { bubbles: true }));
  }

  /** One Backspace too many takes the last one away, and then nothing takes what is typed. */
  private keepParagraph(): void {
    const area = this.editor.nativeElement;
    if (isEmptyText(area) && !area.querySelector(':not(br)')) {
      area.innerHTML = '<p><br></p>';
      // Firefox would write before it.
      document.getSelection()?.collapse(area.firstElementChild, 0);
    }
  }

  private selectionChanged(): void {
    const selection = document.getSelection();
    const area = this.editor.nativeElement;
    if (!selection?.rangeCount || !area.contains(selection.anchorNode)) {
      return;
    }
    this.selection = selection.getRangeAt(0).cloneRange();
    if (this.toolbarHidden && !selection.isCollapsed) {
      // The user has selected something, and probably wants to change it.
      this.zone.run(() => (this.toolbarHidden = false));
    }
    const node = selection.anchorNode!;
    const element = node instanceof Element ? node : node.parentElement!;
    const isInHeading = !!element.closest('h1, h2, h3, h4, h5, h6');
    const styles = Object.fromEntries(
      STYLES.map((style) => {
        const match = element.closest(STYLED[style]);

        return [style, !!match && area.contains(match) && match !== area];
      }),
    ) as CoreTextStyles;
    // Browsers make lists within paragraphs.
    styles.p &&= !styles.ul && !styles.ol;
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

  private moveCursorTo({ clientX, clientY }: MouseEvent): void {
    const range = document.caretRangeFromPoint?.(clientX, clientY);
    if (range) {
      this.editor.nativeElement.focus();
      document.getSelection()?.removeAllRanges();
      document.getSelection()?.addRange(range);
    }
  }

  /** The toolbar stays at the foot of the screen, over the line that is being written. */
  private keepCursorInView(): void {
    const selection = document.getSelection();
    const toolbar = this.toolbar?.nativeElement.getBoundingClientRect();
    const cursor = selection?.type === 'Caret' ? selection.getRangeAt(0).getBoundingClientRect() : undefined;
    const hidden = cursor?.height && toolbar?.height ? cursor.bottom - toolbar.top : 0;
    if (hidden > 0) {
      const by = hidden + cursor!.height;
      const page = this.editor.nativeElement.closest('ion-content');
      // Some boxes on a page scroll by themselves, such as the slides of a lesson.
      for (let box: Element | null = this.editor.nativeElement; box && box !== page; box = box.parentElement) {
        const { scrollTop } = box;
        box.scrollTop += by;
        if (box.scrollTop !== scrollTop) {
          return;
        }
      }
      void page?.scrollByPoint(0, by, 0);
    }
  }
}
