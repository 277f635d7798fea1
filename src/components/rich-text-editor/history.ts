import { type Place, findPlace, placeOf } from './cursor';

interface Step {
  blocks: Node[];
  anchor?: Place;
  focus?: Place;
}

/** What is typed within this time comes and goes together, in milliseconds. */
const TOGETHER = 2000;
const MOST_STEPS = 200;

/**
 * What can be undone. The browser's own history only knows what its commands have done, and mixes up the text as soon as
 * anything else has changed it.
 */
export class CoreTextHistory {
  private steps: Step[] = [];
  private position = 0;
  private typing = '';
  private begunAt = 0;

  constructor(private readonly getArea: () => HTMLElement) {}

  /** The text was replaced, and what was there before has nothing to do with it. */
  clear(): void {
    this.steps = [];
    this.position = 0;
  }

  /**
   * Called before each change, since the cursor comes back to where it was then.
   *
   * @param isWord It begins to be composed, and is never taken apart.
   */
  prepare(isWord = false): void {
    const before = this.cursor;
    this.steps[this.position] ??= { blocks: this.copyBlocks() };
    this.keepCursor();
    // What was typed just before it was selected and replaced has to come back. Some languages are composed sign by sign.
    if (before !== this.cursor || (isWord && performance.now() > this.begunAt + TOGETHER)) {
      this.typing = '';
    }
  }

  /** @param inputType What is typed in one go is one step. */
  add(inputType = ''): void {
    const blocks = this.copyBlocks();
    const known = this.steps[this.position]?.blocks;
    if (blocks.length === known?.length && blocks.every((block, index) => block === known[index])) {
      return;
    }
    // Safari ends a word by deleting it and inserting it anew.
    const isWord = inputType.includes('Composition');
    const kind = isWord ? 'word' : inputType;
    const isTyping = /^insertText$|^deleteContent/.test(kind) && performance.now() < this.begunAt + TOGETHER;
    const isTogether = kind === this.typing && (isWord || isTyping);
    if (known && !isTogether) {
      this.position++;
      this.typing = kind;
      this.begunAt = performance.now();
    }
    this.steps.splice(this.position, Infinity, { blocks });
    this.keepCursor();
    if (this.steps.length > MOST_STEPS) {
      this.steps.shift();
      this.position--;
    }
  }

  /** @returns Whether there was anything to undo, or to do again. */
  move(by: -1 | 1): boolean {
    const step = this.steps[this.position + by];
    if (!step) {
      return false;
    }
    this.position += by;
    this.typing = '';
    this.show(step.blocks);
    const { area } = this;
    document
      .getSelection()!
      .setBaseAndExtent(...findPlace(area, step.anchor ?? [0]), ...findPlace(area, step.focus ?? [0]));

    return true;
  }

  private get area(): HTMLElement {
    return this.getArea();
  }

  private get cursor(): string {
    const { anchor, focus } = this.steps[this.position] ?? {};

    return `${anchor} ${focus}`;
  }

  private keepCursor(): void {
    const { anchorNode, anchorOffset, focusNode, focusOffset } = document.getSelection()!;
    Object.assign(this.steps[this.position], {
      anchor: placeOf(this.area, anchorNode, anchorOffset),
      focus: placeOf(this.area, focusNode, focusOffset),
    });
  }

  /** Most blocks are the same from step to step, and are kept once. */
  private copyBlocks(): Node[] {
    const { blocks = [] } = this.steps[this.position] ?? {};
    const { childNodes } = this.area;
    const moved = childNodes.length - blocks.length;

    return Array.from(
      childNodes,
      (node, index) =>
        [blocks[index], blocks[index - moved]].find((known) => known?.isEqualNode(node)) ?? node.cloneNode(true),
    );
  }

  /** What is the same stays in its place, with its pictures. */
  private show(blocks: Node[]): void {
    const shown = Array.from(this.area.childNodes);
    const most = Math.min(shown.length, blocks.length);
    let [start, end] = [0, 0];
    while (start < most && blocks[start].isEqualNode(shown[start])) {
      start++;
    }
    while (end < most - start && blocks[blocks.length - 1 - end].isEqualNode(shown[shown.length - 1 - end])) {
      end++;
    }
    const next = shown[shown.length - end] ?? null;
    shown.slice(start, shown.length - end).forEach((node) => node.remove());
    blocks.slice(start, blocks.length - end).forEach((node) => this.area.insertBefore(node.cloneNode(true), next));
  }
}
