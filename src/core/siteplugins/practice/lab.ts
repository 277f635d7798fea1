/*
 * Adds a lab plugin to a practice world: a course, its sessions, a stylesheet, and handlers with
 * their templates. The web functions change the bookings in world.labSessions, and the plugin's
 * methods read the same sessions to give the templates their data. Booking, releasing and showing
 * one session all begin in enterSession(), which finds the session and its course. Seats are whole
 * numbers from 1 up to the session's count, and a user holds at most one of them in a session.
 * Times are in seconds, so the templates multiply them by 1000.
 */
import { type PracticeContext, PracticeError, enterCourse, may } from '@site/practice';
import type { PracticeCourse, PracticeWorld } from '@site/world';

import { addPlugin } from './plugins';
import { inLanguages } from './texts';

declare module '@classes/server' {
  interface ServerFunctions {
    /** Whoever has a seat in the session leaves it for the new one. */
    local_lab_book: { params: { session: number; seat: number }; answer: { seat: number } };
    local_lab_release: { params: { session: number }; answer: Record<string, never> };
  }
}

/**
 * A free seat has no entry in bookings, so the size of the map is the number of taken seats. Code
 * that frees a seat must delete its key and not store an empty value.
 */
interface Session {
  id: number;
  courseid: number;
  name: string;
  time: number;
  seats: number;
  /** Ids of users, by the number of the seat. */
  bookings: Map<number, number>;
}

declare module '@site/world' {
  interface PracticeWorld {
    labSessions?: Session[];
  }
}

/** The session, for those who are in its course. */
function enterSession(
  id: number,
  context: PracticeContext,
  right?: string,
): { session: Session; course: PracticeCourse } {
  // Number() lets an id that arrives as text match as well: "12" finds the session 12. Text that
  // is no number becomes NaN, which equals nothing, and so ends in the error below.
  const session = context.world.labSessions?.find((candidate) => candidate.id === Number(id));
  if (!session) {
    throw new PracticeError('nosession', 'This session is no longer there.');
  }
  const course = enterCourse(session.courseid, context);
  // Without a right the course alone decides, which is how the session method lets teachers look
  // at a session they can't book.
  if (right && !may(right, { course }, context)) {
    throw new PracticeError('nopermissions', 'Only learners can book a seat.');
  }

  return { session, course };
}

export const LAB_FUNCTIONS = {
  local_lab_book: ({ session: id, seat }: { session: number; seat: number }, context: PracticeContext) => {
    const { session } = enterSession(id, context, 'lab:book');
    const { user, world } = context;
    // A session that starts at this very moment counts as begun. The session method uses the
    // opposite comparison for mayBook, so the two must change together, or the page would offer
    // seats that are refused here.
    if (session.time <= world.time) {
      throw new PracticeError('sessionover', 'This session has begun. Seats can no longer be booked.');
    }
    // With 8 seats, 1 and 8 pass, while 0, 9 and 2.5 are refused. Other code relies on this range:
    // the free count subtracts the size of the map, and the seat number is tested for being
    // truthy.
    if (!Number.isInteger(seat) || seat < 1 || seat > session.seats) {
      throw new PracticeError('noseat', 'There is no such seat.');
    }
    // A free seat falls back to the user's own id and passes, and so does the seat the user
    // already has. Only a seat with somebody else's id is refused.
    if ((session.bookings.get(seat) ?? user.id) !== user.id) {
      throw new PracticeError('seattaken', `Seat ${seat} has just been taken. Please choose another one.`);
    }
    // Runs after all the checks, so a refused booking leaves the old seat untouched. Whoever moves
    // from seat 4 to seat 5 loses the entry 4 here and gets the entry 5 next; in the other order
    // the new entry would be deleted too. A Map allows deleting entries while forEach runs.
    session.bookings.forEach((userId, number) => userId === user.id && session.bookings.delete(number));
    session.bookings.set(seat, user.id);

    return { seat };
  },

  local_lab_release: ({ session: id }: { session: number }, context: PracticeContext) => {
    const { session } = enterSession(id, context, 'lab:book');
    // Without a booking nothing is deleted and the answer is the same, so a repeated call does no
    // harm.
    session.bookings.forEach((userId, number) => userId === context.user.id && session.bookings.delete(number));

    return {};
  },
};

/**
 * The session method fills otherData.sessions. The item opens that session as new content and
 * passes its id as args.session, which is the name the session method reads.
 */
