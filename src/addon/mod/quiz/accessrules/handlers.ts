/*
 * Builds the list of quiz access rules, each a name with the checks it needs. Rules with a
 * preflight check say when the user must be asked something and load the component for it on
 * demand. The password rule also keeps its answer per attempt, through the preflight provider.
 */
import { inject } from '@angular/core';

import { CoreCoursePreflightProvider } from '@core/course/providers/preflight';
import { CoreAppProvider } from '@providers/app';

import type { AddonModQuizAccessRuleHandler } from '../providers/access-rules-delegate';

/**
 * In seconds: with 3600 left the time of openclosedate stays hidden, with 3599 it shows.
 */
const HOUR = 3600;
const COMPONENT = 'AddonModQuiz';

/** The rules that every site has. */
export function accessRuleHandlers(): AddonModQuizAccessRuleHandler[] {
  // inject works only in an injection context, so the services are fetched now and the handlers
  // below hold on to them.
  const app = inject(CoreAppProvider);
  const preflight = inject(CoreCoursePreflightProvider);
  const rule = (
    ruleName: string,
    more: Partial<AddonModQuizAccessRuleHandler> = {},
  ): AddonModQuizAccessRuleHandler => ({
    name: `AddonModQuizAccess:${ruleName}`,
    ruleName: `quizaccess_${ruleName}`,
    ...more,
  });

  return [
    // The site says in words what follows from these.
    rule('delaybetweenattempts'),
    rule('ipaddress'),
    rule('numattempts'),
    rule('offlineattempts', {
      // Asks only when an existing attempt is continued offline, and not during a download.
      isPreflightCheckRequired: (_quiz, attempt, prefetch) => !!attempt && !prefetch && !app.isOnline(),
      getPreflightComponent: () =>
        import('./offline-attempts').then((m) => m.AddonModQuizAccessOfflineAttemptsComponent),
    }),
    rule('openclosedate', {
      // The end of a quiz that is open for weeks matters only when it comes near.
      shouldShowTimeLeft: (_attempt, endTime, timeNow) => endTime - timeNow < HOUR,
    }),
    rule('password', {
      // A new attempt always needs the password; an existing one only if none is stored for it.
      isPreflightCheckRequired: async (_quiz, attempt, _prefetch, siteId) =>
        !attempt || !('quizpassword' in (await preflight.get(COMPONENT, attempt.id, siteId))),
      getFixedPreflightData: async (_quiz, preflightData, attempt, _prefetch, siteId) => {
        // Fills the caller's object in place. Without an attempt Object.assign gets no source and
        // changes nothing.
        Object.assign(preflightData, attempt && (await preflight.get(COMPONENT, attempt.id, siteId)));
      },
      getPreflightComponent: () => import('./password').then((m) => m.AddonModQuizAccessPasswordComponent),
      // Storing an empty object drops the refused password, so the next check asks again.
      notifyPreflightCheckFailed: (_quiz, attempt, _preflightData, _prefetch, siteId) =>
        attempt && preflight.set(COMPONENT, attempt.id, {}, siteId),
    }),
    rule('timelimit', {
      isPreflightCheckRequired: (_quiz, attempt) => !attempt,
      getPreflightComponent: () => import('./time-limit').then((m) => m.AddonModQuizAccessTimeLimitComponent),
      shouldShowTimeLeft: () => true,
    }),
  ];
}
