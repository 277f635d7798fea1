import type {
  AddonModAssignGradeValues,
  AddonModAssignGradingRecord,
  AddonModAssignSubmissionStatusRecord,
} from '../server';
import { writeGrade } from './grade-numbers';

/** One choice of a scale or of an outcome. */
export interface AddonModAssignGradeOption {
  /** From 1; 0 for no grade. */
  value: number;
  label: string;
}

/** The grade that is being entered. */
export interface AddonModAssignGradeFormData {
  /** "simple", or another word where nobody enters a grade here. */
  method: string;
  /** As it was typed, or the value of the chosen option. */
  grade: string | number;
  /** In place of a number; the option at position N stands for the level N. */
  scale?: AddonModAssignGradeOption[];
  disabled: boolean;
  /** In which numbers are read and written. */
  lang: string;
  gradebookGrade: number | null;
  applyToAll: boolean;
  addAttempt: boolean;
}

export interface AddonModAssignOutcomeRecord {
  name: string;
  itemNumber?: number;
  options: AddonModAssignGradeOption[];
  selectedId: number;
  /** In words. */
  selected: string;
}

export interface AddonModAssignGradeInfoRecord {
  /** The highest grade; 0 where there are only comments, unless there is a scale. */
  grade?: number;
  outcomes?: AddonModAssignOutcomeRecord[];
  disabled?: boolean;
}

/** What a grader can change by hand, to be compared and kept. */
export interface AddonModAssignGradeEntries {
  grade: string | number;
  outcomes: Record<number, number>;
  applyToAll: boolean;
  addAttempt: boolean;
}

/** Otherwise there are only comments. */
export function takesGrade({ maxgrade, scale }: Partial<AddonModAssignGradingRecord> = {}): boolean {
  return maxgrade !== 0 || !!scale?.length;
}

/** @param noGrade Ready text of the first option. */
export function describeGrading(
  { grading, outcomes = [] }: AddonModAssignSubmissionStatusRecord,
  locale: string,
  noGrade: string,
): { grade: AddonModAssignGradeFormData; gradeInfo: AddonModAssignGradeInfoRecord } {
  const options = (names: string[]): AddonModAssignGradeOption[] =>
    [noGrade, ...names].map((label, value) => ({ value, label }));
  const scale = grading?.scale?.length ? options(grading.scale) : undefined;

  return {
    grade: {
      // Who can't save a grade sees what it is, and no fields.
      method: grading?.cansave ? grading.method : '',
      grade: scale ? (grading?.grade ?? 0) : writeGrade(grading?.grade ?? null, locale),
      ...(scale && { scale }),
      disabled: !!grading?.locked,
      lang: locale,
      gradebookGrade: grading?.gradebookgrade ?? null,
      applyToAll: false,
      addAttempt: false,
    },
    gradeInfo: {
      grade: grading?.maxgrade,
      disabled: outcomes.some(({ locked }) => locked),
      outcomes: outcomes.map(({ name, itemnumber, options: names, selected }) => ({
        name,
        itemNumber: itemnumber,
        options: options(names),
        selectedId: selected,
        selected: names[selected - 1] ?? '-',
      })),
    },
  };
}

export function entriesOf(
  { grade, applyToAll, addAttempt }: AddonModAssignGradeFormData,
  { outcomes = [] }: AddonModAssignGradeInfoRecord,
): AddonModAssignGradeEntries {
  return {
    grade,
    applyToAll,
    addAttempt,
    outcomes: Object.fromEntries(outcomes.map(({ itemNumber, selectedId }) => [itemNumber ?? 0, selectedId])),
  };
}

export function enter(
  entries: Partial<AddonModAssignGradeEntries>,
  grade: AddonModAssignGradeFormData,
  { outcomes = [] }: AddonModAssignGradeInfoRecord,
): void {
  const { outcomes: chosen = {}, ...rest } = entries;
  Object.assign(grade, rest);
  for (const outcome of outcomes) {
    outcome.selectedId = chosen[outcome.itemNumber ?? 0] ?? outcome.selectedId;
  }
}

/** What was entered since, so that a newer answer of the site renews only the rest. */
export function changesSince(
  before: AddonModAssignGradeEntries,
  now: AddonModAssignGradeEntries,
): Partial<AddonModAssignGradeEntries> {
  const { outcomes, ...rest } = now;
  const changed = Object.entries(rest).filter(([name, value]) => value !== before[name as keyof typeof rest]);
  const chosen = Object.entries(outcomes).filter(([item, value]) => value !== before.outcomes[Number(item)]);

  return { ...Object.fromEntries(changed), ...(chosen.length && { outcomes: Object.fromEntries(chosen) }) };
}

/** The entries that wait in offline work. */
export function entriesOfWork(
  { grade, outcomes, applytoall, addattempt }: AddonModAssignGradeValues,
  { scale }: AddonModAssignGradingRecord,
  locale: string,
): Partial<AddonModAssignGradeEntries> {
  return {
    ...(grade !== undefined && { grade: scale?.length ? (grade ?? 0) : writeGrade(grade, locale) }),
    ...(outcomes && { outcomes: Object.fromEntries(outcomes.map(({ itemnumber, value }) => [itemnumber, value])) }),
    ...(applytoall !== undefined && { applyToAll: applytoall }),
    ...(addattempt !== undefined && { addAttempt: addattempt }),
  };
}
