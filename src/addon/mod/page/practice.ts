/*
 * Answers for page activities on the practice site and fills a course with three of them. The
 * texts are stored with a placeholder for the site's address, which is filled in when a page is
 * requested. The pictures are registered under the same paths that the texts use after
 * /pluginfile/, so the two have to change together.
 */
import { definePractice, enterModule } from '@site/practice';

import type {} from './server';

interface PageData {
  /** Markup. "@@SITE@@" in it stands for the site's address, also where that is a part of another one. */
  content: string;
  displaydescription?: boolean;
}

/**
 * Folder of the pictures, used both for adding the files and for the addresses in the text.
 */
const FILES = 'mod_page/kitchen/content/';

export default definePractice({
  functions: {
    mod_page_get_page: ({ cmid }, context) => {
      const { module, course } = enterModule(cmid, context);
      // A module without data gets an empty object, and so the default sentence with its name as
      // content.
      const { content, displaydescription } = (module.data ?? {}) as Partial<PageData>;

      // The placeholder is replaced twice, plain and encoded. Inside a query parameter it reads
      // %40%40SITE%40%40, which the first pass would miss, and there the site's address must be
      // encoded too.
      return {
        page: {
          id: module.instance,
          cmid: module.id,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
          content: (content ?? `<p>This step is about <strong>${module.name}</strong>.</p>`)
            .replaceAll('@@SITE@@', context.site.url)
            .replaceAll(encodeURIComponent('@@SITE@@'), encodeURIComponent(context.site.url)),
          timemodified: module.timemodified ?? context.world.inDays(-1),
          displaydescription: !!displaydescription,
          displaytimemodified: true,
        },
      };
    },
  },

  content(world) {
    const { id } = world.addCourse({ fullname: 'Physics in the kitchen', sections: ['General', 'Heat', 'Pressure'] });
    // The second name has real spaces, while the text below writes them as %20.
    const files = [`${FILES}pot.svg`, `${FILES}pictures/salt and water.svg`];
    // Index 0 counts as false, so the pot gets the second colour and the salt picture the first.
    files.forEach((path, index) => world.addFile(path, drawing(index ? '#63ccb8' : '#f08a6c'), 'image/svg+xml'));

    const lid = world.addModule(id, 1, {
      modname: 'page',
      name: 'Why a lid saves gas',
      files,
      data: {
        content: `<p>Steam carries most of the heat away. A lid sends it back.</p>
          <p><img src="@@SITE@@/pluginfile/${FILES}pot.svg" alt="A pot with its lid" width="640" height="200"></p>
          <p><img src="@@SITE@@/pluginfile/${FILES}pictures/salt%20and%20water.svg" alt="Salt in water" width="640" height="200"></p>`,
      },
    });
    // Carries a condition in availabilityinfo, so that a link to a closed activity can be tried.
    const cooker = world.addModule(id, 2, {
      modname: 'page',
      name: 'The pressure cooker',
      availabilityinfo: 'Not available unless: the activity <strong>Why a lid saves gas</strong> is marked complete',
      data: { content: '<p>At twice the pressure water boils at 120 °C.</p>' },
    });
    // Added last although it goes to section 0, because its links need the ids of the other two.
    world.addModule(id, 0, {
      modname: 'page',
      name: 'Put the kettle on',
      data: {
        content: `<p>Listen to it. When it falls silent, the water is nearly there.</p>
          <p>Read on <a href="@@SITE@@/module?id=${lid.id}">about lids</a> or <a href="@@SITE@@/module?id=${cooker.id}">about pressure</a>.</p>`,
      },
    });
  },
});

function drawing(colour: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 200"><rect width="640" height="200" rx="24" fill="#e3f1ee"/>
    <path d="M220 60h200v80q0 30-30 30H250q-30 0-30-30z" fill="${colour}"/></svg>`;
}
