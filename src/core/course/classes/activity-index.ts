import { Directive } from '@angular/core';

import { CoreCourseResourceIndexBaseComponent } from './resource-index';

/** The frame of activities that keep work on the device until it can be sent. */
@Directive()
export abstract class CoreCourseActivityIndexBaseComponent<
  Instance extends { name?: string } = any,
> extends CoreCourseResourceIndexBaseComponent<Instance> {
  /** The activity has work that has not been sent yet. */
  hasOffline = false;
  syncIcon = 'spinner';
  /** The type's name in the user's language. */
  moduleName = '';

  /** Sends the offline work. It resolves with whether something changed on the site, and with what the user should know. */
  protected async synchronise(): Promise<{ updated: boolean; warnings?: string[] }> {
    return { updated: false };
  }
}
