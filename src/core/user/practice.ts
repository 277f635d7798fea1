/*
 * Answers a site's user functions from the objects of a practice world, and fills that world with
 * people and a course to try them on. A request for participants goes through `participantsOf`,
 * which checks the right, filters and sorts, and then through `listOf`, which cuts out the page. A
 * profile goes through `recordOf`, which gives more fields the closer the viewer stands to the
 * user. Writes change the user objects in place, so later answers show them.
 */
import { PracticeError, type PracticeContext, definePractice, enterCourse, may } from '@site/practice';
import type { PracticeRole, PracticeUser, PracticeWorld } from '@site/world';

import { PROFILE_FIELDS } from '../login/practice';
import type { CoreUserParticipantRecord, CoreUserRecord, CoreUserSummaryRecord } from './server';

declare module '@site/world' {
  interface PracticeUser {
    phone1?: string;
    phone2?: string;
    address?: string;
    url?: string;
    interests?: string;
    /** What they have done is still there, but nobody can look them up. */
    deleted?: boolean;
    preferences?: Record<string, string>;
    disablesNotifications?: boolean;
  }
}

/**
 * The order of the keys counts: `recordOf` makes `roleid` from it, so student is 1, assistant 2
 * and teacher 3.
 */
const ROLES: Record<PracticeRole, string> = { student: 'Student', assistant: 'Assistant', teacher: 'Teacher' };

/** How lists name a user. */
export function summaryOf(user: PracticeUser, { site }: Pick<PracticeContext, 'site'>): CoreUserSummaryRecord {
  return {
    id: user.id,
    fullname: `${user.firstname} ${user.lastname}`,
    profileimageurl: user.picture && !user.deleted ? site.fileUrl(user.picture) : '',
  };
}

export default definePractice({
  rights: {
    'user:viewdetails': ['assistant', 'teacher'],
    'user:viewparticipants': ['student', 'assistant', 'teacher'],
  },

  functions: {
    core_user_get_profile: ({ userid, courseid }, context) => {
      const user = context.world.getUser(userid);

      // An unknown or deleted user is no error here: the answer just lacks `user`, and callers
      // have to check for that.
      return user && !user.deleted ? { user: recordOf(user, courseid, context) } : {};
    },

    core_user_view_profile: ({ userid, courseid }, context) => {
      const user = context.world.getUser(userid);
      // Checked before the course, so a deleted user gives `userdeleted` even where they are no
      // participant.
      if (!user || user.deleted) {
        throw new PracticeError('userdeleted', 'This user account has been deleted.');
      }
      // A `courseid` of 0 means no course, and enrolment doesn't matter then.
      if (courseid && !enterCourse(courseid, context).participants.has(userid)) {
        throw new PracticeError('notenrolledprofile', 'This user is not in the course.');
      }

      return {};
    },

    core_user_get_participants: ({ courseid, from, count }, context) =>
      listOf(participantsOf(courseid, context), courseid, from, count, context),

    core_user_search_participants: ({ courseid, search, from, count }, context) => {
      // The text is compared with first name before last name, so "ingrid aas" finds Ingrid Aas
      // and "aas ingrid" doesn't, although the list is sorted by last name. An empty text matches
      // everybody.
      const found = participantsOf(courseid, context).filter(({ firstname, lastname }) =>
        `${firstname} ${lastname}`.toLowerCase().includes(search.toLowerCase()),
      );

      return listOf(found, courseid, from, count, context);
    },

    core_user_update_picture: ({ userid, draftitemid }, { site, world, user }) => {
      if (userid !== user.id && !user.isAdmin) {
        throw new PracticeError('nopermissions', 'You may only change your own picture.');
      }
      // The draft is the caller's, even when an admin changes somebody else's picture. Only its
      // first file counts, and an empty draft is refused below just like a file that is no image.
      const [file] = site.drafts.list(user, draftitemid);
      if (!file?.mimetype.startsWith('image/')) {
        throw new PracticeError('notapicture', 'This file is not a picture.');
      }
      const owner = world.getUser(userid)!;
      // Applications keep what they know by its address, so a new picture has a new one.
      const folder = `user/icon/${owner.username}/${world.nextId()}`;
      const [{ filename }] = site.drafts.publish(user, draftitemid, folder, { isPublic: true });
      // The user keeps a path, such as `user/icon/mina/57/me.png`; `fileUrl` makes the address
      // from it for each answer.
      owner.picture = `${folder}/${filename}`;

      return { profileimageurl: site.fileUrl(owner.picture) };
    },

    core_user_update_preferences: ({ preferences, disablenotifications }, { user }) => {
      // Names that aren't sent keep their values. Of a name sent twice, the last value stays.
      user.preferences = {
        ...user.preferences,
        ...Object.fromEntries(preferences.map(({ name, value }) => [name, value])),
      };
      // Left out, the switch stays as it was; an explicit `false` passes the `??` and is stored.
      user.disablesNotifications = disablenotifications ?? user.disablesNotifications;

      return {};
    },
  },

  content: addPeople,
});

function participantsOf(courseid: number, context: PracticeContext): PracticeUser[] {
  const course = enterCourse(courseid, context);
  if (!may('user:viewparticipants', { course }, context)) {
    throw new PracticeError('nopermissions', 'You may not see who is in this course.');
  }

  // Suspended people appear only to viewers with `user:viewdetails` in this course. Deleted ones
  // are still among the participants and are dropped after the lookup. Equal names are ordered by
  // id, so pages from separate calls fit together.
  return [...course.participants]
    .filter(([, { suspended }]) => !suspended || may('user:viewdetails', { course }, context))
    .map(([id]) => context.world.getUser(id)!)
    .filter(({ deleted }) => !deleted)
    .sort((a, b) => nameOf(a).localeCompare(nameOf(b)) || a.id - b.id);
}

