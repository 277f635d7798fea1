import {
  Component,
  ElementRef,
  type EmbeddedViewRef,
  Input,
  type OnChanges,
  type OnDestroy,
  type SimpleChanges,
  type TemplateRef,
  ViewChild,
  ViewContainerRef,
  inject,
} from '@angular/core';

import { CoreFormatTextDirective } from '@directives/format-text/format-text';
import { CoreLinkDirective } from '@directives/link';

import type { CoreWrittenTemplate } from '../../written-template';

/** Where something of the application stands in a written template. */
export interface CoreWrittenPlace<T> {
  /** The name that is written there; nothing at the head of an entry. */
  $implicit: string;
  /** Outside of the repeated part the first one. */
  entry: T;
  isInTable: boolean;
}

/** One drawing of the repeated part, or of what stands around it. */
interface Drawing<T> {
  entry: T;
  begin: Comment;
  end: Comment;
  views: EmbeddedViewRef<unknown>[];
  /** Hand over what has changed in the entry. */
  updates: (() => void)[];
}

/** As many entries are drawn at once: a phone shows no more, and many take a second there. */
const ENTRIES_AT_ONCE = 5;

/** Nothing in it can lie over the rest of the screen. */
const IN_PLACE = 'position: relative; overflow: clip; overflow-clip-margin: 4px; contain: layout';

/**
 * Shows markup that people have written, with parts of the application in it. It needs no compiler, since nothing in such
 * markup is code.
 */
@Component({
  selector: 'core-written',
  imports: [CoreFormatTextDirective, CoreLinkDirective],
  template: `<ng-container #views />
    <ng-template #text let-text>
      <core-format-text filter="false" [text]="text" [component]="component" [componentId]="componentId" />
    </ng-template>
    <ng-template #link
      ><a core-link capture="true"><ng-container /></a
    ></ng-template>`,
  styles: ':host { display: block; }',
})
export class CoreWrittenComponent<T extends { id: number }> implements OnChanges, OnDestroy {
  @ViewChild('views', { read: ViewContainerRef, static: true }) private container!: ViewContainerRef;
  @ViewChild('text', { static: true }) private text!: TemplateRef<{ $implicit: string }>;
  @ViewChild('link', { static: true }) private link!: TemplateRef<unknown>;

  @Input({ required: true }) template!: CoreWrittenTemplate;
  /** The repeated part is drawn for each. */
  @Input() entries: T[] = [];
  /** What stands for a name among the text. */
  @Input({ required: true }) part!: TemplateRef<CoreWrittenPlace<T>>;
  /** What stands before each entry. */
  @Input() head?: TemplateRef<CoreWrittenPlace<T>>;
  /** What stands for a name in an attribute. */
  @Input() textOf: (name: string, entry: T) => string = () => '';
  /** Class of the element around it all, for the look of tables and pictures, or for the `prefix` of a `core-style`. */
  @Input() cssClass = '';
  /** Class of the element around each entry. There is none in a table. */
  @Input() entryClass = '';
  /** The place that the files of the texts are stored for. */
  @Input() component?: string;
  @Input() componentId?: string | number;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private frame?: Drawing<T>;
  /** The repeated part as it was written, and where its entries begin. */
  private repeated?: { source: Element; begin: Comment };
  private drawn = new Map<number, Drawing<T>>();
  private drawingMore?: ReturnType<typeof setTimeout>;

  ngOnChanges({ template }: SimpleChanges): void {
    if (template) {
      this.container.clear();
      this.drawn.clear();
      this.repeated = undefined;
      const outer = document.createElement('div');
      outer.style.cssText = IN_PLACE;
      const inner = document.createElement('div');
      inner.className = `core-template ${this.cssClass}`;
      outer.append(inner);
      this.frame = this.draw(this.entries[0], (frame) => {
        inner.append(frame.begin, ...this.drawAll(this.template.content, frame), frame.end);
      });
      this.element.replaceChildren(outer);
    } else {
      this.update(this.frame!, this.entries[0]);
    }
    this.drawEntries();
  }

  ngOnDestroy(): void {
    clearTimeout(this.drawingMore);
  }

