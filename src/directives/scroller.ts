/** The element that scrolls another one: the page's content area, or something nearer that scrolls on its own. */
export async function findScroller(element: HTMLElement): Promise<HTMLElement> {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (parent.localName === 'ion-content') {
      return (parent as HTMLIonContentElement).getScrollElement();
    }
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) {
      return parent;
    }
  }

  return document.documentElement;
}

/** Whether all of an element can be seen as its page is scrolled now. */
export function isInSight(element: Element): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  const area = element.closest('ion-content')!.getBoundingClientRect();

  // What was just brought to an edge may lie a fraction of a pixel beyond it.
  return top > area.top - 1 && bottom < area.bottom + 1;
}