function listOf(
  users: PracticeUser[],
  courseid: number,
  from: number,
  count: number,
  context: PracticeContext,
): { users: CoreUserParticipantRecord[]; total: number } {
  const { courses } = context.world;
  // Without a course this is the latest visit to any course. With one, all others count as 0:
  // visits at 100 in course 2 and 300 in course 5 give 300 overall, but 100 for course 2. Somebody
  // who never came gets 0.
  const lastVisit = (userId: number, courseId = 0): number =>
    Math.max(
      ...courses.map(({ id, participants }) =>
        !courseId || id === courseId ? (participants.get(userId)?.lastaccess ?? 0) : 0,
      ),
    );

  return {
    users: users.slice(from, from + count).map((user) => ({
      ...summaryOf(user, context),
      lastaccess: lastVisit(user.id),
      lastcourseaccess: lastVisit(user.id, courseid),
    })),
    total: users.length,
  };
}

function nameOf({ lastname, firstname }: PracticeUser): string {
  return `${lastname} ${firstname}`;
}

function recordOf(user: PracticeUser, courseid: number, context: PracticeContext): CoreUserRecord {
  const { world, user: viewer } = context;
  // For the site's own course, as for 0, no course is entered and `roles` stays empty.
  const course = courseid && courseid !== world.siteCourseId ? enterCourse(courseid, context) : undefined;
  const shared = world.courses.filter(({ participants }) => participants.has(viewer.id) && participants.has(user.id));
  // An admin counts as the owner, so neither check below holds one back.
  const isOwn = user.id === viewer.id || !!viewer.isAdmin;
  // Teachers of any course can be seen by everybody, but without a shared course their email is
  // left out.
  const isTeacher = world.courses.some(({ participants }) => participants.get(user.id)?.role === 'teacher');
  if (!isOwn && !shared.length && !isTeacher) {
    throw new PracticeError('cannotviewprofile', 'You may not see the profile of this user.');
  }

  const role = course?.participants.get(user.id)?.role;
  const { email, city = '', country = '', url, interests, description } = user;
  const record = {
    ...summaryOf(user, context),
    ...(isOwn || shared.length ? { email } : {}),
    city,
    country,
    url,
    interests,
    description,
    roles: role ? [{ roleid: Object.keys(ROLES).indexOf(role) + 1, name: ROLES[role], shortname: role }] : [],
  };
  // The right may come from any shared course, not just the one asked about.
  if (!isOwn && !shared.some((candidate) => may('user:viewdetails', { course: candidate }, context))) {
    return record;
  }

  const { phone1, phone2, address, customprofilefields } = user;
  // Follows the order of `PROFILE_FIELDS` and skips fields that the user has no value for. Values
  // go out as text: the number 1204286400 of a date becomes "1204286400".
  const customfields = PROFILE_FIELDS.flatMap(({ datatype, shortname, name, includetime }) => {
    const own = customprofilefields?.find((field) => field.name === `profile_field_${shortname}`);

    return own ? [{ type: datatype, shortname, name, includetime, value: String(own.value) }] : [];
  });

  return { ...record, phone1, phone2, address, customfields };
}

/** A course with people of whom the site knows much, little and nothing any more. */
function addPeople(world: PracticeWorld): void {
  const people: Omit<PracticeUser, 'id' | 'password' | 'email'>[] = [
    {
      username: 'ingrid',
      firstname: 'Ingrid',
      lastname: 'Aas',
      address: 'Strandgaten 5',
      city: 'Bergen',
      country: 'NO',
      phone1: '+47 55 01 02 03',
      phone2: '(055) 99-88',
      url: 'https://example.org/ingrid?songs=all&year=2026',
      interests: 'Choir, boats',
      description: '<p>I sing <strong>alto</strong>, and I have the keys to the hall.</p>',
      customprofilefields: [
        { type: 'text', name: 'profile_field_studentnumber', value: '4711' },
        { type: 'datetime', name: 'profile_field_birthday', value: Date.UTC(2008, 1, 29, 12) / 1000 },
        { type: 'checkbox', name: 'profile_field_news', value: '0' },
      ],
    },
    { username: 'kofi', firstname: 'Kofi', lastname: 'Mensah', country: 'GH' },
    { username: 'berenike', firstname: 'Berenike', lastname: 'Konstantinopoulou-Featherstonehaugh' },
    { username: 'tomas', firstname: 'Tomáš', lastname: 'Veselý', deleted: true },
  ];
  people.forEach((person) =>
    world.users.push({
      ...person,
      id: world.nextId(),
      password: 'practice',
      email: `${person.username}@example.org`,
    }),
  );
  const choir = world.addCourse({
    fullname: 'Choir',
    summary: '<p>Every Tuesday at six in the hall. Everybody can sing.</p>',
    students: ['mina', 'omar', 'lea', ...people.map(({ username }) => username)],
  });
  // Days since the last visit: 3 / 24 is three hours ago, 1.2 is a day and almost five hours. Each
  // name must belong to a participant, or the assignment below fails; `ada` isn't among the
  // students above, so this relies on `addCourse` to enrol her.
  const visits: Record<string, number> = { ada: 0, ingrid: 0, kofi: 3 / 24, omar: 1.2, lea: 45 };
  Object.entries(visits).forEach(([name, days]) => {
    choir.participants.get(world.getUser(name)!.id)!.lastaccess = world.inDays(-days);
  });
}
