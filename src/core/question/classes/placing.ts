/** Where an item can be put. The field says which one is there: its number, or nothing. */
export interface CoreQuestionPlace {
  element: HTMLElement;
  group: string;
  input: HTMLInputElement;
}

interface Picked {
  group: string;
  choice: string;
  /** The place that it stands in. */
  from?: CoreQuestionPlace;
}

const EMPTY = /^0?$/;

/** The number at the end of one of an element's classes, as in "group2". */
export function numberOf(element: Element, prefix: string): string {
  return Array.from(element.classList, (name) => new RegExp(`^${prefix}(\\d+)$`).exec(name)?.[1]).find(Boolean) ?? '';
}

/** What an item is called: its words, or those of its picture. */
function wordsOf(item?: HTMLElement): string {
  return item?.textContent?.trim() || item?.querySelector('img')?.alt || '';
}

/** Does with the keyboard what a tap does. */
export function onTap(element: HTMLElement, tapped: (event: Event) => void): void {
  const tap = (event: Event): void => {
    event.preventDefault();
    event.stopPropagation();
    // Whoever watches the question hears of it.
    element.dispatchEvent(new Event('change', { bubbles: true }));
    tapped(event);
  };
  element.role = 'button';
  element.tabIndex = 0;
  element.addEventListener('click', tap);
  element.addEventListener('keydown', (event) => /^(Enter| )$/.test(event.key) && tap(event));
}

/**
 * Lets the user put items into places: a tap on an item, then one on a place of its group, or on the tray to take it
 * back. What is shown follows from the fields alone, so nothing has to be measured or remembered.
 */
export class CoreQuestionPlacing {
  private picked?: Picked;

  /**
   * @param homes The items in their tray. Those with the class "infinite" can be used again and again.
   * @param nameOf What a place is called for those who can't see it.
   */
  constructor(
    private readonly tray: HTMLElement,
    private readonly homes: HTMLElement[],
    private readonly places: CoreQuestionPlace[],
    private readonly readOnly: boolean,
    private readonly nameOf: (place: CoreQuestionPlace, index: number) => string,
  ) {
    if (!readOnly) {
      homes.forEach((home) => onTap(home, () => this.pickHome(home)));
      places.forEach((place) => onTap(place.element, () => this.tapPlace(place)));
      tray.addEventListener('click', () => this.takeBack());
      tray.addEventListener('keydown', ({ key }) => /^(Delete|Backspace)$/.test(key) && this.takeBack());
    }
    for (const { element, group } of places) {
      const words = homes.filter((home) => numberOf(home, 'group') === group && !home.querySelector('img'));
      const longest = Math.max(0, ...words.map(({ textContent }) => textContent?.trim().length ?? 0));
      element.style.minWidth = longest ? `min(var(--core-dd-room, 100%), ${longest + 3}ch)` : '';
    }
    this.draw();
  }

  private pickHome(home: HTMLElement): void {
    const [group, choice] = [numberOf(home, 'group'), numberOf(home, 'choice')];
    const isPicked = !this.picked?.from && this.picked?.choice === choice && this.picked.group === group;
    if (this.picked?.from) {
      this.takeBack();
    } else if (!home.classList.contains('placed')) {
      this.pick(isPicked ? undefined : { group, choice });
    }
  }

  private tapPlace(place: CoreQuestionPlace): void {
    const { picked } = this;
    if (!picked) {
      const { group, input } = place;
      this.pick(EMPTY.test(input.value) ? undefined : { group, choice: input.value, from: place });
    } else if (picked.from === place) {
      this.pick();
    } else if (picked.group === place.group) {
      if (picked.from) {
        write(picked.from.input, '');
      }
      write(place.input, picked.choice);
      this.pick();
    }
  }

  private takeBack(): void {
    if (this.picked?.from) {
      write(this.picked.from.input, '');
    }
    this.pick();
  }

  private pick(picked?: Picked): void {
    this.picked = picked;
    this.draw();
  }

  private draw(): void {
    const { picked } = this;
    this.places.forEach((place, index) => {
      const { element, group, input } = place;
      const home = EMPTY.test(input.value) ? undefined : this.findHome(group, input.value);
      element.querySelector('.drag')?.remove();
      if (home) {
        const item = element.ownerDocument.createElement('span');
        item.className = 'drag';
        item.append(...Array.from(home.childNodes, (node) => node.cloneNode(true)));
        element.prepend(item);
      }
      element.classList.toggle('core-dd-filled', !!home);
      element.classList.toggle('core-dd-open', !!picked && picked.group === group && !home);
      element.classList.toggle('beingdragged', !!picked && picked.from === place);
      element.ariaLabel = `${this.nameOf(place, index)} ${wordsOf(home)}`.trim();
    });
    for (const home of this.homes) {
      const [group, choice] = [numberOf(home, 'group'), numberOf(home, 'choice')];
      const isUsed = this.places.some((place) => place.group === group && place.input.value === choice);
      const isPicked = !!picked && !picked.from && picked.group === group && picked.choice === choice;
      home.classList.toggle('placed', isUsed && !home.classList.contains('infinite'));
      home.classList.toggle('beingdragged', isPicked);
      home.ariaPressed = this.readOnly ? null : String(isPicked);
    }
    this.tray.classList.toggle('core-dd-takes', !!picked?.from);
  }

  private findHome(group: string, choice: string): HTMLElement | undefined {
    return this.homes.find((home) => numberOf(home, 'group') === group && numberOf(home, 'choice') === choice);
  }
}

function write(input: HTMLInputElement, value: string): void {
  input.value = value;
  input.setAttribute('value', value);
}
