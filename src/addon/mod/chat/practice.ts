import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  definePractice,
  enterInstance,
  enterModule,
  groupsOf,
  may,
} from '@site/practice';

import { summaryOf } from '../../../core/user/practice';
import type { AddonModChatMessage, AddonModChatSession } from './server';

interface PracticeMessage extends AddonModChatMessage {
  /** 0 where groups don't stay among themselves. */
  groupid: number;
  system?: boolean;
}

interface PracticeChat {
  nextsession: number;
  messages: PracticeMessage[];
  /** Who is there, by what names their session. */
  sessions: Map<string, { userid: number; groupid: number; lastseen: number }>;
  /** Answers everybody, some seconds later. */
  partner?: number;
}

/** In seconds. Who isn't heard of for so long has gone, and so has a session in which nobody writes. */
const SILENCE = 300;

function chatOf({ module }: PracticePlace): PracticeChat {
  return module.data as PracticeChat;
}

function enterChat(chatid: number, context: PracticeContext, right = 'chat:chat'): PracticePlace {
  return enterInstance('chat', chatid, context, right);
}

/** The chat in which a session takes place, for whoever it belongs to. */
function enterSession(
  chatsid: string,
  context: PracticeContext,
): { place: PracticePlace; session: { userid: number; groupid: number; lastseen: number } } {
  const { world, user } = context;
  for (const { id, data } of world.getModules<PracticeChat>('chat')) {
    const session = data.sessions.get(chatsid);
    if (session?.userid === user.id) {
      const place = enterModule(id, context, 'chat:chat');
      leave(data, world.time, () => world.nextId());
      if (data.sessions.has(chatsid)) {
        session.lastseen = world.time;

        return { place, session };
      }
    }
  }
  throw new PracticeError('invalidsession', 'You have been away for a while. Please enter the chat again.', false);
}

/** Those who have been silent are gone. */
function leave(chat: PracticeChat, time: number, nextId: () => number): void {
  for (const [id, { userid, groupid, lastseen }] of chat.sessions) {
    if (lastseen < time - SILENCE) {
      chat.sessions.delete(id);
      const timestamp = lastseen + SILENCE;
      chat.messages.push({ id: nextId(), userid, groupid, message: 'exit', system: true, timestamp });
    }
  }
}

function toMarkup(text: string): string {
  return text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/\n/g, '<br>');
}

function toMessage(message: PracticeMessage) {
  return { ...message, groupid: undefined, system: !!message.system };
}

/** Those that a group sees. */
function messagesOf(chat: PracticeChat, groupid: number): PracticeMessage[] {
  return chat.messages.filter((message) => !groupid || !message.groupid || message.groupid === groupid);
}

/** What was written without a long silence in between. */
function sessionsOf(messages: PracticeMessage[]): PracticeMessage[][] {
  const sessions: PracticeMessage[][] = [];
  for (const message of messages) {
    const last = sessions.at(-1);
    if (last && message.timestamp - last.at(-1)!.timestamp <= SILENCE) {
      last.push(message);
    } else {
      sessions.push([message]);
    }
  }

  return sessions;
}

/** The group, if the user may read what it has said. */
function readableGroup(place: PracticePlace, groupid: number, context: PracticeContext): number {
  const groups = groupsOf(place, context);
  const seesAll = !place.module.groupmode || place.module.groupmode === 2 || may('core:allgroups', place, context);
  if (!(groupid ? groups.some(({ id }) => id === groupid) : seesAll)) {
    throw new PracticeError('nopermissions', 'You may not read what this group has said.');
  }

  return groupid;
}

