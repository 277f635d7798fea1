import type { IncomingMessage, ServerResponse } from 'node:http';

import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  definePractice,
  enterInstance,
  enterModule,
  may,
} from '@site/practice';
import { readBody } from '@site/server';

import { findAttempt } from './classes/attempts';
import { GRADE_HIGHEST, gradeOf, outweighs } from './classes/contents';
import { type PracticeScorm, type PracticeScormAttempt, addPackages } from './practice/packages';
import type { AddonModScormRecord, AddonModScormSavedRecord } from './server';

const [AVERAGE, FIRST, LAST] = [1, 2, 3];
const ELEMENT = /^(cmi\.[\w.]{1,200}|x\.start\.time)$/;
const LONGEST = 65536;

export default definePractice({
  rights: {
    'scorm:savetrack': ['student'],
    'scorm:viewscores': ['student', 'assistant', 'teacher'],
    'scorm:viewreport': ['assistant', 'teacher'],
  },

  functions: {
    mod_scorm_get_scorm: ({ cmid }, context) => {
      const place = enterModule(cmid, context);
      const { organizations, scoes } = dataOf(place);

      return {
        scorm: recordOf(place),
        organizations,
        scoes,
        access: {
          canviewscores: may('scorm:viewscores', place, context),
          cansavetrack: may('scorm:savetrack', place, context),
        },
      };
    },
    mod_scorm_get_attempts: ({ scormid }, context) => {
      const place = enterInstance('scorm', scormid, context);
      const attempts = attemptsOf(place, context.user.id);

      return {
        attempts: attempts.map((attempt) => {
          const { scoes, ...entry } = describe(place, attempt);

          return attempt === attempts.at(-1) ? { ...entry, scoes } : entry;
        }),
        grade: totalOf(place, attempts),
      };
    },
    mod_scorm_save_tracks: ({ scormid, attempt: key, device, scoes, isown }, context) => {
      const place = enterInstance('scorm', scormid, context, 'scorm:savetrack');
      const { scoes: known } = dataOf(place);
      const { maxattempt, timeopen } = recordOf(place);
      // What was done in time may arrive later.
      if (timeopen > context.world.time) {
        throw new PracticeError('notopenyet', 'This package is not open yet.');
      }
      for (const [id, { tracks }] of Object.entries(scoes)) {
        const isSound = Object.entries(tracks).every(
          ([element, value]) => ELEMENT.test(element) && typeof value === 'string' && value.length <= LONGEST,
        );
        if (!isSound || !known.some((sco) => sco.id === Number(id))) {
          throw new PracticeError('invalidtracks', 'These are no results of this package.');
        }
      }
      const own = attemptsOf(place, context.user.id);
      let attempt = findAttempt(own, key, device);
      const changed = Object.keys(scoes).filter((id) => {
        const state = attempt?.scoes[Number(id)];

        return state && state.device !== device && state.revision !== scoes[Number(id)].revision;
      });
      const isChanged = changed.length > 0;
      if (isChanged && !isown) {
        throw new PracticeError('scormattemptchanged', 'This attempt has gone on elsewhere.');
      }
      const isLast = !!maxattempt && own.length >= maxattempt;
      const earlier = attempt?.scoes;
      if (!attempt || (isChanged && !isLast)) {
        if (isLast) {
          throw new PracticeError('exceededmaxattempts', 'You have used all your attempts.');
        }
        const copy = Object.entries(attempt?.scoes ?? {}).filter(([id]) => !(id in scoes));
        attempt = {
          key: attempt ? `${attempt.key}/${device}` : key,
          number: own.length + 1,
          scoes: structuredClone(Object.fromEntries(copy)),
        };
        own.push(attempt);
      }
      for (const [id, { tracks }] of Object.entries(scoes)) {
        const state = attempt.scoes[Number(id)];
        const isJoined = isLast && changed.includes(id);
        if (isJoined && !outweighs(tracks, state.tracks)) {
          continue;
        }
        attempt.scoes[Number(id)] = {
          // A copy goes on counting: what its device still sends for the first attempt must not seem to know the copy.
          revision: ((state ?? earlier?.[Number(id)])?.revision ?? 0) + 1,
          device,
          tracks: isJoined ? tracks : { ...state?.tracks, ...tracks },
        };
      }

      return { attempt: describe(place, attempt), grade: totalOf(place, own) };
    },
    mod_scorm_launch_sco: ({ scormid, scoid }, context) => {
      const place = enterInstance('scorm', scormid, context);
      if (!dataOf(place).scoes.some(({ id }) => id === scoid)) {
        throw new PracticeError('cannotfindsco', 'This is no part of the package.');
      }

      return null;
    },
  },

  pages: { '/scorm/report': showReport },

  content: addPackages,
});

