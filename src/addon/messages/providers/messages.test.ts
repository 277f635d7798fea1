// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { CorePushNotificationsDelegate } from '@core/pushnotifications/providers/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { createServices, inServices, useKeysAsTexts } from '../../../testing/services';
import { AddonMessagesModule } from '../messages.module';
import { AddonMessagesReader } from '../pages/discussion/reader';
import type { AddonMessagesConversationRecord, AddonMessagesPlace } from '../server';
import { AddonMessagesProvider } from './messages';
import { AddonMessagesOfflineProvider, textOf, toWork } from './offline';
import { AddonMessagesSyncProvider, type AddonMessagesSynced } from './sync';

/**
 * Set anew before each test, so that no message, fault or stored answer passes from one test to
 * the next.
 */
let site: PracticeSite;
let services: Injector;
let siteId: string;
let messages: AddonMessagesProvider;
let offline: AddonMessagesOfflineProvider;
const idOf = (name: string): number => site.world.getUser(name)!.id;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/messages'] });
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonMessagesModule]);
  const sites = services.get(CoreSitesProvider);
  // The device belongs to mina: what goes through messages and offline is done in her name, while
  // other users act through site.callAs, past the device.
  siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  messages = services.get(AddonMessagesProvider);
  offline = services.get(AddonMessagesOfflineProvider);
});
afterEach(() => site.stop());

/**
 * A failed round may reject, which is swallowed here; the tests judge by what the site holds and
 * what still waits.
 */
const sendAll = () =>
  services
    .get(CoreOfflineQueue)
    .sendAll()
    .catch(() => undefined);

/**
 * A fresh client id goes with each message, by which a repeated attempt can be told from a second
 * message with the same text.
 */
const send = (place: AddonMessagesPlace, text: string, conversation?: AddonMessagesConversationRecord) =>
  offline.save(toWork(place, text, conversation, crypto.randomUUID()), {}, siteId);

/**
 * Asks the site directly, so neither the device's stored answers nor its waiting messages can
 * colour the result.
 */
const textsFor = async (reader: string, other: string): Promise<string[]> =>
  (await site.callAs(reader, 'core_message_get_messages', { userid: idOf(other), before: 0, count: 50 })).messages.map(
    ({ text }) => text,
  );

// The message is kept without a conversation record. The record must therefore be joined to it
// when it is read, and must show the star that was set after the writing.
test('an unsent message stands in its conversation also after that was starred', async () => {
  const place = { userid: idOf('omar') };
  const { id } = (await messages.getConversation(place, siteId))!;
  site.faults.set('core_message_send_message', { kind: 'drop' });
  await send(place, 'Later');
  await messages.setFavourite(id, true, siteId);

  const waiting = await services.get(AddonMessagesOfflineProvider).getItems(undefined, siteId);
  expect(await messages.withConversations(waiting, siteId)).toMatchObject([
    { work: { conversation: { id, isfavourite: true } } },
  ]);
});

// With "drop" the message doesn't reach the site. With "lost" it does, but the device gets no
// answer, so it keeps the message waiting and tries again.
test.each(['drop', 'lost'] as const)(
  'messages arrive once and in order when a connection breaks (%s)',
  async (kind) => {
    const place = { userid: idOf('omar') };
    const before = await textsFor('omar', 'mina');
    await messages.getMessages(place, 0, siteId);

    site.faults.set('core_message_send_message', { kind });
    // A broken connection isn't an error for the writer: the promise resolves with nothing and the
    // message waits. A refusal, as in the next test, rejects.
    expect(await send(place, 'a < b\n& c')).toBeUndefined();
    // The screen can tell which of those that wait are on the site already.
    const waiting = (await offline.getMessages(place, siteId)).map(({ work }) => work.clientid);
    const arrived = (await messages.getMessages(place, 0, siteId, { getFromCache: 0 })).messages;
    // Matches by client id, since a waiting message has no id of the site. After "lost" the same
    // message is both waiting and on the site, which makes one match; after "drop" there is none.
    expect(arrived.filter(({ clientid }) => waiting.includes(clientid!))).toHaveLength(kind === 'lost' ? 1 : 0);

    // The fault still holds, so this message queues behind the first one. Sending both afterwards
    // shows that the order is kept.
    await send(place, 'two');
    site.faults.clear();
    await sendAll();
    // Plain text has become markup: "<" and "&" are escaped and the line break is a <br>. In the
    // "lost" case the first text was sent twice, yet stands here once.
    expect(await textsFor('omar', 'mina')).toEqual([...before, 'a &lt; b<br>&amp; c', 'two']);
    expect(await offline.getItems()).toEqual([]);
  },
);

