import { type PracticeContext, type PracticePlace, definePractice, enterModule, may } from '@site/practice';

import type { AddonModBookChapter } from './server';

interface PracticeChapter extends AddonModBookChapter {
  content: string;
}

const CHAPTERS = 500;

export default definePractice({
  functions: {
    mod_book_get_book: ({ cmid }, context) => {
      const place = enterModule(cmid, context);
      const { module, course } = place;

      return {
        book: {
          id: module.instance,
          cmid: module.id,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
          chapters: chaptersFor(place, context).map(({ content: _content, ...chapter }) => chapter),
        },
      };
    },
    mod_book_get_chapters: ({ cmid, chapterids }, context) => ({
      chapters: chaptersFor(enterModule(cmid, context), context)
        .filter(({ id }) => chapterids.includes(id))
        .map(({ id, content }) => ({ id, content: content.replaceAll('@@SITE@@', context.site.url) })),
    }),
  },

  content(world) {
    const { id } = world.shareCourse({ fullname: 'A shelf for everything' });
    const picture = 'mod_book/log/wave.svg';
    world.addFile(
      picture,
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 120"><path d="M0 60q80-60 160 0t160 0t160 0t160 0v60H0z" fill="#4a9fb5"/></svg>',
      'image/svg+xml',
    );
    const chapter = (number: string, title: string, content: string, more = {}): PracticeChapter => ({
      id: world.nextId(),
      number,
      title,
      content: `<h2>${title}</h2>${content}`,
      level: number.includes('.') ? 1 : 0,
      ...more,
    });

    world.addModule(id, 1, {
      modname: 'book',
      name: 'Log of the Marie',
      description: '<p>Written on board, in all weathers.</p>',
      data: {
        chapters: [
          chapter(
            '1',
            'Leaving',
            '<p>We left at first light.</p><p><img src="@@SITE@@/pluginfile/mod_book/log/wave.svg" alt="A calm sea"></p>',
          ),
          chapter('1.1', 'The crew', '<p>Four people and a cat.</p>'),
          chapter('', 'Notes for teachers', '<p>Ask who steers at night.</p>', { hidden: true }),
          chapter('2', 'The storm <em>of May</em>', `<p>${'It blew. '.repeat(400)}</p>`),
          chapter('3', 'العودة', '<p dir="rtl">عدنا في المساء.</p>'),
        ],
      },
    });
    world.addModule(id, 1, {
      modname: 'book',
      name: 'Birds of five hundred islands',
      data: {
        chapters: Array.from({ length: CHAPTERS }, (_, index) =>
          chapter(String(index + 1), `Island ${index + 1}`, `<p>On island ${index + 1} there live gulls.</p>`, {
            hidden: index % 50 === 49,
          }),
        ),
      },
    });
    world.addModule(id, 1, { modname: 'book', name: 'A book nobody has begun', data: { chapters: [] } });
  },
});

function chaptersFor(place: PracticePlace, context: PracticeContext): PracticeChapter[] {
  const seesAll = may('core:viewhidden', place, context);

  return (place.module.data.chapters as PracticeChapter[]).filter(({ hidden }) => seesAll || !hidden);
}
