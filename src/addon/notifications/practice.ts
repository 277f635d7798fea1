/*
 * Plays the site's side of notifications for practice: it answers the calls of the app and fills
 * the world with icons and samples. Answers are worked out from the world for the user who asks,
 * with nothing kept in between. Marking as read changes the world's own records, which is how
 * later lists and counts come to know of it. Preferences are only read here, as comma-separated
 * output names under one key for each kind and state.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { type PracticeContext, PracticeError, definePractice } from '@site/practice';
import type { PracticeNotification, PracticeUser, PracticeWorld } from '@site/world';

import { summaryOf } from '@core/user/practice';

import type {
  AddonNotificationsKindProcessorRecord,
  AddonNotificationsNotificationRecord,
  AddonNotificationsState,
} from './server';

/**
 * The names are what the stored preferences list. The settings page starts with the first entry
 * when no output has been chosen yet.
 */
const PROCESSORS = [
  { name: 'popup', displayname: 'Web' },
  { name: 'email', displayname: 'Email' },
  { name: 'airnotifier', displayname: 'Mobile' },
];

/** What users can be told, by the feature that tells it. Everything is shown and mailed until a user changes it. */
const COMPONENTS: { displayname: string; kinds: { name: string; displayname: string; locked?: string }[] }[] = [
  {
    displayname: 'Assignment',
    kinds: [{ name: 'mod_assign_assign_notification', displayname: 'Assignment notifications' }],
  },
  {
    displayname: 'Forum',
    kinds: [
      { name: 'mod_forum_posts', displayname: 'Subscribed forum posts' },
      { name: 'mod_forum_digests', displayname: 'Subscribed forum digests' },
    ],
  },
  {
    displayname: 'System',
    kinds: [
      { name: 'core_newlogin', displayname: 'New login notifications', locked: 'email' },
      { name: 'core_instantmessage', displayname: 'Personal messages between users' },
    ],
  },
];
/**
 * statesOf takes its results apart by position, so this order has to stay.
 */
const STATES: AddonNotificationsState[] = ['loggedin', 'loggedoff'];

export default definePractice({
  functions: {
    core_notifications_get_notifications: ({ from, count }, context) => {
      const own = notificationsOf(context);

      // Only the list is cut to the part asked for: from 20 with a count of 20 gives the entries
      // 20 to 39, and a start past the end gives none. The two numbers cover everything the user
      // has.
      return {
        notifications: own.slice(from, from + count).map((notification) => recordOf(notification, context)),
        total: own.length,
        unread: own.filter(({ timeread }) => !timeread).length,
      };
    },

    core_notifications_get_unread_count: (_params, context) => {
      const own = notificationsOf(context);

      // The 0 gives users without notifications a newest id of 0, where the maximum of nothing
      // would be minus infinity.
      return {
        count: own.filter(({ timeread }) => !timeread).length,
        newestid: Math.max(0, ...own.map(({ id }) => id)),
      };
    },

    core_notifications_mark_read: ({ notificationid }, context) => {
      // Looks only among the user's own, so the id of somebody else's notification ends in the
      // same error as an unknown one.
      const notification = notificationsOf(context).find(({ id }) => id === notificationid);
      if (!notification) {
        throw new PracticeError('nosuchnotification', 'This notification is no longer there.');
      }
      // Keeps the time of the first reading when it is marked again.
      notification.timeread ||= context.world.time;

      return {};
    },

    core_notifications_mark_all_read: ({ newestid }, context) => {
      // The given id is included, and anything newer stays unread: of the ids 7, 8 and 9, a newest
      // id of 8 leaves 9. Those already read keep their time.
      notificationsOf(context)
        .filter(({ id, timeread }) => !timeread && id <= newestid)
        .forEach((notification) => (notification.timeread = context.world.time));

      return {};
    },

    // Every kind lists every output, with its two states and whether it is locked. Only the output
    // named by the kind's lock is, as email is for new logins.
    core_notifications_get_preferences: (_params, { user }) => ({
      enableall: !user.disablesNotifications,
      processors: PROCESSORS,
      components: COMPONENTS.map(({ displayname, kinds }) => ({
        displayname,
        notifications: kinds.map((kind) => {
          // Without the state, which is added when a value is looked up:
          // message_provider_mod_forum_posts becomes message_provider_mod_forum_posts_loggedin.
          const preferencekey = `message_provider_${kind.name}`;

          return {
            displayname: kind.displayname,
            preferencekey,
            processors: PROCESSORS.map(({ name }) => ({
              name,
              locked: kind.locked === name,
              ...statesOf(user, preferencekey, name),
            })),
          };
        }),
      })),
    }),
  },

  setup(world) {
    for (const name of ['assign', 'forum', 'page']) {
      // Found from the folder of this module, so it doesn't matter where the process was started.
      const picture = readFileSync(join(import.meta.dirname, `../../assets/img/mod/${name}.svg`));
      // Stored under the path that recordOf looks for. Components without a picture here, such as
      // core, get no icon address.
      world.addFile(iconOf(`mod_${name}`), picture, 'image/svg+xml', { isPublic: true });
    }
  },

  content: addNotifications,
});

