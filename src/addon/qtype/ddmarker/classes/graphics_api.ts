/** Where markers belong, in pixels of the picture: "100,150;40", "10,20;100,50" or the corners of a polygon. */
export interface AddonQtypeDdMarkerZone {
  /**
   * Only "circle", "rectangle" and "polygon" are drawn; a zone with another word here is passed
   * over.
   */
  shape: string;
  coords: string;
  /** Markup. */
  markertext: string;
}

const NS = 'http://www.w3.org/2000/svg';
const COLOURS = ['#FFFFFF', '#B0C4DE', '#DCDCDC', '#D8BFD8', '#87CEFA', '#DAA520', '#FFD700', '#F0E68C'];
const HIGHLIGHT_MS = 2000;

/**
 * A zone as an SVG element to be: its tag name, its geometry as attributes, and the point in
 * picture pixels where its label goes.
 */
interface Shape {
  type: string;
  attributes: Record<string, string | number>;
  centre: [x: number, y: number];
}

/** Draws zones over the picture. They have its coordinates and so its size, however large it is shown. */
export class AddonQtypeDdMarkerGraphicsApi {
  constructor(private readonly container: HTMLElement) {}

  /**
   * Needs the picture in the container and loaded, since its natural size is 0 before that. Each
   * call puts one more surface behind the picture in the markup.
   */
  draw(zones: Record<string, AddonQtypeDdMarkerZone>): void {
    const picture = this.container.querySelector<HTMLImageElement>('.dropbackground')!;
    const { naturalWidth: width, naturalHeight: height } = picture;
    const surface = document.createElementNS(NS, 'svg');
    surface.setAttribute('viewBox', `0 0 ${width} ${height}`);
    picture.after(surface);

    Object.entries(zones).forEach(([number, { shape: name, coords, markertext }], index) => {
      const shape = readShape(name, coords);
      // A zone that can't be read gets neither shape nor label, and the others are still drawn.
      if (!shape) {
        return;
      }
      const drawn = document.createElementNS(NS, shape.type);
      // The index counts zones that were passed over too. The ninth zone has index 8, and 8 % 8
      // starts again with the first colour.
      const look = { fill: COLOURS[index % COLOURS.length], 'fill-opacity': 0.5, stroke: 'black' };
      Object.entries({ ...look, ...shape.attributes }).forEach(([key, value]) =>
        drawn.setAttribute(key, String(value)),
      );
      surface.append(drawn);
      // Percentages hold at whatever size the picture is shown: a centre of 150,100 in a picture
      // of 600 by 400 gives 25% and 25%.
      this.label(number, markertext, [(100 * shape.centre[0]) / width, (100 * shape.centre[1]) / height], drawn);
    });
  }

  /**
   * A label that is already in the markup keeps its content and is only moved, so it may hold a
   * link; one made here is plain text.
   */
  private label(number: string, text: string, [left, top]: [number, number], shape: SVGElement): void {
    const texts = this.container.querySelector('.markertexts');
    let label = texts?.querySelector<HTMLElement>(`.markertext${number}`);
    if (!text) {
      label?.remove();
      return;
    }
    if (!label) {
      label = document.createElement('span');
      label.className = `markertext markertext${number}`;
      // What is to be more than words stands in the question's markup, which was looked through.
      label.textContent = text.replace(/<[^>]*>/g, '');
      texts?.append(label);
    }
    label.style.left = `${left}%`;
    label.style.top = `${top}%`;
    label.querySelector('a')?.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
      shape.setAttribute('fill-opacity', '1');
      // Has to be the opacity that draw() gave the shape.
      setTimeout(() => shape.setAttribute('fill-opacity', '0.5'), HIGHLIGHT_MS);
    });
  }
}

function readShape(name: string, coords: string): Shape | undefined {
  // Takes each run of digits, so "100,150;40" gives 100, 150 and 40. Circles and rectangles need
  // exactly their count of numbers.
  const numbers = (coords.match(/\d+/g) ?? []).map(Number);
  const [x, y, a, b] = numbers;

  switch (name) {
    case 'circle':
      return numbers.length === 3 ? { type: 'circle', attributes: { cx: x, cy: y, r: a }, centre: [x, y] } : undefined;
    case 'rectangle':
      // "10,20;100,50" is a corner with a width and a height, so the centre is 60,45.
      return numbers.length === 4
        ? { type: 'rect', attributes: { x, y, width: a, height: b }, centre: [x + a / 2, y + b / 2] }
        : undefined;
    case 'polygon': {
      // Parts that aren't two whole numbers are dropped, and three points at least must be left.
      const points = coords.split(';').filter((point) => /^\d+,\d+$/.test(point));
      const [xs, ys] = [0, 1].map((axis) => points.map((point) => Number(point.split(',')[axis])));
      // Half way between the outermost values: "0,0;100,0;50,80" has its centre at 50,40.
      const middle = (values: number[]): number => (Math.min(...values) + Math.max(...values)) / 2;

      return points.length > 2
        ? { type: 'polygon', attributes: { points: points.join(' ') }, centre: [middle(xs), middle(ys)] }
        : undefined;
    }
    default:
      return undefined;
  }
}