  /** Those that stay keep their elements, and so what somebody is doing there. */
  private drawEntries(): void {
    clearTimeout(this.drawingMore);
    if (!this.repeated) {
      return;
    }
    const { source, begin } = this.repeated;
    const ids = new Set(this.entries.map(({ id }) => id));
    for (const [id, drawing] of this.drawn) {
      if (!ids.has(id)) {
        drawing.views.forEach((view) => view.destroy());
        rangeOf(drawing).deleteContents();
        this.drawn.delete(id);
      }
    }
    let last = begin;
    let added = 0;
    for (const entry of this.entries) {
      let drawing = this.drawn.get(entry.id);
      if (!drawing) {
        if (++added > ENTRIES_AT_ONCE) {
          this.drawingMore = setTimeout(() => this.drawEntries());
          break;
        }
        drawing = this.draw(entry, (made) => last.after(made.begin, ...this.drawEntry(source, made), made.end));
        this.drawn.set(entry.id, drawing);
      } else {
        if (last.nextSibling !== drawing.begin) {
          last.after(rangeOf(drawing).extractContents());
        }
        this.update(drawing, entry);
      }
      last = drawing.end;
    }
  }

  private drawEntry(source: Element, drawing: Drawing<T>): Node[] {
    const isInTable = !!source.closest('table');
    const head = this.head ? this.drawPlace(this.head, '', drawing, isInTable) : [];
    const nodes = [...head, ...this.drawAll(source, drawing)];
    if (isInTable) {
      return nodes;
    }
    const article = document.createElement('article');
    article.className = `core-template ${this.entryClass}`;
    article.append(...nodes);

    return [article];
  }

  private draw(entry: T, fill: (drawing: Drawing<T>) => void): Drawing<T> {
    const drawing = { entry, begin: new Comment(), end: new Comment(), views: [], updates: [] };
    fill(drawing);

    return drawing;
  }

  private update(drawing: Drawing<T>, entry: T): void {
    if (drawing.entry !== entry) {
      drawing.entry = entry;
      drawing.updates.forEach((update) => update());
    }
  }

  private drawAll(parent: Element, drawing: Drawing<T>): Node[] {
    return Array.from(parent.childNodes).flatMap((node) => this.drawNode(node, drawing));
  }

  private drawNode(node: Node, drawing: Drawing<T>): Node[] {
    if (node instanceof Text) {
      const isInTable = !!node.parentElement!.closest('table');

      return this.template
        .split(node.data)
        .flatMap((part, index) =>
          index % 2 ? this.drawPlace(this.part, part, drawing, isInTable) : part ? [new Text(part)] : [],
        );
    }
    if (!(node instanceof Element)) {
      return [];
    }
    if (this.template.isRepeated(node)) {
      const begin = new Comment();
      this.repeated = { source: node, begin };

      return [begin];
    }
    const textOf = (name: string): string => this.textOf(name, drawing.entry);
    if (this.template.isText(node)) {
      const context = { $implicit: this.template.fillText(node, textOf) };
      drawing.updates.push(() => (context.$implicit = this.template.fillText(node, textOf)));

      return this.createView(this.text, context, drawing);
    }

    const element = node.matches('a[href]')
      ? (this.createView(this.link, {}, drawing)[0] as Element)
      : document.createElementNS(node.namespaceURI, node.localName);
    const setAttributes = (): void => {
      const filled = this.template.fillAttributes(node, textOf);
      Array.from(node.attributes).forEach(({ name }) => element.removeAttribute(name));
      filled.forEach(({ name, value }) => element.setAttribute(name, value));
    };
    setAttributes();
    drawing.updates.push(setAttributes);
    element.append(...this.drawAll(node, drawing));

    return [element];
  }

  private drawPlace(
    template: TemplateRef<CoreWrittenPlace<T>>,
    name: string,
    drawing: Drawing<T>,
    isInTable: boolean,
  ): Node[] {
    const context = { $implicit: name, entry: drawing.entry, isInTable };
    drawing.updates.push(() => (context.entry = drawing.entry));

    return this.createView(template, context, drawing);
  }

  /** The framework draws it where its container stands. Wherever its elements are then, it goes on caring for them. */
  private createView<C>(template: TemplateRef<C>, context: C, drawing: Drawing<T>): Node[] {
    const view = this.container.createEmbeddedView(template, context);
    drawing.views.push(view);

    return view.rootNodes as Node[];
  }
}

function rangeOf({ begin, end }: Drawing<unknown>): Range {
  const range = new Range();
  range.setStartBefore(begin);
  range.setEndAfter(end);

  return range;
}