test('a message that is refused keeps its text and holds up no other conversation', async () => {
  const changed: number[] = [];
  const remember = ({ userId }: { userId: number }) => changed.push(userId);
  services.get(CoreEventsProvider).on(AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT, remember, siteId);
  // Lets the device learn that writing is allowed before omar blocks mina on the site, so the last
  // line can show that the refusal has corrected what was known.
  expect((await messages.getUser(idOf('omar'), siteId)).canmessage).toBe(true);
  await site.callAs('omar', 'core_message_set_blocked', { userid: idOf('mina'), blocked: true });
  await expect(send({ userid: idOf('omar') }, 'Still there?')).rejects.toThrow('You can no longer write to this user.');
  await send({ userid: idOf('lea') }, 'Hello');

  expect(await textsFor('lea', 'mina')).toEqual(['Hello']);
  // The refused message stays in the queue with its text, while the one to lea, written later, has
  // already gone.
  expect(await offline.getItems()).toMatchObject([{ isRefused: true, work: { smallmessage: 'Still there?' } }]);
  expect(changed).toEqual([idOf('omar')]);
  expect((await messages.getUser(idOf('omar'), siteId)).canmessage).toBe(false);
});

// A conversation is addressed by its own id until the device learns who the other user is.
// Switching while a message waits under the old address would part the message from the screen
// that shows it.
test('what was written before the device knew whose conversation it is stays with it until it is sent', async () => {
  const { id } = (await messages.getConversation({ userid: idOf('omar') }, siteId))!;
  const sites = services.get(CoreSitesProvider);
  // Forgets the stored answers, so nothing on the device links the conversation's id to omar any
  // more.
  await (await sites.getSite(siteId)).deleteFromWsCache(() => true);
  // Builds a new reader for each question, so an answer can't come from what an earlier reader
  // remembered.
  const findPlace = () =>
    inServices(services, () => new AddonMessagesReader({ conversationId: id })).findPlace(siteId, {});
  const place = { conversationid: id };
  site.faults.set('*', { kind: 'drop' });
  expect(await findPlace()).toEqual(place);
  await send(place, 'Who are you?');

  site.faults.clear();
  // The site can be asked again, but the waiting message still holds the place to the
  // conversation's id. Once it is sent, the place becomes omar's user id.
  expect(await findPlace()).toEqual(place);
  await sendAll();
  expect(await findPlace()).toEqual({ userid: idOf('omar') });
  expect((await textsFor('omar', 'mina')).filter((text) => text === 'Who are you?')).toHaveLength(1);
});

test('what is known of a conversation stays when the site can’t be asked again', async () => {
  const reader = inServices(services, () => new AddonMessagesReader({ userId: idOf('omar') }));
  const load = { siteId, preSets: {}, unchosen: {}, choices: undefined };
  const known = await reader.readInfo(load);
  // The page asks by the conversation's own id from now on, and nothing is stored by that.
  reader.conversationId = known.conversation!.id;
  site.faults.set('*', { kind: 'drop' });
  // A caller that passes what it already knows gets the failure, and so can keep that. Without it,
  // the next line gets an answer marked as unsure instead of an error.
  await expect(reader.readInfo(load, known)).rejects.toThrow();
  expect(await reader.readInfo(load)).toMatchObject({ isUnsure: true });
});

