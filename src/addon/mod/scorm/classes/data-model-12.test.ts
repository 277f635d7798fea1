/*
 * Drives the SCORM 1.2 object with a storage and an event sink kept in memory, and checks answers,
 * error codes, saved tracks and events. A test calls start(), which builds the object for entry 7
 * of two and opens the run with LMSInitialize. Values go in through set(), a commit or finish
 * pushes the changes into saved, and disk.works decides whether that succeeds. The recorders are
 * made anew by start(), and the fake clock is put up and taken down around each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { GO_OFFLINE_EVENT, LAUNCH_NEXT_SCO_EVENT, LAUNCH_PREV_SCO_EVENT, UPDATE_TOC_EVENT } from './constants';
import { AddonModScormDataModel12, type AddonModScormPlayed } from './data-model-12';

const SCO = 7;
const OTHER = 8;

// The timed commit waits sixty seconds, so the test for it moves a fake clock instead of waiting.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** An object with what it has stored, of whom, and which events it has triggered. */
function start({
  userdata = {},
  defaultdata = {},
  scorm = {},
  mode = 'normal',
  offline = true,
}: {
  userdata?: Record<string, string>;
  defaultdata?: Record<string, string>;
  scorm?: Partial<AddonModScormPlayed>;
  mode?: string;
  offline?: boolean;
} = {}) {
  const saved: [scoId: number, tracks: Record<string, string | number>, offline: boolean][] = [];
  const events: string[] = [];
  // An object rather than a bare function, so that a test can replace works halfway and the next
  // save looks it up anew.
  const disk = { works: (_offline: boolean) => true };
  const api = new AddonModScormDataModel12(
    { trigger: (name) => events.push(name) },
    {
      saveTracksSync: (scoId, _attempt, tracks, _scorm, isOffline) => {
        // Recorded before works is asked, so refused attempts show up in saved as well.
        saved.push([scoId, Object.fromEntries(tracks.map(({ element, value }) => [element, value])), isOffline]);

        return disk.works(isOffline);
      },
    },
    'site',
    { id: 1, ...scorm },
    SCO,
    1,
    { [SCO]: { userdata, defaultdata }, [OTHER]: { userdata: {}, defaultdata: {} } },
    mode,
    offline,
  );
  // The error code is read right after its own call, because the next LMSSetValue resets it. A
  // refused keyword gives 'false' + '402' = 'false402', an accepted value 'true0'.
  const set = (values: Record<string, unknown>): string[] =>
    Object.entries(values).map(([name, value]) => api.LMSSetValue(name, value) + api.LMSGetLastError());
  api.LMSInitialize('');

  return { api, set, saved, events, disk };
}

test('misuse is answered with the codes of the standard', () => {
  const { api, set } = start();
  expect([api.LMSInitialize(''), api.LMSGetLastError()]).toEqual(['false', '101']);
  expect([api.LMSInitialize(), api.LMSGetLastError()]).toEqual(['false', '201']);
  const read = (name: string): unknown[] => [api.LMSGetValue(name), api.LMSGetLastError()];
  expect(read('cmi.core.score._children')).toEqual(['raw,min,max', '0']);
  expect(read('cmi.core.lesson_status._children')).toEqual(['', '202']);
  expect(read('cmi.core.lesson_status._count')).toEqual(['', '203']);
  expect(read('cmi.nothing._count')).toEqual(['', '201']);
  expect(read('toString')).toEqual(['', '201']);
  expect(read('cmi.core.exit')).toEqual(['', '404']);
  // The generic name cmi.objectives.n.id exists, so an element that has not been filled reads as
  // empty without an error.
  expect(read('cmi.objectives.5.id')).toEqual(['', '0']);

  // The score passes its format and fails on the range 0 to 100, while the time span may have 99
  // minutes and 99 seconds. A time of day with hour 30 fails on the format, before the
  // interactions array could grow.
  expect(
    set({
      'cmi.core._children': 'x',
      'cmi.core.student_id': 'x',
      'cmi.core.lesson_status': 'done',
      'cmi.core.score.raw': '101',
      'cmi.core.session_time': '0100:99:99.5',
      'cmi.core.lesson_location': 'x'.repeat(256),
      'cmi.interactions.0.time': '30:00:00',
      'cmi.student_preference.speed': '-100',
    }),
  ).toEqual(['false402', 'false403', 'false405', 'false405', 'true0', 'false405', 'false405', 'true0']);

  // Many packages keep more in it than the standard promises them.
  const places = [65536, 65537].flatMap((length) => set({ 'cmi.suspend_data': 'x'.repeat(length) }));
  expect(places).toEqual(['true0', 'false405']);

  api.LMSFinish('');
  expect([api.LMSGetValue('cmi.core.entry'), api.LMSGetLastError()]).toEqual(['', '301']);
  expect([api.LMSCommit(''), api.LMSFinish(''), api.LMSSetValue('cmi.core.exit', '')]).toEqual(Array(3).fill('false'));
  expect([api.LMSGetErrorString('405'), api.LMSGetErrorString(''), api.LMSGetErrorString('9')]).toEqual([
    'Incorrect data type',
    '',
    undefined,
  ]);
  // An empty argument asks for the last error, here the 301 left by LMSSetValue; asking for error
  // strings in between does not change it.
  expect([api.LMSGetDiagnostic(''), api.LMSGetDiagnostic('x')]).toEqual(['301', 'x']);
});

