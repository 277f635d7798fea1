/*
 * Shows a button that opens an external tool in a window of its own, together with the activity's
 * description if the record asks for it. The loader in content reads that record through
 * AddonModLtiProvider, and the template gets at it by way of lti. A tap goes to launch, which
 * requests a new address each time instead of taking one from the loaded record.
 */
import { Component, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSiteBrowser } from '@providers/site-browser';

import { AddonModLtiProvider } from '../../providers/lti';
import type { AddonModLtiRecord } from '../../server';

/** The way into a tool of others. */
@Component({
  selector: 'addon-mod-lti-index',
  imports: [CoreComponentsModule, CoreCourseComponentsModule, CorePipesModule],
  template: `<core-course-index [index]="this" [showDescription]="!!+(lti?.showdescriptionlaunch ?? 0)">
    <div class="core-action">
      @if (!isOnline) {
        <p class="core-hint">{{ 'addon.mod_lti.needsconnection' | translate }}</p>
      }
      <button type="button" class="core-button" (click)="launch()">
        <core-icon name="link" />{{ 'addon.mod_lti.launchactivity' | translate }}
      </button>
    </div>
  </core-course-index>`,
})
export class AddonModLtiIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModLtiRecord> {
  readonly component = AddonModLtiProvider.COMPONENT;

  private readonly browser = inject(CoreSiteBrowser);
  private readonly tools = inject(AddonModLtiProvider);
  /**
   * Set before the first await in launch, so the second click of a double click already finds it
   * true.
   */
  private isLaunching = false;

  readonly content = new CoreLoader<AddonModLtiRecord>({
    fetch: ({ siteId, preSets }) => this.tools.getLti(this.module.id, siteId, preSets),
    invalidate: (siteId) => this.tools.invalidateLti(this.module.id, siteId),
    onShown: (record) => {
      // An empty or missing intro keeps the description that was there before.
      this.description = record.intro || this.description;
      this.dataRetrieved.emit(record);
    },
    errorMessage: 'core.course.erroropenmodule',
  });

  /**
   * Without a record the template reads the flag as 0 and leaves the description out; true and 1
   * both show it.
   */
  get lti(): AddonModLtiRecord | undefined {
    return this.content.value;
  }

  /** Opens the tool. A second tap while it opens doesn't count. */
  async launch(): Promise<void> {
    if (!this.isOnline) {
      this.domUtils.showErrorModal('addon.mod_lti.needsconnection', true);
    } else if (!this.isLaunching) {
      this.isLaunching = true;
      try {
        // Not awaited here, because openInApp is given the promise itself.
        const url = this.tools.getLaunchUrl(this.module.id, this.siteId);
        await this.browser.openInApp(url);
        // The window is there before its address, and knows nothing of a failure.
        await url;
      } catch (error) {
        this.domUtils.showErrorModalDefault(error, 'addon.mod_lti.errorlaunch', true);
      } finally {
        // Runs after a failure too, so that the next tap can try again.
        this.isLaunching = false;
      }
    }
  }
}
