import type { PracticeCourse } from './world';

/** Something that a student has to reach in a course. */
export interface PracticeCriterion {
  /** The group that it belongs to, what it is, and what it asks for. */
  title: string;
  criteria: string;
  requirement: string;
  /** How far somebody has come, as markup. */
  describe?(userId: number): string;
  /** When somebody met it, in seconds; 0 for not yet. */
  metAt(userId: number): number;
}

export interface PracticeCourseCompletion {
  /** Any one of them is enough. */
  any?: boolean;
  criteria: PracticeCriterion[];
  /** When students said themselves that they are done, by their ids. Without it they have no say. */
  said?: Map<number, number>;
  /** When students completed the course, by their ids: it stays so. */
  completed: Map<number, number>;
}

/** When a student completed the course, in seconds; 0 for not yet. */
export function completedAt({ completion, participants }: PracticeCourse, userId: number): number {
  if (!completion || participants.get(userId)?.role !== 'student') {
    return 0;
  }
  const known = completion.completed.get(userId);
  const times = completion.criteria.map((criterion) => criterion.metAt(userId));
  const met = times.filter(Boolean);
  const isComplete = completion.any ? met.length : met.length && met.length === times.length;
  if (!known && isComplete) {
    completion.completed.set(userId, completion.any ? Math.min(...met) : Math.max(...met));
  }

  return completion.completed.get(userId) ?? 0;
}
