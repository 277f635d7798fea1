import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreNavController } from '@providers/nav/nav-controller';

import type { CoreSitePluginsPluginContentComponent } from '../components/plugin-content/plugin-content';

export interface CoreSitePluginsNewContent {
  component?: string;
  method?: string;
  args: Record<string, unknown>;
  title?: string;
  /** True stands for the data of the content that is shown. */
  jsData?: unknown;
  preSets?: CoreSiteWSPreSets;
}

/** Shows other content of a plugin, on a page of its own or in place of what is shown. What is left out stays the same. */
export async function openContent(
  { component, method, args, title, jsData, preSets }: CoreSitePluginsNewContent,
  isSamePage: boolean,
  parent: CoreSitePluginsPluginContentComponent | null,
  nav: CoreNavController | null,
): Promise<void> {
  if (isSamePage) {
    parent?.updateContent(args, component, method, jsData);
  } else {
    await nav?.push('CoreSitePluginsPluginPage', {
      title: title || parent?.pageTitle,
      component: component || parent?.component,
      method: method || parent?.method,
      args,
      initResult: parent?.initResult,
      jsData: jsData === true && parent ? parent.data : jsData,
      preSets,
    });
  }
}
