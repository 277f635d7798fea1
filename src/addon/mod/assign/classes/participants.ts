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

/** Counts the very entries that the list shows, so that both say the same. */
export function summarise(
  participants: AddonModAssignParticipantRecord[],
  { teamsubmission, preventsubmissionnotingroup }: AddonModAssignAssignRecord,
): AddonModAssignGradingSummaryRecord {
  const count = (isMeant: (entry: AddonModAssignParticipantRecord) => boolean): number =>
    participants.filter(isMeant).length;
  const isAlone = participants.some(({ groupids }) => groupids.length !== 1);
  const teams = new Set(participants.map(({ groupname }) => groupname));

  return {
    participantcount: teamsubmission ? teams.size : participants.length,
    submissionsenabled: true,
    submissiondraftscount: count(({ status }) => status === 'draft'),
    submissionssubmittedcount: count(({ status }) => status === 'submitted'),
    submissionsneedgradingcount: count(({ needsgrading }) => needsgrading),
    warnofungroupedusers:
      teamsubmission && isAlone ? (preventsubmissionnotingroup ? 'ungroupedusers' : 'ungroupedusersoptional') : '',
  };
}
