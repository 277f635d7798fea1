/** Texts and pictures of a block take their room soon after it has loaded. In milliseconds. */
const SETTLING_MS = 1000;
/** A block waits this long for those above it, in milliseconds, so that the page opens at its beginning. */
const PATIENCE = 1000;

/** Tells of each block on a page whether it has loaded. */
const loadedBlocks = new WeakMap<Element, () => boolean>();

/**
 * Blocks that stand below one another arrive in any order. What the user sees already must not move under a finger when
 * one comes above it. So a block is only shown after those above it, unless they take long. What comes even later has
 * the page scrolled by as much as it takes. Where the page was scrolled before, browsers do so by themselves, but not at
 * its beginning.
 *
 * @returns Ends it.
 */
export function keepBelowInPlace(block: HTMLElement, isLoaded: () => boolean): () => void {
  let content: HTMLIonContentElement | null = null;
  let scroller: HTMLElement | undefined;
  // The browser holds on to what it sees first, which would be this block's own beginning.
  block.style.setProperty('overflow-anchor', 'none');
  let height = 0;
  let loadedAt = Infinity;
  let timer = 0;
  loadedBlocks.set(block, isLoaded);
  const showInOrder = (): void => {
    const mustWait = performance.now() - loadedAt < PATIENCE && !haveLoadedAbove(block);
    block.style.visibility = mustWait ? 'hidden' : '';
    if (mustWait) {
      timer = window.setTimeout(showInOrder, 20);
    } else {
      block.dataset['loaded'] = '';
    }
  };

  const observer = new ResizeObserver(() => {
    if (!content) {
      // Only now the block stands in the page.
      content = block.closest('ion-content');
      void content?.getScrollElement().then((element) => (scroller = element));
    }
    const grown = block.offsetHeight - height;
    height += grown;
    if (isLoaded() && loadedAt === Infinity) {
      loadedAt = performance.now();
      block.style.removeProperty('overflow-anchor');
      showInOrder();
    }
    if (scroller && grown > 0 && !isHeldByBrowser(scroller) && seesMoreBelow(block, grown, scroller)) {
      const missing = scroller.scrollTop + grown + scroller.clientHeight - scroller.scrollHeight;
      if (missing > 0) {
        content!.style.setProperty(
          '--padding-bottom',
          `${missing + parseFloat(getComputedStyle(scroller).paddingBottom)}px`,
        );
      }
      scroller.scrollTop += grown;
    }
    if (performance.now() - loadedAt > SETTLING_MS) {
      observer.disconnect();
    }
  });
  observer.observe(block);

  return () => {
    observer.disconnect();
    clearTimeout(timer);
  };
}

function haveLoadedAbove(block: HTMLElement): boolean {
  return [...(block.closest('ion-content')?.querySelectorAll('core-block') ?? [])]
    .filter((other) => other.compareDocumentPosition(block) & Node.DOCUMENT_POSITION_FOLLOWING)
    .every((other) => loadedBlocks.get(other)?.() ?? true);
}

function isHeldByBrowser({ scrollTop }: HTMLElement): boolean {
  return scrollTop > 0 && CSS.supports('overflow-anchor', 'auto');
}

function seesMoreBelow(block: HTMLElement, grown: number, scroller: HTMLElement): boolean {
  const end = scroller.getBoundingClientRect().bottom;

  return [...scroller.ownerDocument.querySelectorAll<HTMLElement>('core-block[data-loaded]')].some(
    (other) =>
      other.offsetHeight > 0 &&
      !!(block.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) &&
      other.getBoundingClientRect().top - grown < end,
  );
}
