import { Directive, Input, inject } from '@angular/core';

import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { CoreSitePluginsCallWSOnClickBaseDirective } from './call-ws-on-click-base';

/**
 * Calls a web service that does something, when its element is tapped:
 *
 *     <button core-site-plugins-call-ws name="local_lab_book" [params]="{ seat: 4 }" refreshOnSuccess="true">Book</button>
 */
@Directive({ selector: '[core-site-plugins-call-ws]' })
export class CoreSitePluginsCallWSDirective extends CoreSitePluginsCallWSOnClickBaseDirective {
  /** The user is told that it was done. Without a text of its own in a general way. */
  @Input() successMessage?: string;
  @Input() goBackOnSuccess?: unknown;
  /** Reads anew what the plugin shows. */
  @Input() refreshOnSuccess?: unknown;

  // A stored "done" would stand for something that was never sent.
  protected override readonly takesStored = false;
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly utils = inject(CoreUtilsProvider);

  protected override async wsCallSuccess(_answer: any): Promise<void> {
    if (this.successMessage !== undefined) {
      const text = this.successMessage || this.translate.instant('core.success');
      this.domUtils.showToast(text, false, undefined, '', false);
    }
    if (this.parentContent) {
      // What was filled in is with the site now.
      this.parentContent.isEdited = false;
    }
    if (this.utils.isTrueOrOne(this.goBackOnSuccess)) {
      await this.nav?.pop();
    } else if (this.utils.isTrueOrOne(this.refreshOnSuccess)) {
      await this.parentContent?.refreshContent(true);
    }
  }
}
