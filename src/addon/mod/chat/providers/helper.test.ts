import { expect, test } from 'vitest';

import { CoreTranslateProvider } from '@providers/translate';

import { createServices } from '../../../../testing/services';
import type { AddonModChatMessageRecord } from './chat';
import { AddonModChatHelperProvider } from './helper';

const ME = 3;

test('messages become bubbles of one speaker, and what happens a quiet line', () => {
  const services = createServices();
  services.get(CoreTranslateProvider).use({ 'addon.mod_chat.messageyoubeep': 'You beeped {{$a}}' }, {}, 'en');
  const helper = services.get(AddonModChatHelperProvider);
  let id = 0;
  const message = (userid: number, text: string, more: Partial<AddonModChatMessageRecord> = {}) => ({
    id: ++id,
    userid,
    userfullname: `User ${userid}`,
    message: text,
    timestamp: 1_800_000_000 + id,
    ...more,
  });
  const messages = [
    message(5, 'enter', { system: true }),
    message(5, 'Hello'),
    message(5, 'Anybody here?'),
    message(ME, 'Me'),
    message(5, '', { beep: String(ME) }),
    message(5, '', { beep: '7' }),
    // The name of whoever is called comes later.
    message(ME, '', { beep: '5' }),
    message(5, '/me waves'),
    message(7, 'Tomorrow', { timestamp: 1_800_000_000 + 86400 }),
    message(7, 'exit', { issystem: true }),
  ];
  const shown = helper.prepareMessages(messages, undefined, ME, 2, 'site', () => undefined);

  expect(
    shown.map(({ notice, showDate, showUserData, showTail }) =>
      [notice?.text, notice?.isForUser && 'call', showDate && 'day', showUserData && 'name', showTail && 'tail']
        .filter(Boolean)
        .join(', '),
    ),
  ).toEqual([
    'addon.mod_chat.messageenter, day',
    'name',
    'tail',
    'tail',
    'addon.mod_chat.messagebeepsyou, call',
    'You beeped ',
    'User 5',
    'day, name, tail',
    'addon.mod_chat.messageexit, day',
  ]);
  expect(helper.getText(shown[6])).toBe('waves');
});