function dataOf({ module }: PracticePlace): PracticeScorm {
  return module.data as PracticeScorm;
}

function recordOf({ course, module }: PracticePlace): AddonModScormRecord {
  return {
    id: module.instance,
    coursemodule: module.id,
    course: course.id,
    name: module.name,
    intro: module.description ?? '',
    version: '1.2',
    timeopen: 0,
    timeclose: 0,
    maxattempt: 0,
    grademethod: GRADE_HIGHEST,
    whatgrade: 0,
    ...(module.data as PracticeScorm).settings,
  };
}

function attemptsOf(place: PracticePlace, userId: number): PracticeScormAttempt[] {
  const { attempts } = dataOf(place);
  if (!attempts.has(userId)) {
    attempts.set(userId, []);
  }

  return attempts.get(userId)!;
}

function describe(
  place: PracticePlace,
  { key, number, scoes }: PracticeScormAttempt,
): AddonModScormSavedRecord['attempt'] {
  const states = Object.entries(scoes).map(([id, { revision, tracks }]) => [id, { revision, tracks }]);

  return {
    key,
    number,
    grade: gradeOf(dataOf(place).scoes, scoes, recordOf(place).grademethod),
    scoes: Object.fromEntries(states),
  };
}

function totalOf(place: PracticePlace, attempts: PracticeScormAttempt[]): number {
  const { whatgrade, grademethod } = recordOf(place);
  const grades = attempts
    .map(({ scoes }) => gradeOf(dataOf(place).scoes, scoes, grademethod))
    .filter((grade) => grade >= 0);
  if (!grades.length) {
    return attempts.length ? -1 : 0;
  }
  switch (whatgrade) {
    case AVERAGE:
      return Math.round((grades.reduce((sum, grade) => sum + grade, 0) / grades.length) * 100) / 100;
    case FIRST:
      return grades[0];
    case LAST:
      return grades.at(-1)!;
    default:
      return Math.max(...grades);
  }
}

/** What a teacher sees of the learners' attempts. */
async function showReport(
  request: IncomingMessage,
  response: ServerResponse,
  { site, world }: PracticeContext,
): Promise<void> {
  const form = new URLSearchParams((await readBody(request)).toString());
  const user = world.getUser(form.get('username') ?? '');
  const isKnown = !!user && user.password === form.get('password');
  const rows = (isKnown ? world.getModules<PracticeScorm>('scorm') : [])
    .map(({ id }) => world.getModule(id)!)
    .filter((place) => may('scorm:viewreport', place, { site, world, user: user! }))
    .flatMap((place) =>
      [...dataOf(place).attempts].flatMap(([userId, attempts]) =>
        attempts.flatMap(({ number, scoes }) =>
          dataOf(place)
            .scoes.filter((sco) => scoes[sco.id])
            .map(({ id, title }) => {
              const { tracks } = scoes[id];
              const values = ['lesson_status', 'score.raw', 'total_time'].map(
                (name) => tracks[`cmi.core.${name}`] ?? '',
              );

              return [place.module.name, world.getUser(userId)!.firstname, number, title, ...values];
            }),
        ),
      ),
    );
  const escape = (text: unknown): string => String(text).replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);

  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
  response.end(`<!doctype html><title>Attempts</title><h1>Attempts at packages</h1>
    <table>${rows.map((row) => `<tr>${row.map((cell) => `<td>${escape(cell)}</td>`).join('')}</tr>`).join('')}</table>
    <form method="post"><input name="username" placeholder="username"> <input name="password" type="password">
    <button>Look</button></form>`);
}
