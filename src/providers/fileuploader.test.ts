// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreCanceledError, CoreNetworkError } from '@classes/errors';
import { CoreEventsProvider } from '@providers/events';
import { CoreFileProvider } from '@providers/file';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../testing/services';
import { CoreFileUploaderProvider } from './fileuploader';

describe('CoreFileUploaderProvider', () => {
  let site: PracticeSite;
  let services: Injector;
  let uploader: CoreFileUploaderProvider;

  beforeEach(async () => {
    site = await PracticeSite.start();
    services = createServices();
    uploader = services.get(CoreFileUploaderProvider);
    const sites = services.get(CoreSitesProvider);
    const { siteUrl, token, privateToken } = await sites.getUserToken(site.url, 'mina', 'practice');
    await sites.newSite(siteUrl, token, privateToken);
  });

  afterEach(() => site.stop());

  const mina = () => site.world.getUser('mina')!;
  const send = (text: string, itemid = 0, options = {}) =>
    uploader.uploadFile(new Blob([text], { type: 'text/plain' }), 'notes.txt', itemid, undefined, options);

  it('sends files into one area, where none replaces another', async () => {
    const first = await send('one');
    const second = await send('two', first.itemid);

    expect(second).toEqual({ itemid: first.itemid, filename: 'notes (1).txt' });
    expect(site.drafts.list(mina(), first.itemid).map(({ content }) => String(content))).toEqual(['one', 'two']);
    expect(() => site.drafts.list(site.world.getUser('ada')!, first.itemid)).toThrow();
  });

  it('sends again what got lost, and the site holds it once', async () => {
    const { itemid } = await send('one');
    // The file arrives, and its answer doesn't.
    const add = vi.spyOn(site.drafts, 'add').mockImplementationOnce((...args) => {
      site.drafts.add(...args);
      throw new Error('The line breaks');
    });
    await send('two', itemid);

    expect(add).toHaveBeenCalledTimes(3);
    expect(site.drafts.list(mina(), itemid)).toHaveLength(2);
  });

  it('goes on where a broken connection has stopped it, unless the list has changed', async () => {
    const files = services.get(CoreFileProvider);
    const list = [await files.writeFile('tmp/1/a.txt', 'a'), await files.writeFile('tmp/2/b.txt', 'b')];
    const sent = (itemid: number) =>
      site.drafts
        .list(mina(), itemid)
        .map(({ content }) => String(content))
        .sort();
    const works = uploader.uploadFile.bind(uploader);
    // The second file arrives, and nobody hears of it.
    const breakAtSecond = () =>
      vi
        .spyOn(uploader, 'uploadFile')
        .mockImplementationOnce(works)
        .mockImplementationOnce(async (...file) =>
          works(...file).then(() => Promise.reject(new CoreNetworkError('gone'))),
        );

    const upload = breakAtSecond();
    await expect(uploader.uploadFiles(list)).rejects.toThrow('gone');
    expect(sent(await uploader.uploadFiles(list))).toEqual(['a', 'b']);
    expect(upload).toHaveBeenCalledTimes(3);
    vi.restoreAllMocks();

    breakAtSecond();
    await expect(uploader.uploadFiles(list)).rejects.toThrow('gone');
    list.pop();
    expect(sent(await uploader.uploadFiles(list))).toEqual(['a']);
  });

  it('says why the site refuses a file, and asks for a login where that is the reason', async () => {
    site.world.maxUploadSize = 10;
    await expect(send('much too long')).rejects.toMatchObject({
      errorcode: 'filetoolarge',
      message: expect.stringMatching(/^notes\.txt: /),
    });
    mina().mayNotUpload = true;
    await expect(send('short')).rejects.toMatchObject({ errorcode: 'nopermissions' });

    const expired = vi.fn();
    services.get(CoreEventsProvider).on(CoreEventsProvider.SESSION_EXPIRED, expired);
    site.tokens.clear();
    await expect(send('short')).rejects.toMatchObject({ errorcode: 'invalidtoken' });
    expect(expired).toHaveBeenCalled();
  });

  it('brings a list to the site as a whole, with what lies there already', async () => {
    const files = services.get(CoreFileProvider);
    site.world.addFile('mod/old.txt', 'old', 'text/plain');
    const chosen = await files.writeFile('tmp/1/old.txt', 'new');

    const itemid = await uploader.uploadFiles([{ filename: 'old.txt', fileurl: site.fileUrl('mod/old.txt') }, chosen]);
    uploader.clearTmpFiles([chosen]);
    const sent = site.drafts.list(mina(), itemid).map(({ filename, content }) => [filename, String(content)]);
    expect(sent).toEqual([
      ['old.txt', 'old'],
      ['old (1).txt', 'new'],
    ]);
    await vi.waitFor(async () => expect(await files.getDirectoryContents('tmp/1')).toEqual([]));
  });

  it('takes a film from a device in parts', async () => {
    const film = new Blob(['a'.repeat(5_000_000), 'b'.repeat(5_000_000)], { type: 'video/mp4' });
    const parts: number[] = [];
    const slice = (start: number, end: number): Blob => {
      const part = film.slice(start, end);
      parts.push(part.size);

      return part;
    };
    const file = { size: film.size, type: film.type, slice };
    vi.spyOn(services.get(CoreFileProvider), 'getFile').mockResolvedValue({
      file: (done: (file: unknown) => void) => done(file),
      getMetadata: (done: (metadata: unknown) => void) => done({ size: film.size, modificationTime: new Date() }),
    } as any);

    const itemid = await uploader.uploadFiles([{ name: 'film.mp4', fullPath: 'tmp/film.mp4' }]);
    const [sent] = site.drafts.list(mina(), itemid);
    expect(sent.mimetype).toBe('video/mp4');
    expect(String(sent.content)).toBe(await film.text());
    expect(Math.max(...parts)).toBeLessThan(5_000_000);
  });

  it.each([{ kind: 'stall' }, { kind: 'drop' }] as const)(
    'stops when the user cancels, also between two tries ($kind)',
    async (fault) => {
      site.faults.set('upload', fault);
      const abort = new AbortController();
      const upload = send('one', 0, { signal: abort.signal });
      setTimeout(() => abort.abort(), 300);

      await expect(upload).rejects.toBeInstanceOf(CoreCanceledError);
    },
  );
});
