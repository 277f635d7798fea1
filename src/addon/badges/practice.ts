/*
 * Answers the request for a user's badges out of a list that is kept for each practice world, and
 * fills that list with examples. `addBadges` pushes the badges when the content is set up; the
 * function then filters them by course and by date of issue at each request. A badge for
 * completing a course has no date of its own: it is worked out anew each time, so the badge turns
 * up once the course is completed.
 */
import { completedAt } from '@site/completion';
import { PracticeError, type PracticeContext, definePractice, enterCourse } from '@site/practice';
import type { PracticeCourse, PracticeWorld } from '@site/world';

import type { AddonBadgesIssuedBadgeRecord } from './server';

/**
 * Leaves out what depends on the user or the site; the function adds these three to each answer.
 */
type Details = Omit<AddonBadgesIssuedBadgeRecord, 'uniquehash' | 'dateissued' | 'badgeurl'>;

interface PracticeBadge {
  id: number;
  details: Details;
  /** Path of its picture below the site's files. */
  picture?: string;
  /** Without it the badge is one of the site. */
  course?: PracticeCourse;
  /** When users got it, by their ids. */
  issued: Map<number, number>;
  /** Whoever completes the course gets it. */
  forCompletion?: boolean;
}

const badges = new WeakMap<PracticeWorld, PracticeBadge[]>();

function badgesOf(world: PracticeWorld): PracticeBadge[] {
  // The list is stored even when it is new, so that what a caller pushes into it is still there at
  // the next call.
  const list = badges.get(world) ?? [];
  badges.set(world, list);

  return list;
}

/** In seconds; 0 for not yet. */
function issuedAt({ course, forCompletion, issued }: PracticeBadge, userId: number): number {
  // A date of its own comes before the completion of the course. `forCompletion` needs `course` to
  // be set as well.
  return issued.get(userId) ?? (forCompletion ? completedAt(course!, userId) : 0);
}

/** People show their badges to those whom they meet in a course. */
function maySeeBadges(userid: number, { world, user }: PracticeContext): boolean {
  return (
    userid === user.id ||
    !!user.isAdmin ||
    world.courses.some(({ participants }) => participants.has(userid) && participants.has(user.id))
  );
}

export default definePractice({
  functions: {
    core_badges_get_user_badges: ({ userid, courseid }, context) => {
      const { site, world } = context;
      // Course 0 gives `undefined`, which below equals the missing `course` of the site's badges.
      // Courses are compared as objects, not by id.
      const course = courseid ? enterCourse(courseid, context) : undefined;
      if (!maySeeBadges(userid, context)) {
        throw new PracticeError('nopermissions', 'You may not see the badges of this user.');
      }

      // A date of 0 drops the badge for this user. Filtering makes a new array, so sorting it
      // leaves the order of the world's list alone.
      return {
        badges: badgesOf(world)
          .filter((badge) => badge.course === course && issuedAt(badge, userid))
          .map((badge) => ({
            ...badge.details,
            uniquehash: `${badge.id}-${userid}`,
            badgeurl: badge.picture && site.fileUrl(badge.picture),
            dateissued: issuedAt(badge, userid),
          }))
          .sort((a, b) => b.dateissued - a.dateissued),
      };
    },
  },

  content: addBadges,
});