test('a first message waits for one answer only, and a conversation for nothing that is said of the other one', async () => {
  const load = { siteId, preSets: {}, unchosen: {}, choices: undefined };
  const readInfo = (name: string) =>
    inServices(services, () => new AddonMessagesReader({ userId: idOf(name) })).readInfo(load);
  // Holds back the answer about the conversation. If the user were asked for only after that
  // answer, the poll below would never see the second call, so both requests must be under way
  // together.
  const answer = site.hold('core_message_get_conversation');
  const first = readInfo('lea');
  await expect.poll(() => site.calls).toContain('core_message_get_user');
  answer();
  expect((await first).otherMember?.id).toBe(idOf('lea'));

  // With omar a conversation exists, and its record names the other user. The failing question
  // about him must therefore not spoil the result.
  site.faults.set('core_message_get_user', { kind: 'error', errorcode: 'nopermission', message: 'No' });
  expect((await readInfo('omar')).conversation?.otherUser?.id).toBe(idOf('omar'));
});

test('lists hear of what the user does once, and of what others do at the next check', async () => {
  const place = { userid: idOf('omar') };
  // Gives the device a first state to compare with, so the checks below report just what has
  // changed since.
  await messages.checkForChanges(siteId);
  const changes = vi.fn();
  services.get(CoreEventsProvider).on(AddonMessagesProvider.CONVERSATION_CHANGED_EVENT, changes, siteId);

  await send(place, 'Hello');
  await messages.getCounts(siteId);
  await messages.checkForChanges(siteId);
  // Sending has told the lists once already; the check that follows must not take the user's own
  // message for news. The count further down is cumulative, so 2 means one more event, for omar's
  // message.
  expect(changes).toHaveBeenCalledTimes(1);

  await site.callAs('omar', 'core_message_send_message', { userid: idOf('mina'), text: 'Hi', clientid: 'x' });
  await messages.checkForChanges(siteId);
  expect(changes).toHaveBeenCalledTimes(2);
});

test('what has just been written shows when a conversation is opened again, and is found', async () => {
  const place = { userid: idOf('omar') };
  const isNewer = vi.fn();
  await messages.getMessages(place, 0, siteId);
  // This empty result comes before the message exists. The same search at the end must find one
  // item, so it can't be answered from this one.
  expect((await messages.searchMessages('umbrella', 0, 10, siteId)).items).toEqual([]);

  await site.callAs('omar', 'core_message_send_message', { userid: idOf('mina'), text: 'My umbrella', clientid: 'x' });
  // Read before the spy replaces Date.now, which then stands still two seconds ahead until
  // mockRestore.
  const later = Date.now() + 2000;
  const clock = vi.spyOn(Date, 'now').mockReturnValue(later);
  await messages.getMessages(place, 0, siteId, { onNewer: isNewer });
  // The callback may come after getMessages has resolved, hence the waiting.
  await vi.waitFor(() => expect(isNewer).toHaveBeenCalled());
  clock.mockRestore();
  expect((await messages.searchMessages('umbrella', 0, 10, siteId)).items).toHaveLength(1);
});

// Nobody calls sendAll here: an answered request is enough to set the queue going. The sending
// runs apart from that request, so the last line has to wait for it.
test('a message that waits goes as soon as the site answers anything', async () => {
  const place = { userid: idOf('omar') };
  const before = await textsFor('omar', 'mina');
  site.faults.set('*', { kind: 'drop' });
  await send(place, 'On the train');
  site.faults.clear();
  await messages.getMessages(place, 0, siteId, { getFromCache: 0 });
  await vi.waitFor(async () => expect(await textsFor('omar', 'mina')).toEqual([...before, 'On the train']));
});

