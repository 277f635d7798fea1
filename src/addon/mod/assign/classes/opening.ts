import type { AddonModAssignAssignRecord, AddonModAssignSubmissionStatusRecord } from '../server';

/**
 * Whether the site has said that nothing can be written because the assignment was not open yet, and it is by now.
 *
 * @param askedAt When the site has said it, and `now`, both in seconds of the site.
 */
export function hasOpenedSince(
  {
    allowsubmissionsfromdate: from = 0,
    cutoffdate = 0,
    submissionsenabled,
    submissiondrafts,
    preventsubmissionnotingroup,
  }: AddonModAssignAssignRecord,
  {
    submission,
    lastattempt: { canedit, extensionduedate = 0, locked, submissiongroup } = {},
  }: AddonModAssignSubmissionStatusRecord,
  askedAt: number,
  now: number,
): boolean {
  const wasEarly = askedAt < from && (submission?.timemodified ?? 0) < from;
  const isClosed = !!cutoffdate && now > Math.max(cutoffdate, extensionduedate);
  const isHandedIn = submission?.status === 'submitted' && !!submissiondrafts;
  const lacksTeam = !!preventsubmissionnotingroup && !submissiongroup;

  return (
    canedit === false &&
    from <= now &&
    wasEarly &&
    !isClosed &&
    !locked &&
    !isHandedIn &&
    !lacksTeam &&
    submissionsenabled !== false
  );
}
