import { Directive, Input, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { CoreSitePluginsCallWSOnClickBaseDirective } from './call-ws-on-click-base';
import { openContent } from './open-content';

/** Calls a web service when its element is tapped, and shows other content of the plugin with its answer. */
@Directive({ selector: '[core-site-plugins-call-ws-new-content]' })
export class CoreSitePluginsCallWSNewContentDirective extends CoreSitePluginsCallWSOnClickBaseDirective {
  /** Of the new content, like the next ones. What is left out is that of the content which is shown. */
  @Input() component?: string;
  @Input() method?: string;
  @Input() args?: Record<string, unknown>;
  @Input() title?: string;
  /** In place of what is shown. */
  @Input() samePage?: unknown;
  /** Names of data of the content that become arguments too. */
  @Input() useOtherData?: string | string[];
  @Input() jsData?: unknown;
  @Input() newContentPreSets?: CoreSiteWSPreSets;

  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly utils = inject(CoreUtilsProvider);

  protected override async wsCallSuccess(answer: any): Promise<void> {
    const { component, method, title, jsData, newContentPreSets: preSets, parentContent } = this;
    const args = {
      ...this.sitePlugins.loadOtherDataInArgs(this.args, parentContent?.otherData, this.useOtherData),
      ...answer,
    };
    await openContent(
      { component, method, args, title, jsData, preSets },
      this.utils.isTrueOrOne(this.samePage),
      parentContent,
      this.nav,
    );
  }
}
