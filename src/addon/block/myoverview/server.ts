/** The `config` of a course overview block. */
export interface AddonBlockMyOverviewConfig {
  /** Groups that the site doesn't want to offer, by their names in the filter. */
  hiddengroups?: string[];
  /** Groups of the site's own, offered after those by date. */
  groups?: { name: string; courseids: number[] }[];
}
