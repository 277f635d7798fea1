/*
 * Defines the practice version of the marker question: it draws the markup, hands over the
 * settings and marks the response. A response holds one field for each marker, "c1" for the first,
 * with the position as "x,y" in pixels of the picture. The same circles serve for marking and for
 * showing the solution.
 */
import { share } from '@core/question/practice/fields';
import { CELL_PICTURE } from '@core/question/practice/pictures';
import {
  type PracticeQuestion,
  type PracticeResponse,
  addQuestionType,
  attributes,
} from '@core/question/practice/questions';
import { definePractice } from '@site/practice';

interface MarkerQuestion extends PracticeQuestion {
  /** Address of the picture. */
  picture: string;
  /** What each is called, and the circle that it belongs into. */
  markers: { text: string; x: number; y: number; r: number }[];
}

const fieldOf = (index: number): string => `c${index + 1}`;

/**
 * The edge of the circle still counts. "300,200" for a circle at 280,170 is about 36 away, within
 * a radius of 62. A missing response leaves y as NaN, and a comparison with NaN is false, so it is
 * wrong.
 */
function isRight({ markers }: MarkerQuestion, index: number, response: PracticeResponse): boolean {
  const [x, y] = (response[fieldOf(index)] ?? '').split(',').map(Number);

  return Math.hypot(x - markers[index].x, y - markers[index].y) <= markers[index].r;
}

export default definePractice({
  setup() {
    addQuestionType<MarkerQuestion>('ddmarker', {
      example: {
        type: 'ddmarker',
        text: '<p>Where does the cell keep its plans, and where does it make energy?</p>',
        picture: CELL_PICTURE,
        markers: [
          { text: 'Plans', x: 280, y: 170, r: 62 },
          { text: 'Energy', x: 440, y: 130, r: 44 },
        ],
      },
      // The number in "choice1" is the same for a marker and its hidden field, and is what ties
      // the two together.
      controls: ({ picture, markers }, { name, response }) => {
        const homes = markers.map(
          ({ text }, index) =>
            `<span class="draghome choice${index + 1} dragno1"><span class="markertext">${text}</span></span>`,
        );
        const fields = markers.map((_, index) => {
          const field = fieldOf(index);

          return `<input ${attributes({ type: 'hidden', name: name(field), class: `choices choice${index + 1} noofdrags1`, value: response[field] ?? '' })}>`;
        });

        return `<div class="ddarea"><div class="droparea"><img class="dropbackground" src="${picture}" alt="A cell"><div class="markertexts"></div></div>
          <div class="dragitems">${homes.join(' ')}</div></div><form class="ddform">${fields.join('')}</form>`;
      },
      // The order is the one that the component's prepare() reads by position. The zones are a
      // list here, so their keys are "0", "1" and so on. The first example marker becomes
      // "280,170;62".
      amdArgs: ({ picture, markers }, { readOnly, showsResult }) => [
        '',
        picture,
        readOnly,
        // Where they belong is shown with the result.
        showsResult && readOnly
          ? markers.map(({ text, x, y, r }) => ({ shape: 'circle', coords: `${x},${y};${r}`, markertext: text }))
          : [],
      ],
      // Any position will do, right or wrong; only an empty or missing field makes it incomplete.
      isComplete: ({ markers }, response) => markers.every((_, index) => response[fieldOf(index)]),
      grade: (question, response) => share(question.markers.map((_, index) => isRight(question, index, response))),
    });
  },
});
