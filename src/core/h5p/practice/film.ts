/** One picture each, as films of this kind begin with: blue, yellow, green and red. */
const PICTURES = [
  'cA8AnQEqQAG0AALHCIWFiJmEiA+CAdgEDOZfs8FEJxS0qE4oBPgDqi8tecNJrnOGk1znDSa5zhpNc5w0muc4aTXOcNJrnOGk1znDSa5zhpNc5w0muc4aTXOcNJrnOGk1znDSa5zhpNc5w0muc4aTXOcNJrnOGk1znDSa5zhpNc5w0muGAP7svY//ztbDEFS///hWt7PYHmQyQA==',
  'UA8AnQEqQAG0AALHCIWFiJmEiA+CAnWqAgZmZWl9r25snOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnOHsnN4A/u0q3/zBP1++fPah/qvEGZ6yAA==',
  'EA8AnQEqQAG0AALHCIWFiJmEiA+CAnTyOjq0vte3Nk5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5w9k5vAP7l+e0iEH/8K1/K1/K1b4A=',
  'UA8AnQEqQAG0AALHCIWFiJmEiA+CAnWqAgZmZajD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TnD2TZA/ulpHr4Ap6o/+N48CvJdjoA=',
].map((picture) => Buffer.from(picture, 'base64'));
const [WIDTH, HEIGHT] = [320, 180];

let film: Buffer | undefined;

/** A film of 200 seconds and as many megabytes, whose colour tells the quarter that it is in. */
export function getFilm(): Buffer {
  film ??= makeFilm(200, 1_000_000);

  return film;
}

/** @param weight Of a second, in bytes. */
export function makeFilm(seconds: number, weight: number): Buffer {
  const head = element('1a45dfa3', element('4282', Buffer.from('webm')), number('4287', 2), number('4285', 2));
  const length = Buffer.alloc(8);
  length.writeDoubleBE(seconds * 1000);
  const about = Buffer.concat([
    element('1549a966', number('2ad7b1', 1_000_000), element('4489', length)),
    element(
      '1654ae6b',
      element(
        'ae',
        number('d7', 1),
        number('73c5', 1),
        number('83', 1),
        element('86', Buffer.from('V_VP8')),
        element('e0', number('b0', WIDTH), number('ba', HEIGHT)),
      ),
    ),
  ]);
  // Each is followed by its weight in empty bytes.
  const parts = Array.from({ length: seconds }, (_, second) => {
    const picture = PICTURES[Math.floor((second / seconds) * PICTURES.length)];
    const content = [number('e7', second * 1000), element('a3', Buffer.from([0x81, 0, 0, 0x80]), picture)];
    content.push(begin('ec', weight));

    return Buffer.concat([begin('1f43b675', lengthOf(content) + weight), ...content]);
  });
  // Players look here for the way to a second. All its numbers have one length, so its own length is known before.
  const makeIndex = (start: number): Buffer => {
    let place = start;

    return element(
      '1c53bb6b',
      ...parts.map((part, second) => {
        const point = element('bb', number('b3', second * 1000), element('b7', number('f7', 1), number('f1', place)));
        place += part.length + weight;

        return point;
      }),
    );
  };
  const index = makeIndex(about.length + makeIndex(0).length);
  const size = lengthOf([about, index, ...parts]) + seconds * weight;
  const start = Buffer.concat([head, begin('18538067', size), about, index]);

  // To put it together from whole parts would keep a busy machine, and with it the site, for half a minute.
  const film = Buffer.alloc(lengthOf([start, ...parts]) + seconds * weight);
  let place = start.copy(film);
  parts.forEach((part) => (place += part.copy(film, place) + weight));

  return film;
}

const lengthOf = (content: Buffer[]): number => content.reduce((sum, part) => sum + part.length, 0);

function begin(id: string, length: number): Buffer {
  const size = Buffer.alloc(8);
  size.writeBigUInt64BE(BigInt(length));
  size[0] = 1;

  return Buffer.concat([Buffer.from(id, 'hex'), size]);
}

function element(id: string, ...content: Buffer[]): Buffer {
  return Buffer.concat([begin(id, lengthOf(content)), ...content]);
}

function number(id: string, value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64BE(BigInt(value));

  return element(id, bytes);
}
