import { Directive, ElementRef, HostListener, Input, type OnInit, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { CoreSitePluginsPluginContentComponent } from '../components/plugin-content/plugin-content';
import { CoreSitePluginsProvider } from '../providers/siteplugins';
import { makeClickable } from './clickable';
import { formData } from './form-data';
import { openContent } from './open-content';

/**
 * Shows other content of the plugin when its element is tapped:
 *
 *     <ion-item button core-site-plugins-new-content method="bench" [args]="{ bench: 2 }" title="Bench 2">…</ion-item>
 */
@Directive({ selector: '[core-site-plugins-new-content]' })
export class CoreSitePluginsNewContentDirective implements OnInit {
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
  @Input() preSets?: CoreSiteWSPreSets;
  /** Name of a form whose fields become arguments too. */
  @Input() form?: string;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly parentContent = inject(CoreSitePluginsPluginContentComponent, { optional: true });
  private readonly sitePlugins = inject(CoreSitePluginsProvider);
  private readonly utils = inject(CoreUtilsProvider);

  ngOnInit(): void {
    makeClickable(this.element);
  }

  @HostListener('click', ['$event'])
  async clicked(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    const { component, method, title, jsData, preSets, parentContent } = this;
    const args = {
      ...this.sitePlugins.loadOtherDataInArgs(this.args, parentContent?.otherData, this.useOtherData),
      ...formData(this.domUtils, this.element, this.form),
    };
    await openContent(
      { component, method, args, title, jsData, preSets },
      this.utils.isTrueOrOne(this.samePage),
      parentContent,
      this.nav,
    );
  }
}
