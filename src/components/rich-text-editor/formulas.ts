import { parseMarkup } from '@providers/utils/sanitizer';

import { findLeaf, toPlace } from './cursor';

/** Numbers the pictures. No text can bring it along. */
const FORMULA = `data-core-formula-${Math.random().toString(36).slice(2)}`;
const FORMULAS = 'math:not(math math)';

/** Browsers tear formulas apart, and write into them what is typed beside them. */
export class CoreTextFormulas {
  private hidden: Element[] = [];
  private readonly closed = new Map<Element, Element>();

  constructor(private readonly getArea: () => HTMLElement) {}

  /** Called before commands. They leave pictures whole, so each formula is one until `show`. */
  hide(): void {
    const formulas = Array.from(this.getArea().querySelectorAll(FORMULAS));
    exchange(
      formulas,
      formulas.map((formula) => this.toPicture(formula)),
    );
  }

  /** @returns The same text, to be inserted before `show`. */
  hideIn(markup: string): string {
    const content = parseMarkup(markup);
    const formulas = Array.from(content.querySelectorAll(FORMULAS));
    formulas.forEach((formula) => formula.replaceWith(this.toPicture(formula)));

    return formulas.length ? content.innerHTML : markup;
  }

  show(): void {
    const pictures = Array.from(this.getArea().querySelectorAll(`[${FORMULA}]`));
    exchange(
      pictures,
      pictures.map((picture) => this.hidden[Number(picture.getAttribute(FORMULA))]),
    );
    this.hidden = [];
  }

  /**
   * Called before something is typed. The formulas beside it take nothing until `open`. Pictures won't do, since on phones the
   * browser finds the cursor by the number of letters before it.
   */
  close(): void {
    this.open();
    const selection = document.getSelection()!;
    const formula = findFormulaBefore(selection);
    if (formula) {
      const place = toPlace([formula, 1]);
      for (const beside of [formula, formula.nextSibling].filter(isFormula)) {
        const holder = document.createElement('span');
        holder.style.setProperty('-webkit-user-modify', 'read-only');
        beside.replaceWith(holder);
        holder.append(beside);
        this.closed.set(holder, beside);
      }
      if (selection.isCollapsed) {
        selection.collapse(...place);
      }
    }
  }

  /** @param typed What has just been typed, unless it is a word that may still grow. */
  open(typed?: string | null): void {
    const [formula] = this.closed.values();
    exchange(Array.from(this.closed.keys()), Array.from(this.closed.values()));
    this.closed.clear();
    const next = formula?.nextSibling;
    if (typed && next) {
      const [text] = findLeaf(next, 0);
      if (text instanceof Text) {
        // Chromium counts the end of a formula as a letter when something stands behind it, and not before.
        document.getSelection()!.collapse(text, Math.min(typed.length, text.length));
      }
    }
  }

  private toPicture(formula: Element): HTMLImageElement {
    const { width, height } = formula.getBoundingClientRect();
    const picture = formula.ownerDocument.createElement('img');
    picture.setAttribute(FORMULA, `${this.hidden.push(formula) - 1}`);

    // Commands pass over what can't be seen, and the page would scroll if it became shorter for a moment.
    return Object.assign(picture, { width: width || 1, height: height || 1 });
  }
}

/** Each takes the place of one, and the selection stays where it was. */
function exchange(elements: Element[], others: Element[]): void {
  const selection = document.getSelection()!;
  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = selection;
  if (!elements.length || !anchorNode || !focusNode) {
    elements.forEach((element, index) => element.replaceWith(others[index]));

    return;
  }
  const anchor = leaveFormula(anchorNode, anchorOffset);
  const focus = leaveFormula(focusNode, focusOffset);
  elements.forEach((element, index) => element.replaceWith(others[index]));
  // A cursor that is there already isn't set anew: the browser would forget that the next letters are to be bold.
  if (!isCollapsed || selection.anchorNode !== anchor[0] || selection.anchorOffset !== anchor[1]) {
    selection.setBaseAndExtent(...anchor, ...focus);
  }
}

function isFormula(node: unknown): node is Element {
  return node instanceof Element && node.localName === 'math';
}

function findAround(node: Node): Element | null | undefined {
  return (node instanceof Element ? node : node.parentElement)?.closest('math');
}

/** The place itself, or that beside the formula which it is in. */
function leaveFormula(node: Node, offset: number): [Node, number] {
  const formula = findAround(node);

  return formula ? toPlace([formula, hasLetters(formula, 'setEnd', [node, offset]) ? 1 : 0]) : [node, offset];
}

/** Whether a formula shows anything before a place in it (`setEnd`) or behind it. */
function hasLetters(formula: Element, cut: 'setStart' | 'setEnd', place: [Node, number]): boolean {
  const range = document.createRange();
  range.selectNodeContents(formula);
  range[cut](...place);

  return !!`${range}`.trim();
}

/** The formula behind which the cursor stands, or the word that is being composed. */
function findFormulaBefore(selection: Selection): Element | undefined {
  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = selection;
  if (!anchorNode || anchorNode !== focusNode || !(isCollapsed || anchorNode instanceof Text)) {
    return undefined;
  }
  const start = Math.min(anchorOffset, focusOffset);
  const around = findAround(anchorNode);
  // Spaces at the end of a line aren't shown.
  const isAtStart = !start || (!anchorNode.nextSibling && !/[^ \t\r\n]/.test(anchorNode.textContent!));
  const sibling =
    anchorNode instanceof Text ? isAtStart && anchorNode.previousSibling : anchorNode.childNodes[start - 1];
  const formula = around ?? (isFormula(sibling) ? sibling : undefined);
  const isBehind = !around || (isCollapsed && !hasLetters(around, 'setStart', [anchorNode, start]));

  // Chromium finds no place between a formula and an empty paragraph.
  return isBehind && !formula?.nextElementSibling?.matches(':is(p, div):empty') ? formula : undefined;
}
