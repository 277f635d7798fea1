import { CoreCourseProvider } from '../providers/course';
import type { CoreCourseModuleRecord } from '../server';

/** How many of the modules the user can complete, and how many are done. */
export function countCompletion(modules: CoreCourseModuleRecord[] = []): { complete: number; total: number } {
  const tracked = modules.filter(
    ({ uservisible, completiondata }) =>
      uservisible !== false && completiondata && completiondata.tracking > CoreCourseProvider.COMPLETION_TRACKING_NONE,
  );
  const done = [CoreCourseProvider.COMPLETION_COMPLETE, CoreCourseProvider.COMPLETION_COMPLETE_PASS];

  return {
    complete: tracked.filter(({ completiondata }) => done.includes(completiondata!.state)).length,
    total: tracked.length,
  };
}
