import type { CoreAnnouncer } from './announcer';

const FIELDS = 'input, textarea, select, [contenteditable]';

/** The place from which an element was removed. */
interface Gap {
  parent: HTMLElement;
  previous: Node | null;
  next: Node | null;
}

/** An element that has the focus, or will get it back when the dialog over it closes. */
interface Place {
  /** The element for all pages together, or for one dialog. */
  layer: Element;
  element: HTMLElement;
  gaps: Gap[];
}

/**
 * Keeps the focus near its place. When the element with the focus is removed, such as a deleted row, the browser leaves
 * the focus nowhere, and screen readers begin at the top again. So the focus moves to what has taken the element's
 * place, or to its neighbour. An element that is only disabled for a while, such as a button during its work, gets the
 * focus back.
 */
export function keepFocus(announcer: CoreAnnouncer): void {
  /** The last of these has the focus. */
  let places: Place[] = [];

  const findWayOn = (): HTMLElement | null | undefined => {
    const place = places.findLast(({ layer }) => layer.isConnected);

    return place?.element.isConnected ? place.element : findNeighbour(place?.gaps ?? []);
  };

  const changes = new MutationObserver((records) => {
    for (const { target, removedNodes, previousSibling, nextSibling } of records) {
      for (const { element, gaps } of places) {
        const lost = [element, ...gaps.map(({ parent }) => parent)];
        if ([...removedNodes].some((node) => lost.some((part) => node.contains(part)))) {
          gaps.push({ parent: target as HTMLElement, previous: previousSibling, next: nextSibling });
        }
      }
    }
    const { element, gaps } = places.at(-1)!;
    if (gaps.length ? document.activeElement === document.body : element.closest(':disabled, [inert]:not(.ion-page)')) {
      // The screen may not have drawn yet what comes in its place.
      void announcer.rescueFocus(findWayOn);
    }
  });

  document.addEventListener('focusin', ({ target }) => {
    const element = target as HTMLElement;
    const layer = element.closest('ion-app > *') ?? document.body;
    // A closing dialog gives the focus back itself, except to a row that was deleted meanwhile.
    places = places.filter((place) => place.layer !== layer && place.layer.isConnected);
    places.push({ layer, element, gaps: [] });
    changes.disconnect();
    places.forEach((place) => observe(changes, place.gaps.at(-1)?.parent ?? place.element));
  });

  document.addEventListener('focusout', ({ target }) =>
    // If the element is still there, it has lost the focus because the user has moved on, or to a dialog that is only
    // opening and hides the pages.
    setTimeout(() => {
      const element = places.at(-1)?.element;
      if (target === element && element?.isConnected && !element.closest(':disabled, [inert], [aria-hidden="true"]')) {
        changes.disconnect();
      }
    }),
  );

  document.addEventListener(
    'keydown',
    (event) => {
      if (event.target === document.body) {
        // While a page is still being built, Firefox gives keys to the page in place of the field with the focus. Once
        // somebody asks for the field's place, the letter of the same key finds it.
        document.activeElement?.getClientRects();
      }
      // The user is still holding the key that was pressed on the element before.
      if (event.repeat && event.key === 'Enter' && !(event.target as HTMLElement).closest(FIELDS)) {
        event.preventDefault();
      }
    },
    true,
  );
}

/** Observes the element and all parents up to its page. Pages give the focus back themselves. */
function observe(changes: MutationObserver, element: HTMLElement): void {
  for (let part = element; part.parentElement && !part.matches('.ion-page'); part = part.parentElement) {
    changes.observe(part, { childList: true, attributeFilter: ['disabled', 'inert'] });
    changes.observe(part.parentElement, { childList: true });
  }
}

/** Gives the visible children of an element. Some children have no box of their own, so their children count. */
function findRows(parent: Element): HTMLElement[] {
  const children = [...parent.children].filter(({ ariaHidden }) => ariaHidden !== 'true') as HTMLElement[];

  return children.flatMap((child) =>
    child.getClientRects().length ? child : getComputedStyle(child).display === 'contents' ? findRows(child) : [],
  );
}

function findNeighbour(gaps: Gap[]): HTMLElement | null | undefined {
  const gap = gaps.findLast(({ parent }) => parent.isConnected);
  if (!gap) {
    return undefined;
  }
  const { parent, previous, next } = gap;
  const rows = findRows(parent);
  const follows = (row: Node, node: Node | null): boolean =>
    !!node?.isConnected && !!(node.compareDocumentPosition(row) & Node.DOCUMENT_POSITION_FOLLOWING);
  const isNext = (row: HTMLElement): boolean =>
    previous?.isConnected ? follows(row, previous) : !previous || row === next || follows(row, next);

  return (
    rows.find(isNext) ??
    rows.at(-1) ??
    parent.closest('.ion-page')?.querySelector<HTMLElement>(':scope > ion-header ion-title')
  );
}