export default definePractice({
  rights: {
    'chat:chat': ['student', 'assistant', 'teacher'],
    'chat:readlog': ['assistant', 'teacher'],
  },

  functions: {
    mod_chat_get_chat: ({ cmid }, context) => {
      const place = enterModule(cmid, context);
      const { nextsession } = chatOf(place);
      const { instance: id, name } = place.module;

      return {
        id,
        name,
        nextsession: nextsession > context.world.time ? nextsession : 0,
        canviewsessions: may('chat:readlog', place, context),
      };
    },

    mod_chat_login_user: ({ chatid }, context) => {
      const { world, user } = context;
      const place = enterChat(chatid, context);
      const chat = chatOf(place);
      leave(chat, world.time, () => world.nextId());
      const open = [...chat.sessions].find(([, { userid }]) => userid === user.id);
      if (open) {
        return { chatsid: open[0] };
      }
      const groupid = place.module.groupmode === 1 ? (groupsOf(place, context)[0]?.id ?? 0) : 0;
      const chatsid = `chat${world.nextId()}`;
      chat.sessions.set(chatsid, { userid: user.id, groupid, lastseen: world.time });
      chat.messages.push({
        id: world.nextId(),
        userid: user.id,
        groupid,
        message: 'enter',
        system: true,
        timestamp: world.time,
      });

      return { chatsid };
    },

    mod_chat_get_latest_messages: ({ chatsid, chatlasttime }, context) => {
      const { place, session } = enterSession(chatsid, context);
      const messages = messagesOf(chatOf(place), session.groupid);
      // Whoever has just come sees what is being talked about.
      const from = chatlasttime || (sessionsOf(messages).at(-1)?.[0].timestamp ?? 0);
      const { time } = context.world;

      return {
        messages: messages.filter(({ timestamp }) => timestamp >= from && timestamp <= time).map(toMessage),
        chatnewlasttime: time,
      };
    },

    mod_chat_send_message: ({ chatsid, message, beep }, context) => {
      const { world, user } = context;
      const { place, session } = enterSession(chatsid, context);
      const chat = chatOf(place);
      const isPresent =
        chat.partner === Number(beep) || [...chat.sessions.values()].some(({ userid }) => userid === Number(beep));
      if (beep && beep !== 'all' && !isPresent) {
        throw new PracticeError('usergone', 'This person has left the chat.');
      }
      if (!beep && !message.trim()) {
        throw new PracticeError('emptymessage', 'A message needs some words.');
      }
      const id = world.nextId();
      const add = (by: number, text: string, called?: string): void => {
        chat.messages.push({
          id: by === user.id ? id : world.nextId(),
          userid: by,
          groupid: session.groupid,
          message: toMarkup(text),
          timestamp: world.time,
          ...(called && { beep: called }),
        });
      };
      add(user.id, message, beep ? String(beep) : undefined);

      const { partner } = chat;
      if (partner && partner !== user.id) {
        setTimeout(
          () => (beep ? add(partner, '', String(user.id)) : add(partner, `I have read "${message}". Tell me more.`)),
          1500,
        ).unref();
      }

      return { messageid: id };
    },

    mod_chat_get_users: ({ chatsid }, context) => {
      const { place, session } = enterSession(chatsid, context);
      const { sessions, partner } = chatOf(place);
      const present = [...sessions.values()].filter(({ groupid }) => groupid === session.groupid);

      return {
        users: [...new Set([...(partner ? [partner] : []), ...present.map(({ userid }) => userid)])].map((userid) => {
          const { fullname, profileimageurl } = summaryOf(context.world.getUser(userid)!, context);

          return { id: userid, fullname, profileimageurl };
        }),
      };
    },

    mod_chat_get_sessions: ({ chatid, groupid, showall }, context) => {
      const place = enterChat(chatid, context, 'chat:readlog');
      const messages = messagesOf(chatOf(place), readableGroup(place, groupid, context));
      const sessions = sessionsOf(messages).map((session): AddonModChatSession => {
        const counts = new Map<number, number>();
        for (const { userid, system } of session) {
          counts.set(userid, (counts.get(userid) ?? 0) + (system ? 0 : 1));
        }

        return {
          sessionstart: session[0].timestamp,
          sessionend: session.at(-1)!.timestamp,
          users: [...counts]
            .map(([userid, messagecount]) => ({
              userid,
              userfullname: summaryOf(context.world.getUser(userid)!, context).fullname!,
              messagecount,
            }))
            .sort((a, b) => b.messagecount - a.messagecount),
        };
      });

      return {
        sessions: sessions
          .filter(({ users }) => showall || users.filter(({ messagecount }) => messagecount).length > 1)
          .reverse(),
      };
    },

    mod_chat_get_session_messages: ({ chatid, groupid, sessionstart, sessionend }, context) => {
      const place = enterChat(chatid, context, 'chat:readlog');

      return {
        messages: messagesOf(chatOf(place), readableGroup(place, groupid, context))
          .filter(({ timestamp }) => timestamp >= sessionstart && timestamp <= sessionend)
          .map(toMessage)
          .map(({ system, ...message }) => ({ ...message, issystem: system })),
      };
    },
  },

  content(world) {
    const { id } = world.addCourse({ fullname: 'Talk to us', groups: { Morning: ['mina', 'lea'], Evening: ['omar'] } });
    const user = (name: string): number => world.getUser(name)!.id;
    const add = (name: string, description: string, data: Partial<PracticeChat>, groupmode?: 0 | 1 | 2): void => {
      const chat: PracticeChat = { nextsession: 0, messages: [], sessions: new Map(), ...data };
      world.addModule(id, 1, { modname: 'chat', name, description, groupmode, data: chat });
    };
    const talk = (days: number, groupid: number, ...lines: [name: string, text: string][]): PracticeMessage[] =>
      lines.map(([name, text], index) => {
        const isSystem = text === 'enter' || text === 'exit';

        return {
          id: world.nextId(),
          userid: user(name),
          groupid,
          message: isSystem ? text : toMarkup(text),
          timestamp: world.inDays(-days) + 40 * index,
          ...(isSystem && { system: true }),
        };
      });
    const [morning, evening] = world.getCourse(id)!.groups;

    add(
      'Questions before the exam',
      '<p>Ada is here every evening. Bring the question that you would not ask in front of the class.</p>',
      {
        nextsession: world.inDays(0.1),
        partner: user('ada'),
        messages: [
          ...talk(21, 0, ['omar', 'enter'], ['omar', 'Is anybody here?'], ['omar', 'exit']),
          ...talk(
            7,
            0,
            ['ada', 'enter'],
            ['ada', 'Good evening! I have tea and an hour. Who begins?'],
            ['omar', 'enter'],
            ['omar', 'If the membrane keeps salt out, how does a cell ever get any?'],
            ['mina', 'Through channels: a < b & two of them are in figure 4.'],
            ['mina', 'And some need energy for it!\nOr do they?'],
            ['lea', 'enter'],
            ['lea', '/me waves'],
            ['lea', 'exit'],
            ['ada', 'Exactly. Mina, which of the two works against the gradient?'],
          ),
        ],
      },
    );
    add(
      'Each group by itself',
      '',
      {
        messages: [
          ...talk(3, morning.id, ['mina', 'Only the morning knows this.'], ['lea', 'And keeps it.']),
          ...talk(2, evening.id, ['omar', 'Only the evening knows this.'], ['ada', 'Well.']),
        ],
      },
      1,
    );
    add('أسئلة قبل الامتحان', '', {
      messages: talk(
        1,
        0,
        ['ada', 'مساء الخير! لدي ساعة كاملة. من يبدأ؟'],
        ['mina', 'عبر القنوات. في الشكل 4 اثنتان منها.'],
      ),
    });
  },
});
