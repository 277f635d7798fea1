import { Injectable, type Injector, inject } from '@angular/core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';

import { CoreNetworkError } from '@classes/errors';
import { WebDatabases } from '@platform/database/web-databases';
import { PracticeError, definePractice } from '@site/practice';
import { PracticeSite } from '@site/server';

import type { MemoryDatabases } from '../../testing/memory-databases';
import { walkOffline } from '../../testing/offline-walk';
import { passTime } from '../../testing/pass-time';
import { createServices, useKeysAsTexts } from '../../testing/services';
import { CoreFormRecord } from '@components/form/form-record';
import { CoreAppProvider } from '../app';
import { CoreEventsProvider } from '../events';
import { type CoreFeature, CoreFeaturesProvider } from '../features';
import { CoreFileProvider } from '../file';
import { CoreFileUploaderProvider } from '../fileuploader';
import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreWSProvider } from '../ws';
import { CoreOfflineFiles } from './files';
import { CoreOfflineBaseProvider } from './offline-base';
import { type CoreOfflineSending, CoreOfflineQueue } from './queue';
import { CoreOfflineRetries } from './retries';
import { CoreOfflineStore } from './store';
import { CoreSyncBaseProvider } from './sync-base';
import { OFFLINE_TABLE } from './table';

interface Post {
  board: number;
  text: string;
  /** What the board has once under this name. */
  mark?: string;
}

declare module '@classes/server' {
  interface ServerFunctions {
    test_add_post: { params: Post; answer: { id: number } };
    test_change_post: { params: { id: number; text: string }; answer: { id: number } };
    test_delete_post: { params: { id: number }; answer: null };
  }
}

@Injectable({ providedIn: 'root' })
class BoardOffline extends CoreOfflineBaseProvider<Post, number, { id: number }> {
  readonly component = 'Board';

  protected syncIdOf({ board }: Post): number {
    return board;
  }

  protected override keyOf({ mark }: Post): string | undefined {
    return mark;
  }
}

@Injectable({ providedIn: 'root' })
class BoardSync extends CoreSyncBaseProvider<Post> {
  protected readonly offline = inject(BoardOffline);
  override readonly autoSynced = vi.fn();

  send(post: Post, { write }: CoreOfflineSending): Promise<unknown> {
    return write('test_add_post', post);
  }

  override sendChange({ text }: Post, { id }: { id: number }, { write }: CoreOfflineSending): Promise<unknown> {
    return write('test_change_post', { id, text });
  }

  override withdraw(_post: Post, { id }: { id: number }, { write }: CoreOfflineSending): Promise<unknown> {
    return write('test_delete_post', { id });
  }

  describe({ text }: Post) {
    return {
      name: '<span lang="en" class="multilang">Post</span> <span lang="de" class="multilang">Beitrag</span>',
      text,
    };
  }
}

/** The site refuses such posts. */
const isLoud = (text: string): boolean => text.includes('!');

let site: PracticeSite;
const posts = new Map<number, Post>();

beforeAll(async () => {
  site = await PracticeSite.start();
  const practice = definePractice({
    current: { test_change_post: ({ id }) => ({ text: posts.get(id)!.text }) },
    functions: {
      test_add_post: (post) => {
        if (isLoud(post.text)) {
          throw new PracticeError('loud', 'Speak softly.');
        }
        const id = posts.size + 1;
        posts.set(id, post);

        return { id };
      },
      test_change_post: ({ id, text }) => {
        posts.get(id)!.text = text;

        return { id };
      },
      test_delete_post: ({ id }) => {
        posts.get(id)!.text = '';

        return null;
      },
    },
  });
  site['practices'].push(practice);
});
afterAll(() => site.stop());

const FEATURE: CoreFeature = { offline: { Board: async () => BoardSync, News: async () => BoardSync } };

test('whatever goes wrong, what was written last stands there once, in its order', async () => {
  interface Written {
    text: string;
    /** Where it was written, and as which one there. */
    place: string;
    localId?: number;
    /** The site has refused it at some time, so others may come before it. */
    wasRefused?: boolean;
    /** Nobody changes and removes something in the same moment. */
    isBusy?: boolean;
  }
  const written = new Map<string, Written>();
  let number = 0;

  const left = await walkOffline({
    site,
    features: [FEATURE],
    users: ['mina', 'omar'],
    steps: 500,
    act: async ({ services, device, siteId, random, pick }) => {
      const offline = services.get(BoardOffline);
      const board = pick([1, 2]);
      const item = random() < 0.6 ? pick(await offline.getItems(board, siteId)) : undefined;
      const own = written.get(item?.work.text ?? '');
      const before = own?.text ?? '';
      // The site refuses some of them.
      const text = `Post ${++number}${random() < 0.05 ? '!' : ''}`;
      if (own?.isBusy) {
        return;
      }

      if (item && own && random() < 0.3) {
        own.isBusy = true;
        own.text = '';
        own.text = (await offline.remove(item)) ? '' : before;
        own.isBusy = false;
      } else if (item && own && random() < 0.5) {
        own.isBusy = true;
        own.text = text;
        own.wasRefused ||= isLoud(text);
        written.set(text, own);
        await offline.save({ ...item.work, text }, { localId: item.localId }, siteId).catch(() => undefined);
        own.isBusy = false;
      } else {
        const post: Written = { text, place: [device, siteId, board].join(), wasRefused: isLoud(text) };
        written.set(text, post);
        await offline.keep({ board, text }, {}, siteId).then(
          ({ localId }) => (post.localId = localId),
          () => written.delete(text),
        );
      }
    },
  });

  const texts = [...posts.values(), ...left.map(({ work }) => work as Post)].map(({ text }) => text);
  const wanted = [...new Set(written.values())].map(({ text }) => text);
  expect(texts.filter(Boolean).sort()).toEqual(wanted.filter(Boolean).sort());

  const order = [...posts.values()].map(({ text }) => text);
  const sent = [...new Set(written.values())].filter(
    (post) => post.text && post.localId && !post.wasRefused && order.includes(post.text),
  );
  for (const place of new Set(sent.map((post) => post.place))) {
    const begun = sent.filter((post) => post.place === place).sort((a, b) => b.localId! - a.localId!);
    const own = begun.map(({ text }) => text);
    expect(order.filter((text) => own.includes(text))).toEqual(own);
  }
});

