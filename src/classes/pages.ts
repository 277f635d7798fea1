import type { CoreParams } from './params';

/**
 * The parameters of the pages, by the name of the page. Each page adds its own beside its class:
 *
 *     declare module '@classes/pages' {
 *       interface CorePageParams {
 *         CoreCourseSectionPage: { course: CoreCourseRecord; sectionId?: number };
 *       }
 *     }
 *
 * Whatever opens a page is checked against it, and so is the page itself: `inject(CoreNavParams<'CoreCourseSectionPage'>)`.
 */
export interface CorePageParams {}

export type CorePageName = keyof CorePageParams;

/** What comes behind the name of a page. */
export type CorePageArguments<N extends CorePageName, Rest extends unknown[] = []> = CoreParams<
  CorePageParams[N],
  Rest
>;

/** The fields of a record that say which page to open. Whoever reads the record opens it with `pushByName`. */
export type CorePageTarget<Page extends string = 'page', Params extends string = 'pageParams'> = {
  [N in CorePageName]: Record<Page, N> &
    ({} extends CorePageParams[N] ? Partial<Record<Params, CorePageParams[N]>> : Record<Params, CorePageParams[N]>);
}[CorePageName];
