import type { CoreAnnouncer } from './announcer';

const FIELDS = 'input, textarea, select, [contenteditable]';

/** Where something stood that has gone. */
interface Gap {
  parent: HTMLElement;
  previous: Node | null;
  next: Node | null;
}

/**
 * When what has the focus goes, such as a deleted row, the browser leaves the focus nowhere, and readers of the screen
 * begin at its top again. It goes to what has taken its place, or else to the neighbour. What only can't have it for a
 * while, such as a button during its work, gets it back.
 */
export function keepFocus(announcer: CoreAnnouncer): void {
  let focused: HTMLElement | undefined;
  let gaps: Gap[] = [];

  const goOn = (element: HTMLElement): void => {
    // The screen may still be drawing what comes in its place.
    void announcer.goTo(() => (element.isConnected ? element : findNeighbour(gaps)), true);
  };

  const changes = new MutationObserver((records) => {
    const element = focused!;
    for (const { target, removedNodes, previousSibling, nextSibling } of records) {
      const lost = [element, ...gaps.map(({ parent }) => parent)];
      if ([...removedNodes].some((node) => lost.some((part) => node.contains(part)))) {
        gaps.push({ parent: target as HTMLElement, previous: previousSibling, next: nextSibling });
      }
    }
    if (gaps.length ? document.activeElement === document.body : element.closest(':disabled, [inert]:not(.ion-page)')) {
      goOn(element);
    }
  });

  document.addEventListener('focusin', ({ target }) => {
    focused = target as HTMLElement;
    gaps = [];
    changes.disconnect();
    // Pages and what opens over them give the focus back themselves.
    for (let part = focused; part.parentElement && !part.matches('.ion-page'); part = part.parentElement) {
      changes.observe(part, { childList: true, attributeFilter: ['disabled', 'inert'] });
      changes.observe(part.parentElement, { childList: true });
    }
  });

  document.addEventListener('focusout', ({ target }) =>
    // Not because it is being taken out: the user has left it.
    setTimeout(() => {
      if (target === focused && focused.isConnected && !focused.closest(':disabled, [inert]')) {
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

function findNeighbour(gaps: Gap[]): HTMLElement | null | undefined {
  const gap = gaps.findLast(({ parent }) => parent.isConnected);
  if (!gap) {
    return undefined;
  }
  const { parent, previous, next } = gap;
  const rows = [...parent.children].filter((child) => child.getClientRects().length) as HTMLElement[];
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