const SESSIONS = `<div class="core-readable">
  @if (otherData.sessions.length) {
    <ion-list>
      @for (session of otherData.sessions; track session.id) {
        <ion-item button detail core-site-plugins-new-content method="session" [args]="{ session: session.id }" [title]="session.name">
          <core-icon slot="start" name="flask" />
          <ion-label class="ion-text-wrap">
            <h2><core-format-text [text]="session.name" /></h2>
            <p>{{ session.time * 1000 | coreFormatDate }}</p>
            @if (session.own) {
              <p class="lab-own">{{ 'plugin.lab.yourseat' | translate: { $a: session.own } }}</p>
            }
          </ion-label>
          <span slot="end" class="core-chip">{{ 'plugin.lab.free' | translate: { $a: session.free } }}</span>
        </ion-item>
      }
    </ion-list>
  } @else {
    <core-empty-box icon="flask" [message]="'plugin.lab.nosessions' | translate" />
  }
</div>`;

/**
 * A button is enabled only for a free seat and a user who may book, so the user's own seat is
 * disabled as well and merely highlighted. Where no name comes along, the text says free or taken.
 * Both calls refresh on success, because own, mayBook and the seats are worked out anew by the
 * session method and not changed in the page.
 */
const SESSION = `<div class="core-readable core-padding">
  <p class="lab-time">{{ otherData.time * 1000 | coreFormatDate }}</p>
  @if (otherData.own) {
    <p class="core-success-card">{{ 'plugin.lab.yourseat' | translate: { $a: otherData.own } }}</p>
  } @else if (otherData.mayBook) {
    <p>{{ 'plugin.lab.choose' | translate }}</p>
  }
  <ul class="lab-seats">
    @for (seat of otherData.seats; track seat.number) {
      <li>
        <button
          type="button"
          class="lab-seat"
          [class.lab-mine]="seat.number === otherData.own"
          [disabled]="!seat.isFree || !otherData.mayBook"
          core-site-plugins-call-ws
          name="local_lab_book"
          [params]="{ session: args.session, seat: seat.number }"
          [successMessage]="'plugin.lab.booked' | translate: { $a: seat.number }"
          refreshOnSuccess="true"
        >
          <b>{{ 'plugin.lab.seat' | translate: { $a: seat.number } }}</b>
          <span>{{ seat.name || ((seat.isFree ? 'plugin.lab.isfree' : 'plugin.lab.taken') | translate) }}</span>
        </button>
      </li>
    }
  </ul>
  @if (otherData.own && otherData.mayBook) {
    <button
      type="button"
      class="core-text-button"
      core-site-plugins-call-ws
      name="local_lab_release"
      [params]="{ session: args.session }"
      [confirmMessage]="'plugin.lab.confirmrelease' | translate"
      refreshOnSuccess="true"
    >
      {{ 'plugin.lab.release' | translate }}
    </button>
  }
</div>`;

/**
 * The user's own seat is disabled, so the rules for :disabled and for .lab-mine both match it with
 * equal specificity, and the later one wins. Moved further up, the .lab-mine rule would lose its
 * background and colour to the grey of taken seats.
 */
const STYLES = `.lab-own { color: var(--good); font-weight: 700; }
.lab-time { color: var(--ink-2); }
.lab-seats { display: grid; grid-template-columns: repeat(auto-fill, minmax(8rem, 1fr)); gap: var(--space-3); margin: var(--space-4) 0; padding: 0; list-style: none; }
.lab-seat { display: flex; flex-direction: column; align-items: center; justify-content: center; gap: var(--space-1); width: 100%; height: 100%; min-height: 72px; padding: var(--space-2); border: 1px solid var(--line); border-radius: var(--radius-m); background: var(--surface); color: var(--ink); font: inherit; overflow-wrap: anywhere; }
.lab-seat span { color: var(--ink-2); font-size: var(--text-s); }
.lab-seat:disabled { background: var(--surface-2); color: var(--ink-2); }
.lab-seat.lab-mine { border-color: var(--good); background: var(--good-soft); color: var(--good); }
.lab-seat.lab-mine span { color: inherit; }
`;

/**
 * Shows what the seats method returns: one entry for each session in which the person has a seat,
 * or the empty box when the list is empty.
 */