describe('offline work', () => {
  let services: Injector;
  let offline: BoardOffline;
  let siteId: string;
  let isOnline: boolean;
  const onSite = (): string[] => [...posts.values()].map(({ text }) => text);
  const waiting = async (): Promise<string[]> => (await offline.getItems()).map(({ work }) => work.text);

  beforeEach(async () => {
    posts.clear();
    site.faults.clear();
    services = createServices();
    useKeysAsTexts(services);
    isOnline = true;
    services.get(CoreAppProvider).isOnline = () => isOnline;
    services.get(CoreFeaturesProvider).add([FEATURE]);
    offline = services.get(BoardOffline);
    const sites = services.get(CoreSitesProvider);
    siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  });

  // What it still has mustn't come to the site during another test.
  afterEach(() => void (services.get(CoreAppProvider).isOnline = () => false));

  test('that is refused holds up nothing else, and stays with its reason until its writer has changed it', async () => {
    isOnline = false;
    for (const text of ['First', 'Second!', 'Third']) {
      expect(await offline.save({ board: 1, text })).toBeUndefined();
    }
    isOnline = true;
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toEqual(['First', 'Third']);
    const [refused] = await offline.getItems(1);
    expect(refused).toMatchObject({
      isRefused: true,
      problem: { message: 'Speak softly.', name: 'Post', text: 'Second!' },
    });
    expect(services.get(CoreDomUtilsProvider).showConfirm).toHaveBeenCalledOnce();
    expect(services.get(CoreNavigatorProvider).openModal).toHaveBeenCalledWith('CoreMainMenuUnsentPage');

    site.calls.length = 0;
    await services.get(CoreOfflineQueue).sendAll();
    expect(site.calls).toEqual([]);
    await expect(offline.save({ board: 1, text: 'No!' }, { localId: refused.localId })).rejects.toThrow('softly');
    expect(await offline.save({ board: 1, text: 'Second' }, { localId: refused.localId })).toEqual({ id: 3 });
    expect(await waiting()).toEqual([]);
  });

  test.each([
    ['a fault of the site', { kind: 'error', errorcode: 'dberror', message: 'Too many visitors' }],
    ['a session that has ended', { kind: 'error', errorcode: 'invalidtoken', message: 'Sign in', final: true }],
    ["a hotel's login page", { kind: 'text', text: '<h1>Welcome</h1>' }],
    ['an answer that gets lost', { kind: 'lost' }],
  ] as const)('waits after %s', async (_, fault) => {
    site.faults.set('test_add_post', fault);
    await offline.save({ board: 1, text: 'Hello' });
    expect(await offline.getItems(1)).toMatchObject([{ work: { text: 'Hello' }, isRefused: false }]);
    site.faults.clear();
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toEqual(['Hello']);
  });

  test.each([
    [
      'its answer was lost',
      async () => {
        site.faults.set('test_add_post', { kind: 'lost' });
        await offline.save({ board: 1, text: 'Mine' });
        site.faults.clear();

        return (await offline.getItems(1))[0].localId;
      },
    ],
    [
      'it was sent while its form was open',
      async () => {
        const { localId } = await offline.keep({ board: 1, text: 'Mine' });
        await services.get(CoreOfflineQueue).sendAll();

        return localId;
      },
    ],
    [
      'it was sent while a draft of the change was stored',
      async () => {
        const { localId } = await offline.keep({ board: 1, text: 'Mine' });
        await offline.inForm({ board: 1, text: '' }).write({ board: 1, text: 'Mine, an' }, { localId });
        await services.get(CoreOfflineQueue).sendAll();

        return localId;
      },
    ],
  ])('that is new and changed after %s replaces nothing that somebody else has written', async (_, send) => {
    const localId = await send();
    posts.get(1)!.text = 'Theirs';
    await expect(offline.save({ board: 1, text: 'Mine, and more' }, { localId })).rejects.toThrow('changed elsewhere');
    expect(onSite()).toEqual(['Theirs']);
    const [item] = await offline.getItems(1);
    expect(item.problem!.theirs).toEqual({ text: 'Theirs' });

    // Who gives up their own version has seen the other one, which stays.
    expect(await offline.remove(item)).toBe(true);
    await services.get(CoreOfflineQueue).sendAll();
    expect([onSite(), await waiting()]).toEqual([['Theirs'], []]);
  });

  test('is set back on the site when a correction is given up whose answer was lost', async () => {
    const { localId } = await offline.keep({ board: 1, text: 'Right' });
    const queue = services.get(CoreOfflineQueue);
    await queue.sendAll();
    site.faults.set('test_change_post', { kind: 'lost' });
    await offline.save({ board: 1, text: 'Wrong' }, { localId });
    site.faults.clear();
    expect(onSite()).toEqual(['Wrong']);
    expect(await queue.discard((await offline.getItems(1))[0])).toBe(true);
    await queue.sendAll();
    expect([onSite(), await waiting()]).toEqual([['Right'], []]);
  });

  test('stays the same piece when it is changed after the site has got it', async () => {
    const item = await offline.keep({ board: 1, text: 'Frist' });
    await services.get(CoreOfflineQueue).sendAll();
    expect(await offline.remove(item)).toBe(false);

    isOnline = false;
    const { localId } = item;
    const form = offline.inForm({ board: 1, text: '' });
    await form.write({ board: 1, text: 'F' }, { localId });
    await form.discard(localId);
    expect(await form.open(localId)).toMatchObject({ isTaken: true, work: { text: 'Frist' } });
    await offline.save({ board: 1, text: 'First' }, { localId });
    // For a screen that shows an answer from before all this.
    expect(await offline.getItems(1, siteId, 0)).toMatchObject([{ localId, answer: { id: 1 }, isTaken: false }]);
    isOnline = true;
    const rows = await services.get(CoreOfflineStore).rowsOf(siteId);
    const [row] = await rows.get({ id: -localId });
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toEqual(['First']);
    // Whoever gives up the correction in this very moment comes too late.
    expect(await rows.giveUp(row)).toBe(false);
    expect(await form.open(localId)).toMatchObject({ isTaken: true, work: { text: 'First' } });
    await offline.remove(item, true);
    await services.get(CoreOfflineQueue).sendAll();
    // Deleted.
    expect(onSite()).toEqual(['']);
  });

  test('is older than the next answer of the site, also when the clock of the tab that has sent it is ahead', async () => {
    const goOn = passTime(8 * 3600 * 1000);
    const { localId } = await offline.keep({ board: 1, text: 'One' });
    await services.get(CoreOfflineQueue).sendAll();
    goOn();
    const form = offline.inForm({ board: 1, text: '' });
    expect(await form.hasAnsweredSince(performance.now(), localId)).toBe(false);
  });

  test('keeps its order when the site fails over something, and is tried again soon', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    isOnline = false;
    for (const text of ['One', 'Two', 'Three']) {
      await offline.save({ board: 1, text });
    }
    isOnline = true;
    site.faults.set('test_add_post', { kind: 'error', errorcode: 'dberror', message: 'Too many visitors' });
    await services.get(CoreOfflineQueue).sendAll();
    site.faults.clear();
    expect(onSite()).toEqual([]);
    expect(await offline.getItems(1)).toMatchObject([{ problem: { message: 'Too many visitors' } }, {}, {}]);

    const sent = new Promise<void>((resolve) => {
      services.get(CoreEventsProvider).on(CoreOfflineQueue.SETTLED, () => resolve());
    });
    vi.advanceTimersByTime(6000);
    vi.useRealTimers();
    await sent;
    expect(onSite()).toEqual(['One', 'Two', 'Three']);
  });

  test('that is refused is told of once, whatever is stored of its board at the same moment', async () => {
    const sync = services.get(CoreSyncProvider);
    const told = await Promise.all([
      sync.addWarning('Board', 1, 'First', siteId),
      sync.setTime('Board', 1, siteId),
      sync.addWarning('Board', 1, 'Second', siteId),
      sync.takeWarnings(siteId),
      sync.setTime('Board', 1, siteId),
      sync.takeWarnings(siteId, 'Board', 1),
      sync.addWarning('Board', 1, 'Third', siteId),
    ]);
    expect([...told, await sync.takeWarnings(siteId)].flat().filter(Boolean)).toEqual(['First', 'Second', 'Third']);
    expect(await sync.getTime('Board', 1, siteId)).toBeGreaterThan(0);
  });

  describe('that alone does not get through to the site', () => {
    const tries: string[] = [];
    let silence: Promise<void>;

    beforeEach(async () => {
      tries.length = 0;
      const { fetch } = globalThis;
      vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, request) => {
        const [word] = /Forbidden\w*/.exec(String(request?.body)) ?? [];
        if (word === 'ForbiddenToo') {
          await silence;
        }

        return word ? (tries.push(word), new Response('<h1>Not here</h1>')) : fetch(url, request);
      });
      isOnline = false;
      await offline.keep({ board: 1, text: 'Forbidden' });
      await offline.keep({ board: 1, text: 'Next' });
      await offline.keep({ board: 1, mark: 'plan', text: 'Plan' });
      await offline.keep({ board: 2, text: 'Other' });
      isOnline = true;
    });
    afterEach(() => {
      vi.useRealTimers();
      vi.restoreAllMocks();
    });

    test('holds up only what has to come after it, and can be changed', async () => {
      const queue = services.get(CoreOfflineQueue);
      await queue.sendAll();
      expect(onSite()).toEqual(['Plan', 'Other']);
      const [item] = await offline.getItems(1);
      expect(item).toMatchObject({ isRefused: false, problem: { message: 'core.offline.blocked' } });
      await expect(queue.sendNow(siteId)).rejects.toThrow(/Post.*core.offline.blocked/);
      await services.get(BoardSync).synchronise(1, true);
      expect(vi.mocked(services.get(CoreDomUtilsProvider).showErrorModal).mock.calls).toEqual([
        [expect.stringMatching(/Post.*core.offline.blocked/)],
      ]);

      await offline.save({ board: 1, text: 'Allowed' }, { localId: item.localId });
      await vi.waitFor(() => expect(onSite()).toEqual(['Plan', 'Other', 'Allowed', 'Next']));
    });

    test('holds up nothing where new pieces say nothing of one another', async () => {
      Object.assign(services.get(BoardSync), { areIndependent: true });
      await services.get(CoreOfflineQueue).sendAll();
      expect(onSite().sort()).toEqual(['Next', 'Other', 'Plan']);
    });

    test('delays nothing else when more of the same kind follows it', async () => {
      let end!: () => void;
      silence = new Promise((resolve) => (end = resolve));
      await offline.keep({ board: 1, mark: 'second', text: 'ForbiddenToo' });
      Object.assign(services.get(BoardSync), { areIndependent: true });
      const sending = services.get(CoreOfflineQueue).sendAll();
      await vi.waitFor(() => expect(onSite().sort()).toEqual(['Next', 'Other', 'Plan']));
      end();
      await sending;
      expect(tries).toEqual(['Forbidden', 'ForbiddenToo']);
    });

    test('is tried again when its pause ends while something else is being sent', async () => {
      Object.assign(services.get(BoardSync), { areIndependent: true });
      const release = site.hold('test_add_post');
      const sending = services.get(CoreOfflineQueue).sendAll();
      await vi.waitFor(() => expect(site.calls.at(-1)).toBe('test_add_post'));
      const retries = services.get(CoreOfflineRetries);
      retries.skipPauses(`${siteId} `);
      release();
      await sending;
      expect(retries.isPlanned(siteId)).toBe(true);
    });

    test('is tried more and more rarely, whatever else the site takes, and when its user wants that', async () => {
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
      const queue = services.get(CoreOfflineQueue);
      const pass = async (seconds: number): Promise<number> => {
        const before = tries.length;
        for (let second = 0; second < seconds; second++) {
          vi.advanceTimersByTime(1000);
          services.get(CoreEventsProvider).trigger(CoreEventsProvider.SITE_HAS_TAKEN, {}, siteId);
          services.get(CoreEventsProvider).trigger(CoreEventsProvider.SITE_ANSWERS_AGAIN, {}, siteId);
          await new Promise((resolve) => setImmediate(resolve));
          await Promise.allSettled(queue['running'].values());
        }

        return tries.length - before;
      };
      await queue.sendAll();
      expect([await pass(6), await pass(60), await pass(600)]).toEqual([1, 2, 3]);
      tries.length = 0;
      await expect(queue.sendNow(siteId)).rejects.toThrow();
      expect(tries).toHaveLength(1);
    });
  });

  test('that was refused is not told of once its user has tried again or mended it', async () => {
    const writing = { activeElement: { matches: () => true } };
    vi.stubGlobal('document', writing);
    site.faults.set('test_add_post', { kind: 'error', errorcode: 'busy', message: 'Not now', final: true });
    for (const text of ['Tried again', 'Mended', 'Left alone', 'Loud!']) {
      await offline.keep({ board: 1, text });
    }
    const queue = services.get(CoreOfflineQueue);
    await queue.sendAll();
    site.faults.clear();
    const [again, mended, , loud] = await offline.getItems(1);
    await queue.sendItem(again);
    await offline.save({ board: 1, text: 'Better' }, { localId: mended.localId });
    // It is refused once more, and whoever tries hears that at once.
    await expect(queue.sendItem(loud)).rejects.toThrow('softly');
    expect(onSite()).toEqual(['Tried again', 'Better']);

    const { showConfirm } = services.get(CoreDomUtilsProvider);
    expect(showConfirm).not.toHaveBeenCalled();
    writing.activeElement.matches = () => false;
    await vi.waitFor(() => expect(showConfirm).toHaveBeenCalledOnce());
    vi.unstubAllGlobals();
    expect(vi.mocked(showConfirm).mock.calls[0][0]).toBe('core.warningofflinedatadeleted');
  });

  test('that is refused in several places at once is told in one dialog', async () => {
    isOnline = false;
    await offline.keep({ board: 1, text: 'One!' });
    await offline.keep({ board: 2, text: 'Two!' });
    isOnline = true;
    const sync = services.get(BoardSync);
    await sync.synchronise(1, true, siteId, [[sync, 2]]);
    expect(vi.mocked(services.get(CoreDomUtilsProvider).showErrorModal).mock.calls).toEqual([
      ['core.warningofflinedatadeleted\n\ncore.warningofflinedatadeleted'],
    ]);
  });

  describe('that gets no answer', () => {
    /** Calls that name one of these are never answered. */
    let silent: RegExp;
    /** The posts that were sent. */
    const asked: string[] = [];
    const pass = async (seconds: number): Promise<void> => {
      for (let second = 0; second < seconds; second++) {
        vi.advanceTimersByTime(1000);
        await new Promise((resolve) => setImmediate(resolve));
        await vi.waitFor(() => expect(answering).toBe(0));
      }
    };
    let answering: number;

    beforeEach(async () => {
      asked.length = 0;
      answering = 0;
      isOnline = false;
      for (const board of [1, 2, 3]) {
        await offline.keep({ board, text: `Board ${board}` });
      }
      isOnline = true;
      const { fetch } = globalThis;
      vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, request) => {
        const body = String(request!.body);
        asked.push(...(/Board \d/.exec(body) ?? []));
        const isSilent = silent.test(body);
        answering++;
        // The site takes the call all the same.
        const answer = await fetch(url, { ...request, signal: undefined }).finally(() => answering--);

        return isSilent
          ? new Promise((_, reject) => request!.signal!.addEventListener('abort', () => reject(new Error('Silent'))))
          : answer;
      });
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    });
    afterEach(() => {
      vi.useRealTimers();
      vi.restoreAllMocks();
    });

    test('holds up other work for a few seconds only, and is there once', async () => {
      silent = /Board 1/;
      const sending = services.get(CoreOfflineQueue).sendAll();
      await pass(4);
      expect(asked).toEqual(['Board 1']);
      await pass(3);
      expect(asked).toEqual(['Board 1', 'Board 2', 'Board 3']);
      await services.get(CoreOfflineQueue).send(siteId, 'Board', 2);
      expect(await waiting()).toEqual(['Board 1']);

      silent = /nothing/;
      await pass(30);
      await sending;
      await services.get(CoreOfflineQueue).sendAll();
      expect([onSite(), await waiting()]).toEqual([['Board 1', 'Board 2', 'Board 3'], []]);
    });

    test('leaves most of the line to others, however much of a kind waits', async () => {
      silent = /Board [1-5]/;
      const queue = services.get(CoreOfflineQueue);
      isOnline = false;
      await offline.keep({ board: 4, text: 'Board 4' });
      await offline.keep({ board: 5, text: 'Board 5' });
      await queue.keep(siteId, { component: 'News', syncId: 6, work: { board: 6, text: 'Board 6' } });
      isOnline = true;
      void queue.sendAll().catch(() => undefined);
      await pass(25);
      expect(asked).toEqual(['Board 1', 'Board 6', 'Board 2', 'Board 3', 'Board 4']);
      await pass(10);
      expect(asked).toContain('Board 5');
    });

    test.each([
      ['at all', /./, ['Board 1']],
      ['any more', /Board [12]/, ['Board 1', 'Board 2']],
    ])('is followed by no more when the site does not answer %s', async (_, first, expected) => {
      silent = first;
      const sending = services.get(CoreOfflineQueue).sendAll();
      void sending.catch(() => undefined);
      await pass(7);
      silent = /./;
      await pass(60);
      await expect(sending).rejects.toThrow();
      expect([...new Set(asked)]).toEqual(expected);
    });

    test('keeps its turn while its files move on', async () => {
      silent = /nothing/;
      const upload = vi.spyOn(services.get(CoreFileUploaderProvider), 'uploadFiles');
      upload.mockReturnValueOnce(new Promise(() => undefined));
      vi.spyOn(services.get(BoardSync), 'send').mockImplementationOnce(({}, { uploadFiles }) => uploadFiles());
      void services.get(CoreOfflineQueue).sendAll();
      for (let round = 0; round < 3; round++) {
        await pass(4);
        upload.mock.calls[0][2]!.onProgress!(1, 2);
      }
      expect(asked).toEqual([]);
      await pass(7);
      expect(asked).toEqual(['Board 2', 'Board 3']);
    });
  });

  test('is said not to get through only when a single call has failed twice, and tells nobody that the site is silent', async () => {
    const ws = services.get(CoreWSProvider);
    const { callByName } = ws;
    vi.spyOn(ws, 'callByName').mockImplementation((...params) =>
      params[2] === 'test_add_post'
        ? Promise.reject(new CoreNetworkError('Slow', undefined, true))
        : callByName.apply(ws, params),
    );
    await offline.save({ board: 1, text: 'Hello' });
    expect((await services.get(CoreSitesProvider).getSite(siteId)).isSilent).toBe(false);
    expect(await offline.getItems()).toMatchObject([{ problem: undefined }]);
    await services.get(CoreOfflineQueue).sendAll();
    expect(await offline.getItems()).toMatchObject([{ problem: { message: 'core.offline.blocked' } }]);
  });

  test('that has waited for its user to sign in again goes out at once then', async () => {
    site.faults.set('test_add_post', { kind: 'error', errorcode: 'invalidtoken', message: 'Sign in', final: true });
    await offline.save({ board: 1, text: 'Hello' });
    site.faults.clear();
    const sites = services.get(CoreSitesProvider);
    await sites.logout();
    await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
    await vi.waitFor(() => expect(onSite()).toEqual(['Hello']));
  });

  test('is tried again soon once the site has taken anything else', async () => {
    services.get(CoreOfflineQueue);
    const retries = services.get(CoreOfflineRetries);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const send = vi.fn(async () => retries.plan(siteId, send, true));
    await send();
    vi.advanceTimersByTime(2000000);
    const tries = send.mock.calls.length;
    vi.advanceTimersByTime(5000);
    expect(send).toHaveBeenCalledTimes(tries);
    services.get(CoreEventsProvider).trigger(CoreEventsProvider.SITE_HAS_TAKEN, {}, siteId);
    vi.advanceTimersByTime(5000);
    vi.useRealTimers();
    expect(send).toHaveBeenCalledTimes(tries + 1);
  });

  test('waits for the next round once its site is silent, and asks screens to read again once a round', async () => {
    isOnline = false;
    for (const board of [1, 1, 1, 2, 3]) {
      await offline.save({ board, text: 'Hello' });
    }
    isOnline = true;
    site.faults.set('*', { kind: 'drop' });
    site.calls.length = 0;
    await expect(services.get(CoreOfflineQueue).sendAll()).rejects.toThrow();
    expect(site.calls.filter((name) => name === 'test_add_post')).toHaveLength(1);
    expect(await offline.getItems(1), 'nothing is wrong with it').toMatchObject([{ problem: undefined }, {}, {}]);

    site.faults.clear();
    const changes: number[] = [];
    services.get(CoreEventsProvider).on(CoreOfflineQueue.CHANGED, ({ syncId }) => changes.push(Number(syncId)));
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toHaveLength(5);
    expect(changes).toEqual([1, 2, 3]);
  });

  test('of which the site has one counts after what was done before it, whenever it was first done', async () => {
    isOnline = false;
    await offline.keep({ board: 1, mark: 'approval', text: 'Approved' });
    const { localId } = await offline.keep({ board: 1, text: 'New' });
    await offline.keep({ board: 1, mark: 'text', text: 'Changed' });
    await offline.keep({ board: 1, mark: 'approval', text: 'Not approved' });
    await offline.keep({ board: 1, text: 'New, and changed' }, { localId });
    await offline.keep({ board: 1, text: 'Last' });
    isOnline = true;
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toEqual(['New, and changed', 'Changed', 'Not approved', 'Last']);
  });

  test('of a newer version of the application waits for that, and nothing takes its place', async () => {
    isOnline = false;
    await offline.save({ board: 1, mark: 'plan', text: 'Newer' });
    await offline.save({ board: 1, text: 'Other' });
    const db = await services.get(CoreSitesProvider).getSiteDb(siteId);
    await db.updateRecordsWhere(OFFLINE_TABLE.name, { version: 2 }, 'key = ?', ['plan']);
    isOnline = true;
    const queue = services.get(CoreOfflineQueue);
    await queue.sendAll();
    expect(onSite()).toEqual(['Other']);
    const store = services.get(CoreOfflineStore);
    const [item] = await store.getAll(siteId);
    expect(item).toMatchObject({ isRefused: false, problem: { message: 'core.offline.needsnewer' } });
    const draft = JSON.stringify({
      work: { kind: 'post', text: 'Half' },
      page: { name: 'TestPage', params: {} },
      version: 2,
    });
    await db.updateRecordsWhere(OFFLINE_TABLE.name, { draft }, 'key = ?', ['plan']);
    expect((await store.describe((await store.getAll(siteId))[0])).text).toBe('Half');
    await db.updateRecordsWhere(OFFLINE_TABLE.name, { draft: null }, 'key = ?', ['plan']);
    await expect(queue.sendNow(siteId)).rejects.toThrow('core.offline.needsnewer');
    await expect(offline.save({ board: 1, mark: 'plan', text: 'Older' })).rejects.toThrow('core.offline.needsnewer');
    await expect(offline.inForm({ board: 1, mark: 'plan', text: '' }).open()).rejects.toThrow('needsnewer');

    Object.assign(offline, { version: 2 });
    await queue.sendAll();
    expect(onSite()).toEqual(['Other', 'Newer']);
  });

  test('that was taken back is told of when it stays on the site', async () => {
    site.faults.set('test_add_post', { kind: 'lost' });
    await offline.save({ board: 1, text: 'Hello' });
    site.faults.set('test_delete_post', { kind: 'error', errorcode: 'read', message: 'It was read.', final: true });
    const [item] = await offline.getItems(1);
    await offline.remove(item);
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toEqual(['Hello']);
    expect(services.get(CoreDomUtilsProvider).showAlert).toHaveBeenCalledWith(
      'core.offline.nottaken',
      'core.offline.stays',
    );
  });

  test('that the site has is not called gone, and what it is just getting is set back', async () => {
    const queue = services.get(CoreOfflineQueue);
    const { localId } = await offline.keep({ board: 1, text: 'One' });
    await queue.sendAll();

    const sent = await offline.keep({ board: 1, text: 'Two' }, { localId });
    await queue.sendAll();
    expect(await queue.discard(sent)).toBe(false);

    site.calls.length = 0;
    const release = site.hold('test_change_post');
    const underWay = await offline.keep({ board: 1, text: 'Three' }, { localId });
    const sending = queue.sendAll();
    await vi.waitFor(() => expect(site.calls).toContain('test_change_post'));
    expect(await queue.discard(underWay)).toBe(true);
    release();
    await sending;
    await queue.sendAll();
    expect(onSite()).toEqual(['Two']);
  });

  test.each(['saved', 'typed'])(
    'that is %s in the moment in which the site takes the version before goes on from that',
    async (how) => {
      const queue = services.get(CoreOfflineQueue);
      const { localId } = await offline.keep({ board: 1, text: 'One' });
      await queue.sendAll();
      const form = offline.inForm({ board: 1, text: '' });
      const release = site.hold('test_change_post');
      site.calls.length = 0;
      await form.keep({ board: 1, text: 'Two' }, { localId, base: { work: { board: 1, text: 'One' } } });
      const sending = queue.sendAll();
      await vi.waitFor(() => expect(site.calls).toContain('test_change_post'));

      const record = new CoreFormRecord<Post>({ value: { board: 1, text: 'One' }, localId, askedAt: 0 }, form);
      await record.read();
      record.adoptStoredBase();
      const files = services.get(CoreOfflineFiles);
      const copy = files.copy.bind(files);
      files.copy = async (...all) => {
        // A photo takes its time.
        release();
        await vi.waitFor(async () => expect((await form.open(localId))!.isTaken).toBe(true));

        return copy(...all);
      };
      const next = { work: { board: 1, text: 'Three' }, files: [] };
      if (how === 'typed') {
        await record.write(next);
      }
      await record.keep(next);
      await sending;
      await queue.sendAll();
      expect([how, onSite()]).toEqual([how, ['Three']]);
    },
  );

  test('of another version is converted; what nobody can read stops nothing, and can be copied', async () => {
    isOnline = false;
    for (const text of ['Old', 'Broken', 'Unknown', 'New']) {
      await offline.save({ board: 1, text });
    }
    const db = await services.get(CoreSitesProvider).getSiteDb(siteId);
    const change = (text: string, changes: object) =>
      db.updateRecordsWhere(OFFLINE_TABLE.name, changes, 'work LIKE ?', [`%${text}%`]);
    Object.assign(offline, {
      version: 2,
      convert: (work: { words: string }) => ({ board: 1, text: work.words.toUpperCase() }),
    });
    await change('New', { version: 2 });
    await change('Old', { work: '{"words":"Old"}' });
    await change('Broken', { work: '{"text":"Bro\\"ken' + '"' });
    await change('Unknown', { component: 'Gone' });
    expect(await waiting()).toEqual(['OLD', 'New']);

    isOnline = true;
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toEqual(['OLD', 'New']);
    const store = services.get(CoreOfflineStore);
    const left = await store.getAll(siteId);
    expect(left).toMatchObject([{ isRefused: true }, { isRefused: true }]);
    expect(await Promise.all(left.map((item) => store.describe(item)))).toMatchObject([
      { name: 'core.offline.unnamed', text: 'Bro"ken' },
      { name: 'core.offline.unnamed', text: 'Unknown' },
    ]);
  });

  test('takes as much work for each piece, however many wait', async () => {
    const { name } = await services.get(CoreSitesProvider).getSiteDb(siteId);
    const steps = (services.get(WebDatabases) as unknown as MemoryDatabases).countSteps(name);
    const measure = async (count: number): Promise<number> => {
      isOnline = false;
      const before = steps();
      for (let number = 0; number < count; number++) {
        await offline.keep({ board: count, text: `Post ${number}` });
      }
      isOnline = true;
      await services.get(CoreOfflineQueue).sendAll();

      return (steps() - before) / count;
    };
    const few = await measure(20);
    expect(few).toBeGreaterThan(0);
    // A missing index makes it twice as much.
    expect((await measure(300)) / few).toBeLessThan(1.5);
    expect(onSite()).toHaveLength(320);
  });

  test('goes when the page closes that has held it back', async () => {
    isOnline = false;
    await offline.save({ board: 1, text: 'Hello' });
    isOnline = true;
    const blocks = services.get(CoreSyncProvider);
    blocks.blockOperation('Board', 1);
    await expect(services.get(CoreOfflineQueue).sendNow(siteId)).rejects.toThrow('core.errorsyncblocked');
    const sent = new Promise<unknown>((resolve) => {
      services.get(CoreEventsProvider).on(CoreOfflineQueue.SYNCED, resolve);
    });
    blocks.unblockOperation('Board', 1);
    expect(await sent).toMatchObject({ component: 'Board', syncId: 1 });
    expect(onSite()).toEqual(['Hello']);
  });

  test('keeps nobody waiting for a slow site, and says later what that has refused', async () => {
    const release = site.hold('test_add_post');
    expect(await offline.save({ board: 1, text: 'Loud!' })).toBeUndefined();
    expect(services.get(CoreDomUtilsProvider).showConfirm).not.toHaveBeenCalled();
    release();
    await vi.waitFor(() => expect(services.get(CoreDomUtilsProvider).showConfirm).toHaveBeenCalledOnce());
    expect(await offline.getItems(1)).toMatchObject([{ isRefused: true }]);
  });

  test('counts as sent for screens once the site has it, whatever has to be sent after it', async () => {
    let release = site.hold('test_add_post');
    const saving = offline.save({ board: 1, text: 'Mine' });
    await vi.waitFor(() => expect(site.calls.at(-1)).toBe('test_add_post'));
    await offline.keep({ board: 1, text: 'Next' });
    let shown: string[] = [];
    services.get(CoreEventsProvider).on(CoreOfflineQueue.CHANGED, async () => (shown = await waiting()));
    const asksAgain = vi.fn();
    services.get(CoreEventsProvider).on(CoreOfflineQueue.SETTLED, asksAgain);
    release();
    release = site.hold('test_add_post');
    expect(await saving).toMatchObject({ id: 1 });
    await vi.waitFor(() => expect(shown).toEqual(['Next']));
    expect(asksAgain).not.toHaveBeenCalled();

    release();
    await vi.waitFor(() => expect(asksAgain).toHaveBeenCalledOnce());
    expect(onSite()).toEqual(['Mine', 'Next']);
  });

  test('keeps no form open for a site that is known to be silent', async () => {
    vi.spyOn(services.get(CoreSitesProvider).getCurrentSite()!, 'isSilent', 'get').mockReturnValue(true);
    const release = site.hold('test_add_post');
    const queue = services.get(CoreOfflineQueue);
    expect(await queue.sendItem(await offline.keep({ board: 1, text: 'Hello' }), 20000)).toBeUndefined();
    release();
    await vi.waitFor(() => expect(onSite()).toEqual(['Hello']));
  });

  test('is left alone while a screen of the same account edits it', async () => {
    isOnline = false;
    await offline.save({ board: 1, text: 'One' });
    await offline.save({ board: 2, text: 'Two' });
    isOnline = true;
    const blocks = services.get(CoreSyncProvider);
    blocks.blockOperation('Board', 1);
    blocks.blockOperation('Board', 1, 'player');
    blocks.blockOperation('Board', 2, '', 'another site');
    await services.get(CoreOfflineQueue).sendAll();
    expect(onSite()).toEqual(['Two']);
    await expect(services.get(BoardSync).sync(1)).rejects.toThrow('core.errorsyncblocked');

    blocks.unblockOperation('Board', 1);
    blocks.unblockOperation('Board', 1);
    expect(blocks.isBlocked('Board', 1), 'the player still has it').toBe(true);
    blocks.unblockOperation('Board', 1, 'player');
    expect(await services.get(BoardSync).sync(1)).toEqual({ updated: true, warnings: [] });
    expect(await services.get(BoardSync).getReadableSyncTime(1)).not.toBe('');
  });

  test('keeps copies of its files for as long as it needs them', async () => {
    const file = services.get(CoreFileProvider);
    const chosen = await file.writeFile('tmp/notes.txt', 'My notes');
    isOnline = false;
    const { localId } = await offline.keep({ board: 1, text: 'See below' }, { files: [chosen] });
    await file.removeFile('tmp/notes.txt');
    const [{ files }] = await offline.getItems(1);
    await offline.keep({ board: 1, text: 'See here' }, { localId, files });
    const [item] = await offline.getItems(1);
    expect(item.files).toMatchObject([{ name: 'notes.txt', offline: true }]);
    expect(await file.readFile(item.files[0].fullPath!)).toBe('My notes');

    await offline.remove(item);
    expect(await file.getDirectoryContents(`offline/${siteId}`)).toEqual([]);
  });

  test('tidying up spares the files of work that is stored at that moment', async () => {
    const files = services.get(CoreOfflineFiles);
    const chosen = await services.get(CoreFileProvider).writeFile('tmp/notes.txt', 'My notes');
    let finish!: () => void;
    const stored = new Promise<void>((resolve) => (finish = resolve));
    let tidying!: Promise<void>;
    await files.whileUsed('version', async () => {
      await files.copy([chosen], siteId, 'version');
      await new Promise<void>((resolve) => {
        // What it has read of the stored work is too old to name them.
        tidying = files.tidy(siteId, () => (resolve(), stored.then(() => [])));
      });
    });
    finish();
    await tidying;
    expect(await services.get(CoreFileProvider).getDirectoryContents(`offline/${siteId}`)).toHaveLength(1);
  });
});