test('arrays grow one by one, also those of an attempt that goes on', () => {
  // The second objective is stored ahead of the first; the count still reaches 2 because the names
  // are sorted before they are counted.
  const { api, set, saved } = start({
    userdata: {
      'cmi.objectives_1.id': 'second',
      'cmi.objectives_0.id': 'first',
      'cmi.objectives_0.score.raw': '40',
      'cmi.interactions_0.id': 'question',
    },
  });
  expect(api.LMSGetValue('cmi.objectives._count')).toBe(2);
  // With two objectives stored, index 2 would be next, so 3 leaves a gap and is refused.
  // Interaction 1 follows 0 and starts its own nested array at 0, where 1 is due next and 2 fails.
  expect(
    set({
      'cmi.objectives.0.status': 'passed',
      'cmi.objectives.3.id': 'fourth',
      'cmi.interactions.1.objectives.0.id': 'first',
      'cmi.interactions.1.objectives.2.id': 'third',
    }),
  ).toEqual(['true0', 'false201', 'true0', 'false201']);
  expect(api.LMSGetValue('cmi.objectives.0.score.raw')).toBe('40');
  expect(api.LMSGetValue('cmi.interactions._count')).toBe(2);
  expect(api.LMSGetValue('cmi.interactions.1.objectives._count')).toBe(1);

  api.LMSCommit('');
  expect(saved[0][1]).toMatchObject({
    'cmi.objectives_0.status': 'passed',
    'cmi.interactions_1.objectives_0.id': 'first',
  });
  expect(saved[0][1]).not.toHaveProperty('cmi.objectives_0.score.raw');
});

test('only changes are stored, and what could not be stored is tried again', () => {
  const { api, set, saved, disk } = start();
  set({ 'cmi.core.lesson_location': 3, 'cmi.comments': 'ab' });
  set({ 'cmi.comments': 'cd' });
  disk.works = () => false;
  expect([api.LMSCommit(''), api.LMSGetLastError()]).toEqual(['false', '101']);
  disk.works = () => true;
  api.LMSCommit('');
  api.LMSCommit('');
  // The failed commit and its repetition carry the same tracks; the third finds nothing left to
  // send but still calls the storage with an empty list.
  expect(saved.map(([, tracks]) => tracks)).toEqual([
    { 'cmi.core.lesson_location': '3', 'cmi.comments': 'abcd' },
    { 'cmi.core.lesson_location': '3', 'cmi.comments': 'abcd' },
    {},
  ]);
});

// 75.5 against 80 turns a reported "completed" into "failed", while 80 against 80 passes. Without
// two readable numbers, in a pause or in browse mode the comparison is skipped.
test.each([
  ['done without a word', {}, {}, 'completed'],
  ['enough points', { score: '80' }, { mastery: '80' }, 'passed'],
  ['too few', { score: '75.5', status: 'completed' }, { mastery: '80' }, 'failed'],
  ['a pause', { score: '10', status: 'incomplete', exit: 'suspend' }, { mastery: '80' }, 'incomplete'],
  ['no number to reach', { score: '10', status: 'completed' }, { mastery: 'n/a' }, 'completed'],
  ['points that were cleared', { score: '', status: 'completed' }, { mastery: '80' }, 'completed'],
  ['a preview', { score: '10' }, { mastery: '80', mode: 'browse' }, 'browsed'],
])(
  'the status at the end: %s',
  (_, said: { score?: string; status?: string; exit?: string }, { mastery = '', mode = 'normal' }: any, status) => {
    const { api, set, saved } = start({ mode, defaultdata: { 'cmi.student_data.mastery_score': mastery } });
    // An empty score is sent too, because clearing the points is a case of its own.
    set({
      ...(said.score !== undefined && { 'cmi.core.score.raw': said.score }),
      ...(said.status && { 'cmi.core.lesson_status': said.status }),
      ...(said.exit && { 'cmi.core.exit': said.exit }),
    });
    api.LMSFinish('');
    expect(saved.at(-1)![1]['cmi.core.lesson_status']).toBe(status);
  },
);