const SEATS_OF_USER = `<div class="core-readable">
  <ion-list>
    @for (session of otherData.sessions; track session.id) {
      <ion-item>
        <ion-label class="ion-text-wrap">
          <h2><core-format-text [text]="session.name" /></h2>
          <p>{{ 'plugin.lab.seat' | translate: { $a: session.seat } }}</p>
        </ion-label>
      </ion-item>
    } @empty {
      <core-empty-box icon="flask" [message]="'plugin.lab.noseats' | translate" />
    }
  </ion-list>
</div>`;

const RULES = `<div class="core-readable core-padding core-text">
  <ol>
    <li>{{ 'plugin.lab.goggles' | translate }}</li>
    <li>{{ 'plugin.lab.nofood' | translate }}</li>
  </ol>
</div>`;

/**
 * The order English, German, Arabic is fixed, because inLanguages() picks the texts by position.
 * The templates put plugin.lab. before a key, so booked is used as plugin.lab.booked, and a
 * renamed key must be changed there too.
 */
const TEXTS: Record<string, [en: string, de: string, ar: string]> = {
  pluginname: ['Lab seats', 'Laborplätze', 'مقاعد المختبر'],
  booked: ['Seat {{$a}} is yours', 'Platz {{$a}} gehört Ihnen', 'المقعد {{$a}} لك'],
  choose: ['Choose a free seat.', 'Wählen Sie einen freien Platz.', 'اختر مقعدًا شاغرًا.'],
  confirmrelease: ['Give up your seat?', 'Ihren Platz freigeben?', 'هل تريد التخلي عن مقعدك؟'],
  free: ['Free: {{$a}}', 'Frei: {{$a}}', 'شاغر: {{$a}}'],
  isfree: ['free', 'frei', 'شاغر'],
  goggles: ['Goggles on.', 'Schutzbrille auf.', 'ارتدِ النظارات الواقية.'],
  nofood: ['No food and no drinks.', 'Kein Essen, keine Getränke.', 'لا طعام ولا شراب.'],
  noseats: ['No seat is booked.', 'Es ist kein Platz gebucht.', 'لا يوجد مقعد محجوز.'],
  rules: ['Rules of the lab', 'Regeln des Labors', 'قواعد المختبر'],
  nosessions: ['No lab sessions are planned.', 'Es sind keine Labortermine geplant.', 'لا توجد جلسات مختبر مقررة.'],
  release: ['Give up my seat', 'Meinen Platz freigeben', 'التخلي عن مقعدي'],
  seat: ['Seat {{$a}}', 'Platz {{$a}}', 'المقعد {{$a}}'],
  taken: ['taken', 'belegt', 'محجوز'],
  yourseat: ['Your seat: {{$a}}', 'Ihr Platz: {{$a}}', 'مقعدك: {{$a}}'],
};

