import type { CoreNavController } from '@providers/nav/nav-controller';
import type { CoreNavParams } from '@providers/nav/page-view';
import type { CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import type { CoreSite } from '@classes/site';
import { CoreEventsProvider } from '@providers/events';

/** Nobody runs this: the check of types fails as soon as one of these mistakes builds. */
export function mistakes(
  site: CoreSite,
  nav: CoreNavController,
  events: CoreEventsProvider,
  params: CoreNavParams<'CoreCoursesCategoriesPage'>,
): unknown[] {
  const entry = { title: '', icon: '' };

  return [
    // @ts-expect-error A function that the server doesn't have.
    site.read('core_course_get_content', { courseid: 1 }),
    // @ts-expect-error A parameter that the function doesn't have.
    site.read('core_course_get_contents', { courseId: 1 }),
    // @ts-expect-error The parameters are missing.
    site.call('core_course_view_module'),
    // @ts-expect-error A page that nobody has made.
    nav.push('CoreCoursesCategoryPage'),
    // @ts-expect-error A parameter that the page doesn't have.
    nav.push('CoreCoursesCategoriesPage', { category: 1 }),
    // @ts-expect-error The page reads a parameter that nobody gives it.
    params.get('category'),
    // @ts-expect-error
    { ...entry, page: 'CoreCoursesCategoriesPage', pageParams: { category: 1 } } satisfies CoreMainMenuHandlerData,
    // @ts-expect-error An event without a declaration.
    events.on('login', () => undefined),
    // @ts-expect-error A field that the event doesn't have.
    events.on(CoreEventsProvider.SESSION_EXPIRED, ({ reason }) => reason),
    // @ts-expect-error
    events.trigger(CoreEventsProvider.COURSE_STATUS_CHANGED, { courseId: 1, state: '' }, site.getId()),
    // @ts-expect-error The event says of which site it speaks.
    events.trigger(CoreEventsProvider.LOGIN, {}),
  ];
}
