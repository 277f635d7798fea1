/** The element that scrolls another one: the page's content area, or something nearer that scrolls on its own. */
export async function findScroller(element: HTMLElement): Promise<HTMLElement> {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (parent.localName === 'ion-content') {
      return (parent as HTMLIonContentElement).getScrollElement();
    }
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY) && !growsWithContent(parent)) {
      return parent;
    }
  }

  return document.documentElement;
}

/** Such an element never scrolls, whatever its style says: something around it does. */
function growsWithContent(element: HTMLElement): boolean {
  const height = element.clientHeight;
  const probe = document.createElement('div');
  probe.style.cssText = `flex: none; height: ${height + innerHeight}px`;
  element.append(probe);
  const grows = element.clientHeight > height;
  probe.remove();

  return grows;
}
