import { Directive } from '@angular/core';

import { CoreSitePluginsCallWSBaseDirective } from './call-ws-base';

/** Calls a web service once its element is there, such as one that notes what the user has seen. */
@Directive({ selector: '[core-site-plugins-call-ws-on-load]' })
export class CoreSitePluginsCallWSOnLoadDirective extends CoreSitePluginsCallWSBaseDirective {
  override ngOnInit(): void {
    super.ngOnInit();
    void this.callWS().catch(() => undefined);
  }
}
