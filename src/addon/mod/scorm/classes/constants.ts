import type { CoreSiteEvent } from '@classes/events';

/** What the events of a package that is being played carry. */
export interface AddonModScormEventData {
  scormId: number;
  scoId: number;
  attempt: number;
}

// The words of `cmi.core.lesson_mode`.
export const MODENORMAL = 'normal';
export const MODEBROWSE = 'browse';
export const MODEREVIEW = 'review';

export const UPDATE_TOC_EVENT = 'addon_mod_scorm_update_toc' as CoreSiteEvent<AddonModScormEventData>;
export const LAUNCH_NEXT_SCO_EVENT = 'addon_mod_scorm_launch_next_sco' as CoreSiteEvent<AddonModScormEventData>;
export const LAUNCH_PREV_SCO_EVENT = 'addon_mod_scorm_launch_prev_sco' as CoreSiteEvent<AddonModScormEventData>;
export const GO_OFFLINE_EVENT = 'addon_mod_scorm_go_offline' as CoreSiteEvent<AddonModScormEventData>;