/** Badges of every kind: with all that can be said of one, expired, and with nothing but a name. */
function addBadges(world: PracticeWorld): void {
  const mina = world.getUser('mina')!.id;
  // `days` tells how long ago mina got the badge: 12 becomes `inDays(-12)`. Without it nobody has
  // a date, and only `forCompletion` can issue the badge. `details` and `more` are spread last, so
  // they win over the defaults.
  const add = (
    name: string,
    colour: string,
    days: number | undefined,
    details: Partial<Details> = {},
    more: Partial<PracticeBadge> = {},
  ): PracticeBadge => {
    const id = world.nextId();
    const picture = `badges/${id}.svg`;
    world.addFile(picture, drawBadge(colour), 'image/svg+xml');
    const issued = new Map(days === undefined ? [] : [[mina, world.inDays(-days)]]);
    const badge = { id, picture, issued, details: { name, issuername: world.siteName, ...details }, ...more };
    badgesOf(world).push(badge);

    return badge;
  };

  const rules = world.shareCourse({ fullname: 'Rules of the laboratory' });
  const safety = {
    description: 'Knows what to wear, and finds the eyewash with closed eyes.',
    issuercontact: 'badges@northfield.example',
  };
  add('Safe in the laboratory', '#0f6b5c', undefined, safety, { course: rules, forCompletion: true });

  // Kept in a variable because the notification and the thousand badges below use its id, name and
  // picture.
  const drops = add('Hundred drops under the microscope', '#1f5fae', 12, {
    description: 'Has drawn what lives in a hundred drops of <b>pond water</b>.',
    issuercontact: 'badges@northfield.example',
    version: '2.1',
    language: 'English',
    imageauthorname: 'Lea Novák',
    imageauthoremail: 'lea@example.org',
    imageauthorurl: 'https://example.org/lea',
    imagecaption: 'A drop with a star in it',
    endorsement: {
      issuername: 'Museum of small things',
      issueremail: 'hello@museum.example',
      issuerurl: 'https://museum.example',
      dateissued: world.inDays(-10),
      claimid: 'https://museum.example/claims/100',
      claimcomment: 'We have hung ten of the drawings in our hall.',
    },
    relatedbadges: [{ name: 'Ten drops under the microscope' }],
    alignment: [{ targetname: 'Careful observation', targeturl: 'https://skills.example/observation' }],
  });
  // Issued 840 days ago and expired 110 days ago, so it was valid for 730 days. The empty lists
  // and the endorsement without an issuer are cases that a page has to cope with.
  add('First aid at school', '#a3541a', 840, {
    description: 'Knows what to do until help arrives.',
    dateexpire: world.inDays(-110),
    endorsement: { claimcomment: 'Our instructors were there for the whole course.' },
    relatedbadges: [],
    alignment: [],
  });
  add('يطرح أسئلة جيدة', '#8a5a00', 850);
  // Pushed directly, since `add` would give it a picture and an issuer.
  const garden = new Map([[mina, world.inDays(-900)]]);
  badgesOf(world).push({ id: world.nextId(), details: { name: 'Helped in the garden' }, issued: garden });
  // The hash has the same form as `uniquehash` above: badge 57 of user 3 is `57-3`. The link leads
  // to a badge only while both agree.
  world.notify('mina', {
    subject: 'You have got a badge',
    mobiletext: `Congratulations! "${drops.details.name}" is yours.`,
    component: 'core',
    eventtype: 'badgerecipientnotice',
    contexturl: `/badges?userid=${mina}&hash=${drops.id}-${mina}`,
    timecreated: world.inDays(-12),
  });

  // Another user gets a thousand badges, for a long list. They share one picture, and as badge 1
  // is a day old and badge 1000 a thousand days, the answer starts with number 1.
  const collector = world.getUser('vera')!.id;
  for (let number = 1; number <= 1000; number++) {
    const { picture } = drops;
    const issued = new Map([[collector, world.inDays(-number)]]);
    badgesOf(world).push({ id: world.nextId(), details: { name: `${number} days in a row` }, picture, issued });
  }
}

function drawBadge(colour: string): string {
  // The jagged edge: 32 corners, a sixteenth of π apart, lie in turn 47 and 42 from the centre at
  // 50,48, which makes 16 points. Corner 0 is at `50.0,1.0`, the top, and corner 8 at `97.0,48.0`,
  // the far right.
  const edge = Array.from({ length: 32 }, (_, index) => {
    const angle = (index * Math.PI) / 16;
    const radius = index % 2 ? 42 : 47;

    return `${(50 + radius * Math.sin(angle)).toFixed(1)},${(48 - radius * Math.cos(angle)).toFixed(1)}`;
  });

  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 120"><path d="m30 80-8 36 18-8 10-20 10 20 18 8-8-36z" fill="${colour}" opacity=".55"/><polygon points="${edge.join(' ')}" fill="${colour}"/><circle cx="50" cy="48" r="32" fill="none" stroke="#fff" stroke-width="2" opacity=".7"/><path d="m50 27 6 14 15 1-12 10 4 15-13-8-13 8 4-15-12-10 15-1z" fill="#fff"/></svg>`;
}
