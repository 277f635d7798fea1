/**
 * A badge, as it was issued to one user. Texts are plain, and times in seconds. What is missing, empty or 0 isn't there.
 */
export interface AddonBadgesIssuedBadgeRecord {
  /** Tells this issue from all others. */
  uniquehash: string;
  name: string;
  /** Address of the picture. */
  badgeurl?: string;
  dateissued: number;
  /** Without it the badge never expires. */
  dateexpire?: number;
  issuername?: string;
  issuercontact?: string;
  version?: string;
  language?: string;
  description?: string;
  imageauthorname?: string;
  imageauthoremail?: string;
  imageauthorurl?: string;
  imagecaption?: string;
  /** Somebody else who stands for the badge. */
  endorsement?: {
    issuername?: string;
    issueremail?: string;
    issuerurl?: string;
    dateissued?: number;
    claimid?: string;
    claimcomment?: string;
  };
  relatedbadges?: { name: string }[];
  /** Skills of other organisations that the badge stands for. */
  alignment?: { targetname: string; targeturl: string }[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** `courseid` 0: the badges of the site. The newest first. */
    core_badges_get_user_badges: {
      params: { userid: number; courseid: number };
      answer: { badges: AddonBadgesIssuedBadgeRecord[] };
    };
  }
}
