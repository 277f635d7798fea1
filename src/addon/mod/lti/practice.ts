/*
 * Plays the site's part in a launch and supplies a course with one tool in it. mod_lti_launch
 * notes the user under a random ticket and returns an address that contains it. The page at that
 * address trades the ticket for a signed form, which the browser posts to PracticeTool. The two
 * steps share only the launches map, which is kept in memory and is lost when the process ends.
 */
import { randomBytes } from 'node:crypto';

import { definePractice, enterModule } from '@site/practice';

import { PracticeTool, escape } from './practice/tool';
import type {} from './server';

/**
 * In milliseconds, like Date.now(): a ticket still works after exactly 60000, but not after 60001.
 */
const VALID_MS = 60000;

const tool = new PracticeTool();
/** Launches that were prepared for a tap and not opened yet. */
const launches = new Map<string, { user: string; time: number }>();

export default definePractice({
  functions: {
    mod_lti_get_tool: ({ cmid }, context) => {
      const { module, course } = enterModule(cmid, context);

      return {
        tool: {
          id: module.instance,
          cmid: module.id,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
          showdescriptionlaunch: !!module.data?.showdescription,
        },
      };
    },
    mod_lti_launch: ({ cmid }, context) => {
      enterModule(cmid, context);
      const ticket = randomBytes(16).toString('hex');
      launches.set(ticket, { user: `${context.user.firstname} ${context.user.lastname}`, time: Date.now() });

      return { url: `${context.site.url}/lti/launch?ticket=${ticket}` };
    },
  },

  pages: {
    '/lti/launch': async (_request, response, _context, url) => {
      const ticket = url.searchParams.get('ticket') ?? '';
      const launch = launches.get(ticket);
      // Removed before it is checked, so a second request with the same ticket finds nothing and
      // gets the 403.
      launches.delete(ticket);
      response.setHeader('Content-Type', 'text/html; charset=utf-8');
      if (!launch || Date.now() - launch.time > VALID_MS) {
        response.writeHead(403).end('<!doctype html><h1>Open the tool from the course again.</h1>');

        return;
      }
      // The values are escaped because the user's name ends up inside a quoted attribute.
      const fields = Object.entries(tool.sign(launch.user))
        .map(([name, value]) => `<input type="hidden" name="${name}" value="${escape(value)}">`)
        .join('');
      // The script sends the form at once; the button is left for a browser that runs no scripts.
      response.end(
        `<!doctype html><form method="post" action="${await tool.open()}">${fields}<button>Go on</button></form><script>document.forms[0].submit()</script>`,
      );
    },
  },

  content(world) {
    const { id } = world.shareCourse({ fullname: 'A shelf for everything' });
    world.addModule(id, 0, {
      modname: 'lti',
      name: 'Star chart',
      description: '<p>Find the pole star before you leave.</p>',
      data: { showdescription: true },
    });
  },
});
