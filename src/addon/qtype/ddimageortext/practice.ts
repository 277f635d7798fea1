import { mixed, share } from '@core/question/practice/fields';
import { drawPlaceFields, drawTray } from '@core/question/practice/placing';
import { type PracticeQuestion, addQuestionType } from '@core/question/practice/questions';
import { CELL_PICTURE, MITOCHONDRION } from '@core/question/practice/pictures';
import { definePractice } from '@site/practice';

interface ImageQuestion extends PracticeQuestion {
  /** Address of the picture. */
  picture: string;
  /** Words or markup of small pictures. */
  items: string[];
  /** Where they belong, in the order of the items: from the left and from the top. */
  zones: [x: number, y: number][];
}

export default definePractice({
  setup() {
    addQuestionType<ImageQuestion>('ddimageortext', {
      example: {
        type: 'ddimageortext',
        text: '<p>Name the parts of the cell.</p>',
        picture: CELL_PICTURE,
        items: ['Nucleus', MITOCHONDRION, 'Membrane'],
        zones: [
          [210, 150],
          [380, 110],
          [250, 24],
        ],
      },
      controls: ({ picture, items, zones }, view) =>
        `<div class="ddarea"><div class="droparea"><img class="dropbackground" src="${picture}" alt="A cell"><div class="dropzones"></div></div>
          ${drawTray(mixed(items), 'dragitems', view)}</div>${drawPlaceFields(view, zones.length)}`,
      amdArgs: ({ zones }, view) => {
        const drops = zones.map(([x, y], index): [number, object] => [
          index + 1,
          { group: 1, text: `Place ${index + 1}`, xy: `${x},${y}`, fieldname: view.name(`p${index + 1}`) },
        ]);

        return ['', view.readOnly, Object.fromEntries(drops)];
      },
      isAnswered: (response) => Object.values(response).some((value) => Number(value)),
      isComplete: ({ zones }, response) => zones.every((_, index) => Number(response[`p${index + 1}`])),
      grade: ({ items, zones }, response) =>
        share(zones.map((_, index) => mixed(items)[Number(response[`p${index + 1}`]) - 1] === items[index])),
    });
  },
});