/** The newest first. */
function notificationsOf({ world, user }: PracticeContext): PracticeNotification[] {
  // The filter makes a new array, so sorting leaves the world's order alone. Its entries are still
  // the world's own objects, and marking as read relies on that. At equal times the higher id
  // comes first.
  return world.notifications
    .filter(({ useridto }) => useridto === user.id)
    .sort((a, b) => b.timecreated - a.timecreated || b.id - a.id);
}

function recordOf(notification: PracticeNotification, context: PracticeContext): AddonNotificationsNotificationRecord {
  // The receiver is dropped from the answer. The address and the custom data are taken out because
  // they are put back in changed form below.
  const { useridto: _, contexturl, customdata, ...record } = notification;
  const sender = context.world.getUser(notification.useridfrom);
  // Without a sender there is no summary, and the name and picture in the answer stay undefined.
  const summary = sender && summaryOf(sender, context);
  // The content of the site is made before the site knows its address.
  const addressOf = (path: string): string => new URL(path, context.site.url).href;
  const icon = iconOf(record.component);

  // Paths such as /course?id=3 become full addresses on this site, while an address that is
  // already whole keeps its own host. The app address is spread last so that it replaces the one
  // in the custom data.
  return {
    ...record,
    userfromfullname: summary?.fullname,
    profileimageurlfrom: summary?.profileimageurl,
    iconurl: context.world.files.has(icon) ? context.site.fileUrl(icon) : undefined,
    contexturl: contexturl && addressOf(contexturl),
    customdata: customdata && {
      ...customdata,
      ...(typeof customdata['appurl'] === 'string' && { appurl: addressOf(customdata['appurl']) }),
    },
  };
}

/**
 * Storing and looking up both go through here, so the two paths can't drift apart: mod_page gives
 * icons/mod_page.svg.
 */
function iconOf(component: string): string {
  return `icons/${component}.svg`;
}

function statesOf(
  { preferences }: PracticeUser,
  preferencekey: string,
  processor: string,
): Pick<AddonNotificationsKindProcessorRecord, AddonNotificationsState> {
  // Without a stored value, popup and email are checked and airnotifier isn't. A stored "none",
  // which the app sends when the last output is switched off, matches no output and so leaves all
  // unchecked.
  const [loggedin, loggedoff] = STATES.map((name) => ({
    name,
    checked: (preferences?.[`${preferencekey}_${name}`] ?? 'popup,email').split(',').includes(processor),
  }));

  return { loggedin, loggedoff };
}

/** Mina has been away for long: there is something of every kind, and hundreds behind it. */
function addNotifications(world: PracticeWorld): void {
  // The course and its page are made first, because the samples link to their ids.
  const { id: courseid } = world.addCourse({
    fullname: 'Student newspaper',
    summary: '<p>The next issue comes out on Friday.</p>',
  });
  const { id: cmid } = world.addModule(courseid, 1, {
    modname: 'page',
    name: 'How we write',
    data: { content: '<p>Short.</p>' },
  });
  // Both users must already be in the world when this content is added.
  const ada = world.getUser('ada')!.id;
  const omar = world.getUser('omar')!.id;
  // Between them the samples have plain text, line ends and markup, and come with and without a
  // sender, a link or custom data.
  const samples: Parameters<PracticeWorld['notify']>[1][] = [
    {
      useridfrom: ada,
      subject: 'Your article has been read',
      mobiletext:
        'Good work, Mina.\nPlease shorten the second part.\n--------------------\nThis is a copy of a comment.',
      component: 'mod_assign',
      eventtype: 'assign_notification',
      contexturl: `/course?id=${courseid}`,
      courseid,
    },
    {
      useridfrom: omar,
      subject: 'Omar has changed "How we write"',
      mobiletext: '<p>There is a new part about <strong>headlines</strong>.</p>',
      component: 'mod_page',
      eventtype: 'changed',
      contexturl: `/course?id=${courseid}`,
      customdata: { appurl: `/module?id=${cmid}` },
      courseid,
    },
    {
      subject: 'New login to your account',
      mobiletext: 'Somebody has signed in with your name. If it was you, there is nothing to do.',
      component: 'core',
      eventtype: 'newlogin',
    },
    {
      useridfrom: omar,
      subject: 'Omar has written to you',
      mobiletext: 'Can you send me the photo of the harbour?',
      component: 'core',
      eventtype: 'instantmessage',
      contexturl: `/message?userid=${omar}`,
    },
    {
      subject: 'The printing house has news',
      mobiletext: 'Read how newspapers are made.',
      component: 'core',
      eventtype: 'news',
      contexturl: 'https://example.org/printing',
    },
    {
      subject: '<img src=x onerror="alert(1)"> is no picture',
      mobiletext: '<p onclick="alert(1)">Text <script>alert(1)</script><img src="x" onerror="alert(1)">stays.</p>',
      component: 'core',
      eventtype: 'news',
      contexturl: 'javascript:alert(1)',
    },
  ];
  // They lie a twelfth of a day, or two hours, apart, from almost 42 days ago up to two hours ago.
  // The last ten stay unread, and as the six samples take turns, each of them is among those ten.
  for (let number = 0; number < 500; number++) {
    world.notify('mina', {
      ...samples[number % samples.length],
      timecreated: world.inDays(-(500 - number) / 12),
      timeread: number < 490 ? world.inDays(-1) : 0,
    });
  }
}