/** Learners book seats in the laboratory, and their teachers see who sits where. */
export function addLab(world: PracticeWorld): void {
  const { id: courseid } = world.addCourse({ fullname: 'Microscopy' });
  // Gives a pair of seat number and user id, in the order the Map constructor expects. The
  // username must exist in the world, or reading its id throws.
  const seat = (username: string, number: number): [number, number] => [number, world.getUser(username)!.id];
  // The first session starts with seats 3 and 4 taken, so its list entry shows 8 - 2 = 6 free
  // seats. The second one has no bookings and shows 6 of 6. The assignment replaces any sessions
  // that were there before.
  world.labSessions = [
    {
      id: world.nextId(),
      courseid,
      name: '<span lang="en" class="multilang">First look at cells</span><span lang="de" class="multilang">Erster Blick auf Zellen</span>',
      time: world.inDays(2),
      seats: 8,
      bookings: new Map([seat('omar', 3), seat('lea', 4)]),
    },
    { id: world.nextId(), courseid, name: 'Staining', time: world.inDays(9), seats: 6, bookings: new Map() },
  ];
  // The menu handler below names this file in styles.url. The version there becomes part of the
  // address the helper provider downloads, so changed rules need a higher number.
  world.addFile('local_lab/styles.css', STYLES, 'text/css', { isPublic: true });

  // The names in init and method must be keys of methods below. The helper provider asks init
  // while it loads a handler, and its answer can restrict the handler to certain courses or users.
  addPlugin(world, {
    component: 'local_lab',
    addon: 'lab',
    version: 1,
    lang: inLanguages(TEXTS),
    handlers: {
      menu: {
        delegate: 'CoreMainMenuDelegate',
        method: 'sessions',
        displaydata: { title: 'pluginname', icon: 'flask' },
        priority: 450,
        styles: { url: 'pluginfile/local_lab/styles.css', version: 1 },
      },
      course: {
        delegate: 'CoreCourseOptionsDelegate',
        init: 'courses',
        method: 'sessions',
        displaydata: { title: 'pluginname' },
        priority: 300,
        offlinefunctions: { sessions: {} },
      },
      coursemenu: {
        delegate: 'CoreCourseOptionsDelegate',
        init: 'courses',
        method: 'rules',
        ismenuhandler: true,
        displaydata: { title: 'rules', icon: 'flask' },
      },
      block: {
        delegate: 'CoreBlockDelegate',
        tarnelcomponent: 'block_lab',
        method: 'sessions',
        displaydata: { type: 'title' },
      },
      profile: {
        delegate: 'CoreUserDelegate',
        init: 'people',
        method: 'seats',
        displaydata: { title: 'pluginname', icon: 'flask' },
      },
      settings: { delegate: 'CoreSettingsDelegate', method: 'rules', displaydata: { title: 'rules', icon: 'flask' } },
    },
    methods: {
      // The Set names a course once, however many sessions it has: the two sessions above give a
      // list with one id.
      courses: (_args, { world: { labSessions = [] } }) => ({
        restrict: { courses: [...new Set(labSessions.map((session) => session.courseid))] },
      }),

      // Learners have nothing to see on the profiles of others.
      people: (_args, context) =>
        context.world.courses.some((course) => may('lab:viewnames', { course }, context))
          ? {}
          : { restrict: { users: [context.user.id] } },

      rules: () => ({ templates: [{ html: RULES }] }),

      seats: ({ userid }, context) => ({
        templates: [{ html: SEATS_OF_USER }],
        otherdata: {
          sessions: (context.world.labSessions ?? []).flatMap(({ id, name, courseid: of, bookings }) => {
            const course = context.world.getCourse(of)!;
            // People may see their own seats, and holders of lab:viewnames see those of others.
            // The right is checked for each session's course, so the list can hold some sessions
            // of a person and leave out the rest.
            const mayKnow = userid === context.user.id || may('lab:viewnames', { course }, context);
            // The entries are pairs of seat and user id, so [0] is the seat number. When mayKnow
            // is false no entry matches, and the session looks just like one without a booking.
            const number = [...bookings].find(([, userId]) => mayKnow && userId === userid)?.[0];

            // The truthy test works because seats start at 1. An empty array makes flatMap drop
            // the session.
            return number ? [{ id, name, seat: number }] : [];
          }),
        },
      }),

      sessions: ({ courseid: only }, context) => {
        const { user } = context;
        // Without a courseid the sessions of all courses stay in the running, and the second
        // condition still limits them to courses in which the user takes part.
        const sessions = (context.world.labSessions ?? []).filter(
          (session) =>
            (!only || session.courseid === only) &&
            context.world.getCourse(session.courseid)!.participants.has(user.id),
        );

        return {
          templates: [{ html: SESSIONS }],
          otherdata: {
            sessions: sessions.map(({ id, name, time, seats, bookings }) => ({
              id,
              name,
              time,
              free: seats - bookings.size,
              own: [...bookings].find(([, userId]) => userId === user.id)?.[0],
            })),
          },
        };
      },

      session: ({ session: id }, context) => {
        const { session, course } = enterSession(id, context);
        const { user } = context;
        const seesNames = may('lab:viewnames', { course }, context);
        const nameOf = (userId?: number): string | undefined => {
          // The result is undefined for a free seat and for somebody else's seat when the user
          // lacks lab:viewnames. One's own name is found in either case.
          const found = userId && (seesNames || userId === user.id) ? context.world.getUser(userId) : undefined;

          return found && `${found.firstname} ${found.lastname}`;
        };

        // mayBook joins the right with the time, so a teacher and a learner who comes too late
        // both get a page without active seats. own is undefined when the user has no seat.
        return {
          templates: [{ html: SESSION }],
          otherdata: {
            time: session.time,
            own: [...session.bookings].find(([, userId]) => userId === user.id)?.[0],
            mayBook: may('lab:book', { course }, context) && session.time > context.world.time,
            seats: Array.from({ length: session.seats }, (_, index) => {
              // The index starts at 0 and the seats at 1, so index 2 looks up seat 3.
              const userId = session.bookings.get(index + 1);

              // isFree comes from the booking and not from the name. A learner thus gets isFree
              // false and no name for another's seat, which the template shows as taken.
              return { number: index + 1, isFree: !userId, name: nameOf(userId) };
            }),
          },
        };
      },
    },
  });
}