test('the time of each run counts once', () => {
  const { api, set, saved } = start({ userdata: { 'cmi.core.total_time': '00:59:59.5' } });
  const run = (time?: string): unknown => {
    if (time) {
      set({ 'cmi.core.session_time': time });
    }
    api.LMSFinish('');
    api.LMSInitialize('');

    return saved.at(-1)![1]['cmi.core.total_time'];
  };
  // 00:59:59.5 plus 0.75 seconds carries into the hour and gives 01:00:00.25. The third run
  // reports no time and adds nothing, because finishing has set the session time back to zero.
  expect([run('00:00:00.75'), run('0099:00:00'), run()]).toEqual(['01:00:00.25', '100:00:00.25', '100:00:00.25']);
});

test('content goes on where it wants to, once', () => {
  const { api, set, events } = start();
  const finish = (): string[] => {
    // Emptied in place, since start() goes on pushing into this same array.
    events.length = 0;
    api.LMSFinish('');
    api.LMSInitialize('');

    return [...events];
  };
  set({ 'nav.event': 'continue' });
  expect(finish()).toEqual([LAUNCH_NEXT_SCO_EVENT, UPDATE_TOC_EVENT]);
  expect(finish()).toEqual([UPDATE_TOC_EVENT]);
  set({ 'nav.event': 'previous' });
  expect(finish()).toEqual([LAUNCH_PREV_SCO_EVENT, UPDATE_TOC_EVENT]);
  const automatic = start({ scorm: { auto: '1' } });
  automatic.api.LMSFinish('');
  expect(automatic.events).toEqual([LAUNCH_NEXT_SCO_EVENT, UPDATE_TOC_EVENT]);
});

test('a minute after a change it is stored by itself', () => {
  const { api, set, saved } = start({ scorm: { autocommit: 1 } });
  set({ 'cmi.core.lesson_location': 1 });
  vi.advanceTimersByTime(59000);
  // The second change comes at 59 seconds and does not restart the minute, so the save at 60
  // seconds holds the value 2.
  set({ 'cmi.core.lesson_location': 2 });
  vi.advanceTimersByTime(1000);
  expect(saved).toEqual([[SCO, { 'cmi.core.lesson_location': '2' }, true]]);
  set({ 'cmi.core.lesson_location': 3 });
  // An explicit commit cancels the waiting timer; otherwise a third save would follow within the
  // next 100 seconds.
  api.LMSCommit('');
  vi.advanceTimersByTime(100000);
  expect(saved).toHaveLength(2);
});

test('what an entry has left unsaved stays its own, and the next one begins', () => {
  const { api, set, saved } = start();
  set({ 'cmi.core.lesson_location': 4 });
  // Switching commits entry 7 while it is still the current one and closes its run, which is why
  // LMSInitialize succeeds afterwards.
  api.loadSco(OTHER);
  expect(api.LMSInitialize('')).toBe('true');
  expect(api.LMSGetValue('cmi.core.lesson_location')).toBe('');
  expect(saved).toEqual([[SCO, { 'cmi.core.lesson_location': '4' }, true]]);
});

test('an attempt that is looked at again answers as always and stores nothing', () => {
  const { api, set, saved } = start({ mode: 'review', userdata: { 'cmi.core.lesson_status': 'passed' } });
  set({ 'cmi.core.lesson_status': 'incomplete' });
  expect([api.LMSCommit(''), api.LMSFinish('')]).toEqual(['true', 'true']);
  expect(saved).toEqual([]);
});

test('without a connection the same results go to the device', () => {
  const { api, set, saved, events, disk } = start({ offline: false });
  disk.works = (isOffline) => isOffline;
  set({ 'cmi.core.lesson_location': 1 });
  expect(api.LMSCommit('')).toBe('true');
  api.LMSCommit('');
  // The first commit tries online, fails and repeats the save offline; the second goes offline
  // straight away, so the switch is announced once.
  expect(saved.map(([, , isOffline]) => isOffline)).toEqual([false, true, true]);
  expect(events).toEqual([GO_OFFLINE_EVENT, UPDATE_TOC_EVENT, UPDATE_TOC_EVENT]);
});
