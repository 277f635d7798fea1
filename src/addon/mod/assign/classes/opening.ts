import type {
  AddonModAssignAssignRecord,
  AddonModAssignLastAttemptRecord,
  AddonModAssignSubmissionStatusRecord,
} from '../server';

/** When the site takes nothing more from the user, in seconds; 0 for never. */
export function endOf(
  { cutoffdate = 0 }: Pick<AddonModAssignAssignRecord, 'cutoffdate'>,
  { extensionduedate = 0 }: Pick<AddonModAssignLastAttemptRecord, 'extensionduedate'> = {},
): number {
  return cutoffdate && Math.max(cutoffdate, extensionduedate);
}

/**
 * Whether the site has said that nothing can be written because the assignment was not open yet, and it is by now.
 *
 * @param askedAt When the site has said it, and `now`, both in seconds of the site.
 */
export function hasOpenedSince(
  {
    allowsubmissionsfromdate: from = 0,
    cutoffdate,
    submissionsenabled,
    submissiondrafts,
    preventsubmissionnotingroup,
  }: AddonModAssignAssignRecord,
  {
    submission,
    lastattempt: { canedit, extensionduedate, locked, submissiongroup } = {},
  }: AddonModAssignSubmissionStatusRecord,
  askedAt: number,
  now: number,
): boolean {
  const wasEarly = askedAt < from && (submission?.timemodified ?? 0) < from;
  const end = endOf({ cutoffdate }, { extensionduedate });
  const isClosed = !!end && end < now;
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