test('the background tells of each conversation once', async () => {
  const told: AddonMessagesSynced[] = [];
  services.get(CoreEventsProvider).on(AddonMessagesSyncProvider.AUTO_SYNCED, (data) => told.push(data), siteId);
  const [group] = (await messages.getConversations('group', 0, 10, siteId)).conversations;
  site.faults.set('core_message_send_message', { kind: 'drop' });
  // Four messages queue up in turn, for omar, the group, omar and the group. One round of sending
  // must then tell of two places, not of four messages.
  for (const text of ['one', 'two']) {
    await send({ userid: idOf('omar') }, text);
    await send({ conversationid: group.id }, text, group);
  }
  site.faults.clear();
  await sendAll();

  // toEqual passes over keys that are undefined, so an event for omar matches without a
  // conversationId.
  expect(told.map(({ userId, conversationId }) => ({ userId, conversationId }))).toEqual([
    { userId: idOf('omar') },
    { conversationId: group.id },
  ]);
});

test('a tapped push message opens the group that it was written to, and not its author', async () => {
  // Replaces the navigation, so a tap opens nothing and the page parameters, its third argument,
  // can be looked at.
  const open = vi
    .spyOn(services.get(CoreContentLinksHelperProvider), 'goInSiteByName')
    .mockResolvedValue(undefined as never);
  const push = services.get(CorePushNotificationsDelegate);

  // Push services turn numbers into texts.
  const notification = { siteId, eventtype: 'instantmessage', userfromid: '3' as unknown as number };
  // The message has an author too, but the conversation's id takes precedence, and "12" must
  // arrive as the number 12. Without that id, the author's "3" becomes the user to open.
  await push.clicked({ ...notification, conversationid: '12' as unknown as number });
  expect(open.mock.lastCall?.[2]).toEqual({ conversationId: 12 });
  await push.clicked(notification);
  expect(open.mock.lastCall?.[2]).toEqual({ userId: 3 });
});

test('nobody reads, changes or writes in a conversation of others', async () => {
  const place = { userid: idOf('lea') };
  // Ada and lea share this conversation and mina has no part in it. Ada fetches its id and that of
  // a message, so mina's calls below fail for want of membership and not because the ids are
  // wrong.
  const { conversation } = await site.callAs('ada', 'core_message_get_conversation', place);
  const { messages: secret } = await site.callAs('ada', 'core_message_get_messages', { ...place, before: 0, count: 1 });
  const conversationid = conversation!.id;
  // The names below come from Object.entries as plain strings, which the typed signature would not
  // take.
  const call = site.callAs.bind(site, 'mina') as (name: string, params: object) => Promise<unknown>;

  for (const [name, params] of Object.entries({
    core_message_get_conversation: { conversationid },
    core_message_get_messages: { conversationid, before: 0, count: 50 },
    core_message_get_members: { conversationid, from: 0, count: 50 },
    core_message_send_message: { conversationid, text: 'Hi', clientid: 'x' },
    core_message_mark_read: { conversationid, messageid: 1 },
    core_message_set_favourite: { conversationid, favourite: true },
    core_message_delete_conversation: { conversationid },
    core_message_delete_message: { messageid: secret[0].id },
  })) {
    // Calling within then turns an error thrown at once into a rejection, so both kinds are caught
    // alike. The name as second argument tells which function failed. The error code is the one
    // for a conversation that doesn't exist, so mina can't learn that this one does.
    await expect(
      Promise.resolve().then(() => call(name, params)),
      name,
    ).rejects.toMatchObject({
      errorcode: 'nosuchconversation',
    });
  }
  // A search names no conversation, so it leaves out what mina may not read instead of refusing.
  const found = await site.callAs('mina', 'core_message_search_messages', { search: 'essay', from: 0, count: 50 });
  expect(found.messages).toEqual([]);
});

