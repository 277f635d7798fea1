import type { CoreCourseModuleRecord } from '../server';

/** What the files of modules take up on the site, in bytes. */
export function sumContentsSize(modules: CoreCourseModuleRecord[] = []): number {
  return modules
    .flatMap(({ contents, contentsinfo }) => contents?.map(({ filesize }) => filesize) ?? [contentsinfo?.filessize])
    .reduce<number>((sum, size) => sum + (size ?? 0), 0);
}
