import type { CoreAnnouncer } from './announcer';

const FIELDS = 'input, textarea, select, [contenteditable]';

/** Where something stood that has gone. */
interface Gap {
  parent: HTMLElement;
  previous: Node | null;
  next: Node | null;
}

/** What has the focus, or gets it back when nothing stands over it any more. */
interface Place {
  /** All pages together, or one dialog. */
  layer: Element;
  element: HTMLElement;
  gaps: Gap[];
}

/**
 * When what has the focus goes, such as a deleted row, the browser leaves the focus nowhere, and readers of the screen
 * begin at its top again. It goes to what has taken its place, or else to the neighbour. What only can't have it for a
 * while, such as a button during its work, gets it back.
 */
export function keepFocus(announcer: CoreAnnouncer): void {
  /** The last one has the focus. */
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
      // The screen may still be drawing what comes in its place.
      void announcer.moveFocusTo(findWayOn, true);
    }
  });

  document.addEventListener('focusin', ({ target }) => {
    const element = target as HTMLElement;
    const layer = element.closest('ion-app > *') ?? document.body;
    // A dialog gives the focus back itself, but not to the row that it has asked about and that is deleted meanwhile.
    places = places.filter((place) => place.layer !== layer && place.layer.isConnected);
    places.push({ layer, element, gaps: [] });
    changes.disconnect();
    places.forEach((place) => observe(changes, place.gaps.at(-1)?.parent ?? place.element));
  });

  document.addEventListener('focusout', ({ target }) =>
    // Not because it is being taken out: the user has left it.
    setTimeout(() => {
      const element = places.at(-1)?.element;
      if (target === element && element?.isConnected && !element.closest(':disabled, [inert]')) {
        changes.disconnect();
      }
    }),
  );

  document.addEventListener(
    'keydown',
    (event) => {
      // The key was pressed for what had the focus before.
      if (event.repeat && event.key === 'Enter' && !(event.target as HTMLElement).closest(FIELDS)) {
        event.preventDefault();
      }
    },
    true,
  );
}

/** No further than to its page: pages give the focus back themselves. */
function observe(changes: MutationObserver, element: HTMLElement): void {
  for (let part = element; part.parentElement && !part.matches('.ion-page'); part = part.parentElement) {
    changes.observe(part, { childList: true, attributeFilter: ['disabled', 'inert'] });
    changes.observe(part.parentElement, { childList: true });
  }
}

/** What stands in it. Some elements have no box of their own, only what is in them. */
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
