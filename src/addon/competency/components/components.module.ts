import { AddonCompetencyCourseComponent } from './course/course';

/** What other features show competencies with. */
export const AddonCompetencyComponentsModule = [AddonCompetencyCourseComponent] as const;
