import type { Injector } from '@angular/core';

import { CoreSitesProvider } from '@providers/sites';

import type { AddonCalendarEventRecord } from '../classes/events';
import { AddonCalendarProvider } from '../providers/calendar';
import { AddonCalendarOfflineProvider } from '../providers/offline';
import type { AddonCalendarSubmitEventData } from '../server';

/**
 * Saves an event as its form does.
 *
 * @param eventId Nothing for a new event.
 * @returns Whether the site has it, and the event as the calendar shows it.
 */
export async function saveEvent(
  services: Injector,
  eventId: number | undefined,
  data: AddonCalendarSubmitEventData,
  siteId = services.get(CoreSitesProvider).getCurrentSiteId(),
): Promise<{ sent: boolean; event: AddonCalendarEventRecord }> {
  const calendar = services.get(AddonCalendarProvider);
  const offline = services.get(AddonCalendarOfflineProvider);
  const waiting = eventId && (await offline.getForm(eventId, siteId));
  const { work, localId } = waiting || (await calendar.getWork(eventId, siteId, { lastKnown: true }));
  const written = { ...work, data };
  const answer = await offline.save(written, { localId }, siteId);

  return { sent: !!answer, event: await calendar.showSaved(written, answer, siteId) };
}
