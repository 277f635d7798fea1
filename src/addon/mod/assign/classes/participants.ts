import type {
  AddonModAssignAssignRecord,
  AddonModAssignGradingSummaryRecord,
  AddonModAssignParticipantRecord,
} from '../server';

/** @param groupId 0 for all groups. */
export function inGroup(
  participants: AddonModAssignParticipantRecord[],
  groupId: number,
): AddonModAssignParticipantRecord[] {
  return participants.filter(({ groupids }) => !groupId || groupids.includes(groupId));
}

/** Counts the very entries that the list shows, so that both say the same; where teams hand in, the teams behind them. */
export function summarise(
  participants: AddonModAssignParticipantRecord[],
  { teamsubmission, preventsubmissionnotingroup, submissionsenabled = true }: AddonModAssignAssignRecord,
): AddonModAssignGradingSummaryRecord {
  const count = (isMeant: (entry: AddonModAssignParticipantRecord) => boolean): number =>
    new Set(participants.filter(isMeant).map(({ submitid, groupname }) => (teamsubmission ? groupname : submitid)))
      .size;
  const isAlone = participants.some(({ groupids }) => groupids.length !== 1);

  return {
    participantcount: count(() => true),
    submissionsenabled,
    submissiondraftscount: count(({ status }) => status === 'draft'),
    submissionssubmittedcount: count(({ status }) => status === 'submitted'),
    submissionsneedgradingcount: count(({ needsgrading }) => needsgrading),
    warnofungroupedusers:
      teamsubmission && isAlone ? (preventsubmissionnotingroup ? 'ungroupedusers' : 'ungroupedusersoptional') : '',
  };
}
