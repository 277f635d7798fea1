import type { AddonModScormSco, AddonModScormScoState } from '../server';
import { isMet } from './prerequisites';

/** What an attempt has stored, by the ids of the entries. */
export type AddonModScormStates = Record<number, Pick<AddonModScormScoState, 'tracks'>>;

/** An entry of a package's contents, as it stands in an attempt. */
export interface AddonModScormScoRecord extends AddonModScormSco {
  /** Its prerequisites are met. */
  prereq: boolean;
  /** Empty for chapters, whose title says everything. */
  image: { icon: string; /** Translation key. */ description: string; status: string };
  score_raw: string;
}

export const GRADE_SCOES = 0;
export const GRADE_HIGHEST = 1;
export const GRADE_AVERAGE = 2;

const STATUS = 'cmi.core.lesson_status';
const SCORE = 'cmi.core.score.raw';
const OVER = ['passed', 'completed', 'failed'];
const ICONS: Record<string, string> = {
  passed: 'checkmark-circle',
  completed: 'checkmark-circle',
  failed: 'close-circle',
  incomplete: 'contrast',
  browsed: 'eye',
  notattempted: 'ellipse-outline',
  locked: 'lock-closed',
};

export function statusOf({ id }: Pick<AddonModScormSco, 'id'>, states: AddonModScormStates): string {
  return states[id]?.tracks[STATUS] || 'not attempted';
}

/** The contents of one organisation in an attempt. */
export function makeToc(
  scoes: AddonModScormSco[],
  organization: string,
  states: AddonModScormStates,
): AddonModScormScoRecord[] {
  const own = scoes.filter((sco) => sco.organization === organization);
  const status = (sco: AddonModScormSco): string =>
    sco.launch ? statusOf(sco, states) : statusOfChapter(sco, own, states);
  const find = (identifier: string): string | undefined => {
    const found = own.find((sco) => sco.identifier === identifier);

    return found && status(found);
  };

  return own.map((sco) => {
    const prereq = isMet(sco.prerequisites ?? '', find);
    const shown = prereq ? status(sco).replace(' ', '') : 'locked';

    return {
      ...sco,
      prereq,
      image: sco.launch
        ? { icon: ICONS[shown] ?? ICONS['notattempted'], description: `addon.mod_scorm.${shown}`, status: shown }
        : { icon: '', description: '', status: '' },
      score_raw: states[sco.id]?.tracks[SCORE] ?? '',
    };
  });
}

/**
 * Whether nothing is left to do in an attempt. Of several organisations, the learner takes one; the others need not be
 * begun.
 */
export function isComplete(scoes: AddonModScormSco[], states: AddonModScormStates): boolean {
  const playable = scoes.filter(({ launch, isvisible }) => launch && isvisible);
  const begun = new Set(
    playable.filter(({ id }) => states[id]?.tracks[STATUS]).map(({ organization }) => organization),
  );

  return (
    begun.size > 0 && playable.every((sco) => !begun.has(sco.organization) || OVER.includes(statusOf(sco, states)))
  );
}

/**
 * Which of two devices counts where both have gone on with an entry and only one result can stay: what is finished or has
 * a score, then the higher score, then what comes later.
 */
export function outweighs(later: Record<string, string>, earlier: Record<string, string>): boolean {
  const [[isDone, score], [wasDone, before]] = [later, earlier].map((tracks): [boolean, number] => {
    const points = parseFloat(tracks[SCORE] ?? '');

    return [OVER.includes(tracks[STATUS]) || !isNaN(points), isNaN(points) ? -Infinity : points];
  });

  return isDone === wasDone ? !isDone || score >= before : isDone;
}

/** What an attempt is worth; -1 when nothing in it has a score. */
export function gradeOf(scoes: AddonModScormSco[], states: AddonModScormStates, method: number): number {
  if (method === GRADE_SCOES) {
    return scoes.filter((sco) => sco.launch && ['passed', 'completed'].includes(statusOf(sco, states))).length;
  }
  const scores = scoes.map(({ id }) => parseFloat(states[id]?.tracks[SCORE] ?? '')).filter((score) => !isNaN(score));
  const sum = scores.reduce((total, score) => total + score, 0);
  if (!scores.length) {
    return -1;
  }
  const grade = method === GRADE_HIGHEST ? Math.max(...scores) : method === GRADE_AVERAGE ? sum / scores.length : sum;

  return Math.round(grade * 100) / 100;
}

/** A chapter is done when everything in it is. */
function statusOfChapter(chapter: AddonModScormSco, own: AddonModScormSco[], states: AddonModScormStates): string {
  const rest = own.slice(own.indexOf(chapter) + 1);
  const end = rest.findIndex(({ level }) => level <= chapter.level);
  const inside = (end < 0 ? rest : rest.slice(0, end)).filter(({ launch }) => launch);

  return inside.every((sco) => ['passed', 'completed'].includes(statusOf(sco, states))) ? 'completed' : 'incomplete';
}
