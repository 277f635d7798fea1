import { Injectable, type Injector, inject } from '@angular/core';
import { Subject } from 'rxjs';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

import { feedbackHandlers } from '../feedback/handlers';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginData,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../server';
import type { AddonModAssignInputData } from './submission-delegate';

/** What the component of a feedback plugin gets, as inputs of these names. */
export interface AddonModAssignFeedbackPluginData {
  assign: AddonModAssignAssignRecord;
  submission?: AddonModAssignSubmissionRecord;
  plugin: AddonModAssignPluginRecord;
  /** Whose submission it is. */
  userId: number;
  /** The assignment's settings of this plugin. */
  configs: Record<string, string>;
  canEdit: boolean;
  edit: boolean;
}

/** One kind of feedback. */
export interface AddonModAssignFeedbackHandler extends CoreDelegateHandler {
  /** As the server names it. */
  type: string;
  /** Shows the feedback, and edits it when `edit` is set. Without one its text and files are shown. */
  getComponent?(injector: Injector, plugin: AddonModAssignPluginRecord): unknown;
  /** Whether the form holds something else than the feedback that it began with. */
  hasDataChanged?(
    assign: AddonModAssignAssignRecord,
    submission: AddonModAssignSubmissionRecord | undefined,
    plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
    userId: number,
  ): boolean | Promise<boolean>;
  /** Adds what is to be sent of what stood in the form. */
  prepareFeedbackData?(inputData: AddonModAssignInputData, pluginData: AddonModAssignPluginData): void;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    AddonModAssignFeedbackDelegate: AddonModAssignFeedbackHandler;
  }
}

/** What was edited and is not saved with the grade yet, by the types of the plugins. */
export type AddonModAssignFeedbackDrafts = Record<string, AddonModAssignInputData>;

/** Knows the feedback plugins, and keeps what is edited until it is saved with the grade. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignFeedbackDelegate extends CoreDelegate<AddonModAssignFeedbackHandler> {
  protected override readonly handlerKey = 'type';

  /** Something was edited, or is no longer a draft. */
  readonly draftsChanged = new Subject<void>();
  private readonly drafts = new Map<string, AddonModAssignFeedbackDrafts>();
  private readonly navigator = inject(CoreNavigatorProvider);

  constructor() {
    super('AddonModAssignFeedbackDelegate');
    feedbackHandlers().forEach((handler) => this.registerHandler(handler));
  }

  async getComponentForPlugin(injector: Injector, plugin: AddonModAssignPluginRecord): Promise<unknown> {
    await this.handlersLoaded();

    return this.getEnabledHandler(plugin.type)?.getComponent?.(injector, plugin);
  }

  isPluginSupported(type: string): boolean {
    return !!this.getEnabledHandler(type);
  }

  async hasPluginDataChanged(
    ...args: Parameters<NonNullable<AddonModAssignFeedbackHandler['hasDataChanged']>>
  ): Promise<boolean> {
    await this.handlersLoaded();

    return (await this.getEnabledHandler(args[2].type)?.hasDataChanged?.(...args)) ?? false;
  }

  getDrafts(
    { id }: AddonModAssignAssignRecord,
    userId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): AddonModAssignFeedbackDrafts {
    return this.drafts.get(`${siteId} ${id} ${userId}`) ?? {};
  }

  /** @param drafts Nothing once they are saved or given up. */
  setDrafts(
    { id }: AddonModAssignAssignRecord,
    userId: number,
    drafts: AddonModAssignFeedbackDrafts = {},
    siteId = this.sites.getCurrentSiteId(),
  ): void {
    this.drafts.set(`${siteId} ${id} ${userId}`, drafts);
    this.draftsChanged.next();
  }

  /** Lets a grader edit what a plugin gives back. It is saved with the grade. */
  async editFeedback(
    { assign, submission, plugin, userId }: Omit<AddonModAssignFeedbackPluginData, 'configs' | 'canEdit' | 'edit'>,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const { [plugin.type]: before, ...others } = this.getDrafts(assign, userId, siteId);
    // What a colleague says from now on is not what the user has read.
    this.setDrafts(assign, userId, { ...others, [plugin.type]: { ...before } }, siteId);
    const { data } = await this.navigator.openModal('AddonModAssignEditFeedbackModalPage', {
      assign,
      submission,
      plugin,
      userId,
    });
    // Fields that could not be shown have nothing to say.
    const draft = data && this.prepareFeedbackData({ [plugin.type]: data }) ? data : before;
    this.setDrafts(assign, userId, { ...others, ...(draft && { [plugin.type]: draft }) }, siteId);
  }

  /** What the drafts have to say to the server; nothing when there are none. */
  prepareFeedbackData(drafts: AddonModAssignFeedbackDrafts): AddonModAssignPluginData | undefined {
    const pluginData: AddonModAssignPluginData = {};
    for (const [type, inputData] of Object.entries(drafts)) {
      this.getEnabledHandler(type)?.prepareFeedbackData?.(inputData, pluginData);
    }

    return Object.keys(pluginData).length ? pluginData : undefined;
  }
}
