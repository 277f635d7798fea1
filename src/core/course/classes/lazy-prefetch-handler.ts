import { Injector, type Type, inject } from '@angular/core';

import type { CoreCourseModulePrefetchHandler } from '../providers/module-prefetch-delegate';

/** What has to be known of a download handler before its code is there. */
export type CoreCoursePrefetchIdentity = Pick<
  CoreCourseModulePrefetchHandler,
  'name' | 'modName' | 'component' | 'isResource' | 'updatesNames' | 'isEnabled' | 'isDownloadable'
>;

/**
 * A download handler whose code, and all that it needs of its feature, is loaded when something is first downloaded. The
 * start of the application stays as quick with thirty kinds of activity as with one.
 */
export function lazyPrefetchHandler(
  identity: CoreCoursePrefetchIdentity,
  load: () => Promise<Type<CoreCourseModulePrefetchHandler>>,
): CoreCourseModulePrefetchHandler {
  const injector = inject(Injector);
  let loaded: CoreCourseModulePrefetchHandler | undefined;
  const handler = async (): Promise<CoreCourseModulePrefetchHandler> => (loaded ??= injector.get(await load()));

  return {
    ...identity,
    download: async (...args) => (await handler()).download(...args),
    prefetch: async (...args) => (await handler()).prefetch(...args),
    invalidateContent: async (...args) => (await handler()).invalidateContent(...args),
    loadContents: async (...args) => (await handler()).loadContents?.(...args),
    getDownloadSize: async (...args) => (await handler()).getDownloadSize?.(...args),
    getFurtherDownloadedSizes: async (...args) => (await handler()).getFurtherDownloadedSizes?.(...args) ?? new Map(),
    removeFurtherFiles: async (...args) => (await handler()).removeFurtherFiles?.(...args),
    getProgress: (...args) => loaded?.getProgress?.(...args),
  };
}
