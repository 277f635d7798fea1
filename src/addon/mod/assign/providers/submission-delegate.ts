import { Injectable, type Injector } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginData,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../server';
import { submissionHandlers } from '../submission/handlers';

/** What stands in the form in which a submission is edited, by the names of its fields. */
export type AddonModAssignInputData = Record<string, any>;

/** What the component of a submission plugin gets, as inputs of these names. */
export interface AddonModAssignSubmissionPluginData {
  assign: AddonModAssignAssignRecord;
  submission?: AddonModAssignSubmissionRecord;
  plugin: AddonModAssignPluginRecord;
  /** The assignment's settings of this plugin. */
  configs: Record<string, string>;
  edit: boolean;
  /** What is edited may be kept and sent later. */
  allowOffline: boolean;
  /** What stood in the fields of the form another time and was not saved, and the list of files that it keeps. */
  typed?: AddonModAssignInputData;
  files?: CoreAttachment[];
}

/** An edit that a plugin is asked about. */
type Edit = [
  assign: AddonModAssignAssignRecord,
  submission: AddonModAssignSubmissionRecord,
  plugin: AddonModAssignPluginRecord,
  inputData: AddonModAssignInputData,
];

/** One kind of content that assignments accept. */
export interface AddonModAssignSubmissionHandler extends CoreDelegateHandler {
  /** As the server names it. */
  type: string;
  /** Shows the content, and edits it when `edit` is set. Without one its text and files are shown. */
  getComponent?(injector: Injector, plugin: AddonModAssignPluginRecord, edit: boolean): unknown;
  isEditSupported?(): boolean;
  /** How many bytes saving will send. */
  getSizeForEdit?(...edit: Edit): number | Promise<number>;
  hasDataChanged?(...edit: Edit): boolean | Promise<boolean>;
  /** The edit is over. */
  clearTmpData?(...edit: Edit): void | Promise<void>;
  /**
   * Adds what is to be sent. A field may hold a list of attachments: it is stored with the work, and the server gets the
   * id of the area that the files were sent to.
   */
  prepareSubmissionData?(...args: [...Edit, AddonModAssignPluginData, offline: boolean]): void | Promise<void>;
  isEmpty?(assign: AddonModAssignAssignRecord, plugin: AddonModAssignPluginRecord): boolean;
  /** Adds what carries the content of the previous attempt into a new one. */
  copyPreviousAttemptData?(
    assign: AddonModAssignAssignRecord,
    plugin: AddonModAssignPluginRecord,
    pluginData: AddonModAssignPluginData,
  ): void | Promise<void>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    AddonModAssignSubmissionDelegate: AddonModAssignSubmissionHandler;
  }
}

/** Knows the submission plugins. What nobody serves has nothing to add. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignSubmissionDelegate extends CoreDelegate<AddonModAssignSubmissionHandler> {
  protected override readonly handlerKey = 'type';

  constructor() {
    super('AddonModAssignSubmissionDelegate');
    submissionHandlers().forEach((handler) => this.registerHandler(handler));
  }

  async getComponentForPlugin(injector: Injector, plugin: AddonModAssignPluginRecord, edit = false): Promise<unknown> {
    return (await this.find(plugin))?.getComponent?.(injector, plugin, edit);
  }

  isPluginSupported(type: string): boolean {
    return !!this.getEnabledHandler(type);
  }

  isPluginSupportedForEdit(type: string): boolean {
    return !!this.getEnabledHandler(type)?.isEditSupported?.();
  }

  async getPluginSizeForEdit(...edit: Edit): Promise<number> {
    return (await this.find(edit[2]))?.getSizeForEdit?.(...edit) ?? 0;
  }

  async hasPluginDataChanged(...edit: Edit): Promise<boolean> {
    return (await this.find(edit[2]))?.hasDataChanged?.(...edit) ?? false;
  }

  async clearPluginTmpData(...edit: Edit): Promise<void> {
    await (await this.find(edit[2]))?.clearTmpData?.(...edit);
  }

  async preparePluginSubmissionData(
    ...args: [...Edit, pluginData: AddonModAssignPluginData, offline: boolean]
  ): Promise<void> {
    await (await this.find(args[2]))?.prepareSubmissionData?.(...args);
  }

  isPluginEmpty(assign: AddonModAssignAssignRecord, plugin: AddonModAssignPluginRecord): boolean {
    return this.getEnabledHandler(plugin.type)?.isEmpty?.(assign, plugin) ?? true;
  }

  async copyPluginPreviousAttemptData(
    assign: AddonModAssignAssignRecord,
    plugin: AddonModAssignPluginRecord,
    pluginData: AddonModAssignPluginData,
  ): Promise<void> {
    await (await this.find(plugin))?.copyPreviousAttemptData?.(assign, plugin, pluginData);
  }

  private async find({ type }: AddonModAssignPluginRecord): Promise<AddonModAssignSubmissionHandler | undefined> {
    await this.handlersLoaded();

    return this.getEnabledHandler(type);
  }
}
