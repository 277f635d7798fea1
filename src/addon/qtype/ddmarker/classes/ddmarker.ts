import { numberOf, onTap } from '@core/question/classes/placing';

type Point = [x: number, y: number];

interface Picked {
  choice: string;
  /** Which of the choice's markers on the picture; nothing for one that is in the tray. */
  index?: number;
}

/** In pixels of the picture: how far a key moves a marker, and how far with the shift key. */
const STEP = 10;
const SMALL_STEP = 1;
const MOVES: Record<string, Point> = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] };

/**
 * Lets the user put markers onto a picture: tap a marker, then the place. With the keyboard a marker goes to the middle,
 * and arrow keys move it. The fields, with positions in pixels of the picture, are the only record.
 */
export class AddonQtypeDdMarkerQuestion {
  private readonly picture: HTMLImageElement;
  private readonly layer: HTMLElement;
  private readonly tray: HTMLElement;
  private picked?: Picked;

  constructor(
    private readonly container: HTMLElement,
    private readonly readOnly: boolean,
  ) {
    this.picture = container.querySelector<HTMLImageElement>('.dropbackground')!;
    this.layer = this.picture.parentElement!;
    this.tray = container.querySelector<HTMLElement>('.dragitems')!;
    this.tray.classList.toggle('readonly', readOnly);
    if (!readOnly) {
      this.layer.addEventListener('click', (event) => this.tapPicture(event));
      this.tray.addEventListener('click', () => this.sendHome());
      this.homes.forEach((home) =>
        onTap(home, (event) => this.pickHome(numberOf(home, 'choice'), event instanceof KeyboardEvent)),
      );
    }
    this.redraw();
  }

  private get homes(): HTMLElement[] {
    return Array.from(this.tray.querySelectorAll<HTMLElement>('.draghome'));
  }

  private pickHome(choice: string, byKey: boolean): void {
    const isPicked = this.picked?.choice === choice && this.picked.index === undefined;
    if (this.picked?.index !== undefined) {
      this.sendHome();
    } else if (!this.hasSpare(choice)) {
      this.pick();
    } else if (byKey) {
      const { naturalWidth, naturalHeight } = this.picture;
      const points = this.pointsOf(choice);
      this.write(choice, [...points, [Math.round(naturalWidth / 2), Math.round(naturalHeight / 2)]]);
      this.pick();
      this.focus(choice, points.length);
    } else {
      this.pick(isPicked ? undefined : { choice });
    }
  }

  private tapPicture(event: MouseEvent): void {
    if (!this.picked) {
      return;
    }
    event.preventDefault();
    const box = this.picture.getBoundingClientRect();
    const scale = this.picture.naturalWidth / box.width;
    const point: Point = [(event.clientX - box.left) * scale, (event.clientY - box.top) * scale];
    const { choice, index } = this.picked;
    const others = this.pointsOf(choice).filter((_, number) => number !== index);
    this.write(choice, [...others, this.inPicture(point)]);
    this.pick();
  }

  private sendHome({ choice, index } = this.picked ?? { choice: '' }): void {
    if (index !== undefined) {
      this.write(
        choice,
        this.pointsOf(choice).filter((_, number) => number !== index),
      );
    }
    this.pick();
  }

  private move(event: KeyboardEvent, choice: string, index: number): void {
    const points = this.pointsOf(choice);
    const step = event.shiftKey ? SMALL_STEP : STEP;
    if (event.key in MOVES) {
      const [x, y] = MOVES[event.key];
      points[index] = this.inPicture([points[index][0] + x * step, points[index][1] + y * step]);
      this.write(choice, points);
      this.redraw();
      this.focus(choice, index);
    } else if (/^(Delete|Backspace)$/.test(event.key)) {
      this.sendHome({ choice, index });
      this.homes.find((home) => numberOf(home, 'choice') === choice)?.focus();
    } else {
      return;
    }
    event.preventDefault();
  }

  private pick(picked?: Picked): void {
    this.picked = picked;
    this.redraw();
  }

  private redraw(): void {
    const { naturalWidth, naturalHeight } = this.picture;
    this.layer.querySelectorAll('.dragitem').forEach((marker) => marker.remove());
    for (const home of this.homes) {
      const choice = numberOf(home, 'choice');
      const label = home.querySelector('.markertext');
      this.pointsOf(choice).forEach(([x, y], index) => {
        const marker = document.createElement('span');
        marker.className = `dragitem choice${choice} item${index}`;
        marker.classList.toggle('beingdragged', this.picked?.choice === choice && this.picked.index === index);
        marker.style.left = `${(100 * x) / naturalWidth}%`;
        marker.style.top = `${(100 * y) / naturalHeight}%`;
        marker.append(...(label ? [label.cloneNode(true)] : []));
        if (!this.readOnly) {
          const isPicked = marker.classList.contains('beingdragged');
          // Arrow keys move it as it is. Picked up, it would go back to the tray with the next key.
          onTap(
            marker,
            (event) => event instanceof KeyboardEvent || this.pick(isPicked ? undefined : { choice, index }),
          );
          marker.addEventListener('keydown', (event) => this.move(event, choice, index));
        }
        this.layer.append(marker);
      });
      home.classList.toggle('placed', !this.hasSpare(choice));
      home.classList.toggle('beingdragged', this.picked?.choice === choice && this.picked.index === undefined);
    }
    this.layer.classList.toggle('core-dd-open', !!this.picked);
    this.tray.classList.toggle('core-dd-takes', this.picked?.index !== undefined);
  }

  private focus(choice: string, index: number): void {
    this.layer.querySelector<HTMLElement>(`.dragitem.choice${choice}.item${index}`)?.focus();
  }

  private hasSpare(choice: string): boolean {
    const input = this.inputOf(choice);

    return (
      !!input?.classList.contains('infinite') ||
      this.pointsOf(choice).length < Number((input && numberOf(input, 'noofdrags')) || 1)
    );
  }

  private pointsOf(choice: string): Point[] {
    const value = this.inputOf(choice)?.value ?? '';

    return value ? value.split(';').map((point) => point.split(',').map(Number) as Point) : [];
  }

  private write(choice: string, points: Point[]): void {
    const input = this.inputOf(choice)!;
    input.value = points.map((point) => point.join(',')).join(';');
    input.setAttribute('value', input.value);
    // Whoever watches the question hears of it.
    input.dispatchEvent(new Event('change', { bubbles: true }));
  }

  private inputOf(choice: string): HTMLInputElement | null {
    return this.container.querySelector(`.ddform input.choice${choice}`);
  }

  private inPicture([x, y]: Point): Point {
    const { naturalWidth, naturalHeight } = this.picture;

    return [Math.round(Math.min(Math.max(x, 0), naturalWidth)), Math.round(Math.min(Math.max(y, 0), naturalHeight))];
  }
}
