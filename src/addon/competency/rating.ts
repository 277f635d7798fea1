import type { AddonCompetencyRatings, AddonCompetencyUserCompetencyRecord } from './server';

/**
 * The rating that counts where a competency is shown, on every screen the same: a plan that has ended keeps the ratings
 * that it ended with, and a course has its own.
 */
export function ratingOf({
  usercompetencyplan,
  usercompetencycourse,
  usercompetency,
}: AddonCompetencyRatings): AddonCompetencyUserCompetencyRecord | undefined {
  return usercompetencyplan ?? usercompetencycourse ?? usercompetency;
}
