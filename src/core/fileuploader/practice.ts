import type { IncomingMessage } from 'node:http';

import { type PracticeContext, PracticeError, definePractice } from '@site/practice';

import './server';
import type { CoreFileUploadResult } from './server';

/** Takes the files that users send. */
export default definePractice({
  functions: {
    core_files_create_draft_area: ({ fileurls = [] }, { site, world, user }) => {
      const itemid = site.drafts.create(user);

      for (const url of fileurls) {
        const path = decodeURIComponent(new URL(url, site.url).pathname.replace(/^\/pluginfile\//, ''));
        const file = world.files.get(path);
        if (!file) {
          // Somebody else has deleted it since the caller has seen it.
          continue;
        }
        if (!site.mayRead(file, user)) {
          throw new PracticeError('nopermissions', 'You may not read one of the files.');
        }
        const content = typeof file.content === 'function' ? file.content() : file.content;
        site.drafts.add(user, itemid, {
          content,
          filename: path.slice(path.lastIndexOf('/') + 1),
          mimetype: file.mimetype,
          timemodified: file.timemodified,
        });
      }

      return { itemid };
    },
  },

  pages: {
    '/app/upload': async (request, response, context, url) => {
      context.site.calls.push('upload');
      if (await context.site.misbehave('upload', response)) {
        return;
      }
      let answer: object;

      try {
        answer = { data: await receive(request, context, url.searchParams) };
      } catch (error) {
        // The client reads the answer only when its file has been taken off the line.
        request.resume();
        if (!(error instanceof PracticeError)) {
          throw error;
        }
        answer = { error };
      }
      response.writeHead(200, { 'Content-Type': 'application/json' });
      response.end(JSON.stringify(answer));
    },
  },
});

async function receive(
  request: IncomingMessage,
  { site, world, user }: PracticeContext,
  params: URLSearchParams,
): Promise<CoreFileUploadResult> {
  site.checkAccount(user);
  if (request.method !== 'POST' || user.mayNotUpload) {
    throw new PracticeError('nopermissions', 'You may not send files to this site.');
  }

  const itemid = Number(params.get('itemid')) || site.drafts.create(user);
  const filename = (params.get('filename') ?? '').split(/[\\/]/).pop()!.trim();
  if (!filename || filename.startsWith('.')) {
    throw new PracticeError('invalidfilename', "The site can't take a file with this name.");
  }
  const chunks: Buffer[] = [];
  let size = Number(request.headers['content-length'] ?? 0);

  if (size <= world.maxUploadSize) {
    size = 0;
    for await (const chunk of request) {
      size += chunk.length;
      if (size <= world.maxUploadSize) {
        chunks.push(chunk);
      }
    }
  }
  if (size > world.maxUploadSize) {
    throw new PracticeError('filetoolarge', 'The file is larger than this site takes.');
  }
  // A connection that broke leaves nothing behind.
  if (!request.complete) {
    throw new PracticeError('incompletefile', 'The file did not arrive whole.', false);
  }

  return {
    itemid,
    filename: site.drafts.add(
      user,
      itemid,
      {
        filename,
        content: Buffer.concat(chunks),
        mimetype: request.headers['content-type'] || 'application/octet-stream',
        timemodified: Math.floor(Date.now() / 1000),
      },
      params.get('uploadid') ?? '',
    ),
  };
}
