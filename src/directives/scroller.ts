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
