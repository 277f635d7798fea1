import createSanitizer, { type Config, type DOMPurify } from 'dompurify';

const CONFIG: Config = {
  ADD_TAGS: ['iframe'],
  ADD_ATTR: ['allowfullscreen', 'frameborder', 'scrolling'],
  // Rules for the whole screen, and forms that would send what is typed to somebody else. Their fields stay.
  FORBID_TAGS: ['style', 'form'],
  // What pops up lies over the whole screen, where it can look like a part of the application.
  FORBID_ATTR: [
    'form',
    'formaction',
    'autofocus',
    'command',
    'commandfor',
    'popover',
    'popovertarget',
    'popovertargetaction',
  ],
  // Which application may open a link is asked when it is tapped. Script addresses never get this far.
  ALLOW_UNKNOWN_PROTOCOLS: true,
};
/** The window gives out elements by their ids. One of these would be taken for a part of the device or the framework. */
const TAKEN = /^(angular|Capacitor|cordova|desktopShell|Ionic)$/;
/** Elements in a piece of a long text, about what a phone treats between two frames. */
const PIECE = 150;

export interface SanitizedPiece {
  content: HTMLElement;
  /** An element of an earlier piece into which this one goes; the text itself when there is none. */
  parent?: Element;
}

let sanitizer: DOMPurify | undefined;

/** An element for markup that nobody has looked at yet: it belongs to no screen, so nothing loads and nothing runs. */
export function parseMarkup(html: string): HTMLElement {
  // The parser leaves out the white space in front of a body and keeps what stands in one.
  return new DOMParser().parseFromString(`<body>${html}`, 'text/html').body;
}

/**
 * Removes scripts, event handlers and script addresses from what stands in the element. Everything that others have
 * written goes through it before it comes to a screen.
 */
export function sanitize(container: HTMLElement): void {
  if (!sanitizer) {
    sanitizer = createSanitizer(window);
    sanitizer.setConfig({ ...CONFIG, IN_PLACE: true });
    sanitizer.addHook('uponSanitizeAttribute', (_, attribute) => {
      attribute.keepAttr &&= !(/^(id|name)$/.test(attribute.attrName) && TAKEN.test(attribute.attrValue));
    });
  }
  sanitizer.sanitize(container);
}

/** Does the same in steps, for texts that would hold up the screen. The pieces are in the order of the text. */
export function* sanitizeInPieces(
  source: Element,
  large = findLarge(source),
  parent?: Element,
): Generator<SanitizedPiece> {
  let content = emptyContainer(source);
  let size = 0;

  for (const child of Array.from(source.childNodes)) {
    if (size >= PIECE || large.has(child)) {
      sanitize(content);
      yield { content, parent };
      content = emptyContainer(source);
      size = 0;
    }
    if (large.has(child)) {
      const element = child as Element;
      const shell = sanitizedShell(element);
      if (shell instanceof Element) {
        content.append(shell);
        yield { content, parent };
        content = emptyContainer(source);
      }
      if (shell) {
        yield* sanitizeInPieces(element, large, shell instanceof Element ? shell : parent);
      }
    } else {
      size += 1 + (child instanceof Element ? child.getElementsByTagName('*').length : 0);
      content.append(child);
    }
  }
  sanitize(content);
  yield { content, parent };
}

/** The element without its content, or whether the content may stay without the element. */
export function sanitizedShell(element: Element): Element | boolean {
  const container = emptyContainer(element);
  const shell = element.cloneNode(false) as Element;
  shell.textContent = '.';
  container.append(shell);
  sanitize(container);
  if (shell.parentNode !== container) {
    return !!container.textContent;
  }
  shell.textContent = '';

  return shell;
}

/** Elements that are too large for one piece. Parts of a drawing or a formula mean nothing without the whole. */
function findLarge(root: Element): Set<Node> {
  const large = new Set<Node>();
  const weigh = (element: Element): number => {
    let size = 1;
    for (let child = element.firstElementChild; child; child = child.nextElementSibling) {
      size += child.firstElementChild ? weigh(child) : 1;
    }
    if (size > PIECE && !element.closest('svg, math')) {
      large.add(element);
    }

    return size;
  };
  weigh(root);

  return large;
}

function emptyContainer({ ownerDocument }: Element): HTMLElement {
  return ownerDocument.createElement('div');
}
