/** Marks the words in what stands in the element, whatever their case. */
export function highlight(element: HTMLElement, pattern: RegExp): void {
  const texts: Text[] = [];
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    texts.push(walker.currentNode as Text);
  }

  for (const text of texts) {
    const parts = text.data.split(pattern);
    if (parts.length > 1) {
      text.replaceWith(
        // What the pattern captures stands at the odd places.
        ...parts.map((part, index) => {
          if (index % 2) {
            const mark = document.createElement('mark');
            mark.textContent = part;

            return mark;
          }

          return part;
        }),
      );
    }
  }
}