test('the privacy setting, contact requests and blocks decide who may write', async () => {
  const [mina, jonas] = [idOf('mina'), idOf('jonas')];
  // Compares two things throughout the test: what the site says about writing, and what it does
  // when mina writes. They have to agree at each stage.
  const canWrite = async () => (await site.callAs('mina', 'core_message_get_user', { userid: jonas })).user.canmessage;
  const write = () =>
    Promise.resolve().then(() =>
      site.callAs('mina', 'core_message_send_message', { userid: jonas, text: 'Hi', clientid: 'x' }),
    );
  const onlyContacts = { preferences: [{ name: 'message_blocknoncontacts', value: '1' }] };

  // The value "1" admits contacts alone, so a shared course no longer lets mina write.
  await site.callAs('jonas', 'core_user_update_preferences', onlyContacts);
  expect(await canWrite()).toBe(false);
  await expect(write()).rejects.toMatchObject({ errorcode: 'cannotmessage' });

  await messages.createContactRequest(jonas, siteId);
  expect(await site.callAs('jonas', 'core_message_get_counts', {})).toMatchObject({ requests: 1 });
  // Accepting makes the two contacts, which satisfies the setting that still stands.
  await site.callAs('jonas', 'core_message_answer_contact_request', { userid: mina, accept: true });
  expect(await canWrite()).toBe(true);
  await write();

  // Blocks are looked at before contacts, so this one wins although the two are still contacts.
  await site.callAs('jonas', 'core_message_set_blocked', { userid: mina, blocked: true });
  expect(await canWrite()).toBe(false);
  await expect(write()).rejects.toMatchObject({ errorcode: 'cannotmessage' });
});

test('whatever goes wrong, each message arrives once, in its order, or was taken back', async () => {
  const lea = idOf('lea');
  /** By user and device: what was written there, and whether it is still wanted. */
  const written = new Map<string, Map<string, boolean>>();
  // Numbers make the texts unique, as "mina 7", so a message can be followed by its text alone.
  let number = 0;

  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 300,
    features: [AddonMessagesModule],
    // Acts on the services of the device at hand, not on those from beforeEach. In about three of
    // ten steps it tries to take back a waiting message, and it writes a new one otherwise or when
    // none waits.
    act: async ({ services: device, device: place, siteId: account, username, random, pick }) => {
      const works = device.get(AddonMessagesOfflineProvider);
      const own = written.get(`${username} ${place}`) ?? new Map<string, boolean>();
      written.set(`${username} ${place}`, own);
      const waiting = random() < 0.3 ? await works.getMessages({ userid: lea }, account) : [];
      const item = waiting.length ? pick(waiting) : undefined;
      const text = item ? textOf(item.work) : `${username} ${++number}`;
      if (!item) {
        own.set(text, true);
        await works.keep({ clientid: crypto.randomUUID(), touserid: lea, smallmessage: text }, {}, account);
      } else if (own.get(text)) {
        // Counts as unwanted while remove runs. If remove reports false, the message could not be
        // taken back, so it is wanted again and must be found on the site.
        own.set(text, false);
        own.set(text, !(await works.remove(item)));
      }
    },
  });

  expect(left).toEqual([]);
  for (const [place, texts] of written) {
    const [username] = place.split(' ');
    const query = { userid: lea, before: 0, count: 10000 };
    // Strips the markup and keeps this device's texts, since the same user also writes from other
    // devices and order is promised within one device only.
    const onSite = (await site.callAs(username, 'core_message_get_messages', query)).messages
      .map(({ text }) => text.replace(/<[^>]+>/g, ''))
      .filter((text) => texts.has(text));
    // A Map keeps the order of first insertion, and setting a text again doesn't move it. With
    // "mina 1", "mina 2" and "mina 3" written and the second taken back, the site must hold the
    // first and third, once and in that order.
    expect(onSite).toEqual([...texts.keys()].filter((text) => texts.get(text)));
  }
});
