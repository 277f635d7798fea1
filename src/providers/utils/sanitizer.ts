import DOMPurify, { type Config } from 'dompurify';

const CONFIG: Config & { IN_PLACE: true } = {
  IN_PLACE: true,
  ADD_TAGS: ['iframe'],
  ADD_ATTR: ['allowfullscreen', 'frameborder', 'scrolling'],
  // Rules for the whole screen, and forms that would send what is typed to somebody else. Their fields stay.
  FORBID_TAGS: ['style', 'form'],
  FORBID_ATTR: ['formaction', 'form', 'autofocus'],
  // Which application may open a link is asked when it is tapped. Scripts never get this far.
  ALLOW_UNKNOWN_PROTOCOLS: true,
};

/** An element for markup that nobody has looked at yet: it belongs to no screen, so nothing loads and nothing runs. */
export function parseMarkup(html: string): HTMLElement {
  return new DOMParser().parseFromString(`<body>${html}`, 'text/html').body;
}

/**
 * Removes scripts, event handlers and script addresses from what stands in the element. Everything that others have
 * written goes through it before it comes to a screen.
 */
export function sanitize(container: HTMLElement): void {
  DOMPurify.sanitize(container, CONFIG);
}
