import { Injectable, inject } from '@angular/core';

import { CoreTimeUtilsProvider } from '@providers/utils/time';
import { CoreTranslateProvider } from '@providers/translate';

import { pluginConfig } from '../classes/plugin-config';
import { timeBetween } from '../classes/time-left';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignConfigRecord,
  AddonModAssignPluginData,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
  AddonModAssignSubmissionStatusRecord,
} from '../server';
import { type AddonModAssignInputData, AddonModAssignSubmissionDelegate } from './submission-delegate';

/** How a state is shown: in words, and with the colour of its chip. */
export interface AddonModAssignState {
  text: string;
  color: string;
}

/** Of the plugins that the application brings along, for the time before the site names them. */
const PLUGIN_NAMES: Record<string, string | undefined> = {
  comments: 'core.comments.comments',
  file: 'addon.mod_assign.pluginfile',
  onlinetext: 'addon.mod_assign.pluginonlinetext',
};

/** In seconds: by then somebody has to act. */
const SOON = 2 * 24 * 3600;

/** Does for a whole submission what each plugin does for its part, and says in words how things are. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignHelperProvider {
  private readonly delegate = inject(AddonModAssignSubmissionDelegate);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  getPluginConfig(
    assign: AddonModAssignAssignRecord,
    subtype: AddonModAssignConfigRecord['subtype'],
    type: string,
  ): Record<string, string> {
    return pluginConfig(assign, subtype, type);
  }

  async hasSubmissionDataChanged(
    assign: AddonModAssignAssignRecord,
    submission: AddonModAssignSubmissionRecord,
    inputData: AddonModAssignInputData,
  ): Promise<boolean> {
    const answers = await Promise.all(
      submission.plugins.map((plugin) => this.delegate.hasPluginDataChanged(assign, submission, plugin, inputData)),
    );

    return answers.includes(true);
  }

  /** In bytes. */
  async getSubmissionSizeForEdit(
    assign: AddonModAssignAssignRecord,
    submission: AddonModAssignSubmissionRecord,
    inputData: AddonModAssignInputData,
  ): Promise<number> {
    const sizes = await Promise.all(
      submission.plugins.map((plugin) => this.delegate.getPluginSizeForEdit(assign, submission, plugin, inputData)),
    );

    return sizes.includes(-1) ? -1 : sizes.reduce((sum, size) => sum + size, 0);
  }

  async clearSubmissionPluginTmpData(
    assign: AddonModAssignAssignRecord,
    submission: AddonModAssignSubmissionRecord,
    inputData: AddonModAssignInputData,
  ): Promise<void> {
    await Promise.all(
      submission.plugins.map((plugin) => this.delegate.clearPluginTmpData(assign, submission, plugin, inputData)),
    );
  }

  /** @param offline It is only kept on the device for now. */
  async prepareSubmissionData(
    assign: AddonModAssignAssignRecord,
    submission: AddonModAssignSubmissionRecord,
    inputData: AddonModAssignInputData,
    offline: boolean,
  ): Promise<AddonModAssignPluginData> {
    const pluginData: AddonModAssignPluginData = {};
    for (const plugin of submission.plugins) {
      await this.delegate.preparePluginSubmissionData(assign, submission, plugin, inputData, pluginData, offline);
    }

    return pluginData;
  }

  /**
   * What the user may edit. Before anything is handed in or graded a site may have no record of it: then the assignment's
   * settings name the parts. Where something was written that the site doesn't give, empty fields would take its place.
   */
  getPluginsToEdit(
    assign: AddonModAssignAssignRecord,
    record?: { plugins?: AddonModAssignPluginRecord[]; status?: string },
    kind: AddonModAssignConfigRecord['subtype'] = 'assignsubmission',
  ): AddonModAssignPluginRecord[] {
    if (record?.plugins?.length || ['draft', 'submitted'].includes(record?.status ?? '')) {
      return record?.plugins ?? [];
    }
    const settings = (assign.configs ?? []).filter(({ subtype }) => subtype === kind);

    return [...new Set(settings.map(({ plugin }) => plugin))]
      .filter((type) => pluginConfig(assign, kind, type)['enabled'] !== '0')
      .map((type) => ({ type, name: PLUGIN_NAMES[type] ? this.translate.instant(PLUGIN_NAMES[type]) : type }));
  }

  /** What a grader may edit. Nothing where the site has something and doesn't say what: it would be replaced unseen. */
  getFeedbackToEdit(
    assign: AddonModAssignAssignRecord,
    { feedback, grading }: AddonModAssignSubmissionStatusRecord,
  ): AddonModAssignPluginRecord[] | undefined {
    const plugins = this.getPluginsToEdit(assign, feedback, 'assignfeedback');
    const isUnknown = !!grading?.timemodified && !feedback?.plugins;

    return isUnknown && plugins.length ? undefined : plugins;
  }

  /** The names of those plugins of a submission that can't be edited here. */
  async getUnsupportedEditPlugins(plugins: AddonModAssignPluginRecord[]): Promise<string[]> {
    await this.delegate.handlersLoaded();

    return plugins.filter(({ type }) => !this.delegate.isPluginSupportedForEdit(type)).map(({ name }) => name);
  }

  async isPreviousAttemptEmpty(
    assign: AddonModAssignAssignRecord,
    previous?: AddonModAssignSubmissionRecord,
  ): Promise<boolean> {
    await this.delegate.handlersLoaded();

    return (previous?.plugins ?? []).every((plugin) => this.delegate.isPluginEmpty(assign, plugin));
  }

  /** What a new attempt begins with that goes on from the previous one. */
  async copyPreviousAttempt(
    assign: AddonModAssignAssignRecord,
    previous: AddonModAssignSubmissionRecord,
  ): Promise<AddonModAssignPluginData> {
    const pluginData: AddonModAssignPluginData = {};
    for (const plugin of previous.plugins) {
      await this.delegate.copyPluginPreviousAttemptData(assign, plugin, pluginData);
    }

    return pluginData;
  }

  describeSubmissionStatus(status: string | undefined): AddonModAssignState {
    return {
      text: this.translate.instant(`addon.mod_assign.submissionstatus_${status || 'new'}`),
      color: '',
    };
  }

  /** @param isDue The viewer has to grade it, perhaps once more. */
  describeGradingStatus(status: string | undefined, isDue = false): { key: string; color: string } {
    if (!status) {
      return { key: '', color: '' };
    }
    const isDone = !isDue && (status === 'graded' || status === 'released');
    const isWorkflow = status !== 'graded' && status !== 'notgraded';

    return {
      key:
        isDue && status === 'graded'
          ? 'addon.mod_assign.changedsincegraded'
          : `addon.mod_assign.${isWorkflow ? 'markingworkflowstate' : ''}${status}`,
      color: isDone ? 'good' : isDue ? 'due' : '',
    };
  }

  /**
   * How much time is left until the due date, or how the submission stands to it. What nobody can hand in is never overdue.
   *
   * @param submitted When it was handed in, in seconds; 0 for not yet.
   * @param now At the site, in seconds.
   */
  describeTimeRemaining(
    { submissionsenabled }: AddonModAssignAssignRecord,
    duedate: number,
    submitted: number,
    now: number,
  ): { text: string; class: string } {
    if (!duedate || (submissionsenabled === false && duedate < now)) {
      return { text: '', class: '' };
    }
    const end = submitted || now;
    const left = timeBetween(end, duedate);
    const $a = this.time.formatTime(left);
    if (submitted) {
      return left >= 0
        ? { text: this.translate.instant('addon.mod_assign.submittedearly', { $a }), class: 'earlysubmission' }
        : { text: this.translate.instant('addon.mod_assign.submittedlate', { $a }), class: 'latesubmission' };
    }

    return left >= 0
      ? { text: $a, class: left < SOON ? 'soon' : '' }
      : { text: this.translate.instant('addon.mod_assign.overdue', { $a }), class: 'overdue' };
  }
}
