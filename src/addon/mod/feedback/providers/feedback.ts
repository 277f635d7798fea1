/*
 * Reads a feedback form and its reports from a site's web services, and drops cached answers
 * again. Each read finds the site first, then passes the arguments and the caller's cache presets
 * on unchanged, so the caller decides how fresh an answer must be. Invalidating the form takes the
 * reports along with it, while the reports can be dropped alone when only the given answers have
 * changed.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type {
  AddonModFeedbackAnalysis,
  AddonModFeedbackAttemptRecord,
  AddonModFeedbackContent,
  AddonModFeedbackNonRespondentRecord,
} from '../server';

@Injectable({ providedIn: 'root' })
export class AddonModFeedbackProvider {
  static readonly COMPONENT = 'AddonModFeedback';
  /**
   * Nothing in this class applies it: the paged reads take `from` and `count` from the caller as
   * they are.
   */
  static readonly PER_PAGE = 30;
  /** A form has closed in which something was answered. */
  static readonly FORM_SUBMITTED = 'addon_mod_feedback_form_submitted' as CoreSiteEvent<{
    feedbackId: number;
    tab: 'analysis' | 'overview';
    offline: boolean;
  }>;

  private readonly sites = inject(CoreSitesProvider);

  async getFeedback(cmid: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModFeedbackContent> {
    return (await this.sites.getSite(siteId)).read(
      'mod_feedback_get_feedback',
      { cmid },
      // Whether it is open depends on the hour.
      preSets,
    );
  }

  async getAnalysis(
    cmid: number,
    groupid: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModFeedbackAnalysis> {
    return (await this.sites.getSite(siteId)).read('mod_feedback_get_analysis', { cmid, groupid }, preSets);
  }

  async getResponses(
    cmid: number,
    groupid: number,
    anonymous: boolean,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ attempts: AddonModFeedbackAttemptRecord[]; total: number }> {
    return (await this.sites.getSite(siteId)).read(
      'mod_feedback_get_responses',
      { cmid, groupid, anonymous, from, count },
      preSets,
    );
  }

  async getNonRespondents(
    cmid: number,
    groupid: number,
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ users: AddonModFeedbackNonRespondentRecord[]; total: number }> {
    return (await this.sites.getSite(siteId)).read(
      'mod_feedback_get_non_respondents',
      { cmid, groupid, from, count },
      preSets,
    );
  }

  /**
   * The default site is fixed when the call starts, so the form and the reports are dropped for
   * the same site even if the user switches while `getSite` is pending.
   */
  async invalidateFeedback(cmid: number, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const site = await this.sites.getSite(siteId);
    // Both run at once, and the promise rejects if either of them fails.
    await Promise.all([site.invalidate('mod_feedback_get_feedback', { cmid }), this.invalidateReports(cmid, siteId)]);
  }

  /** What others have answered. */
  async invalidateReports(cmid: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    // Named by activity alone: no group, range or anonymity is given here, although the reads send
    // them.
    await Promise.all([
      site.invalidate('mod_feedback_get_analysis', { cmid }),
      site.invalidate('mod_feedback_get_responses', { cmid }),
      site.invalidate('mod_feedback_get_non_respondents', { cmid }),
    ]);
  }
}
