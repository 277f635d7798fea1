import { Component, EventEmitter, Input, type OnInit, Output, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreContentLinksAction, CoreContentLinksDelegate } from '@providers/content-links/delegate';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonNotificationsNotificationRecord } from '../../server';

/** The buttons that open what a notification is about. */
@Component({
  selector: 'addon-notifications-actions',
  imports: [CoreComponentsModule, CorePipesModule],
  templateUrl: 'actions.html',
  styleUrl: 'actions.scss',
})
export class AddonNotificationsActionsComponent implements OnInit {
  @Input() contextUrl?: string;
  @Input() courseId?: number;
  @Input() data?: AddonNotificationsNotificationRecord['customdata'];

  /** The user goes to what it is about. */
  @Output() readonly opened = new EventEmitter<void>();

  private readonly contentLinks = inject(CoreContentLinksDelegate);
  private readonly nav = inject(CoreNavController);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();

  actions: CoreContentLinksAction[] = [];

  async ngOnInit(): Promise<void> {
    // Whoever has caused the notification may have had a say in its addresses.
    const addresses = [this.data?.appurl, this.contextUrl].filter((url) => /^https?:/i.test(url ?? '')) as string[];

    try {
      this.actions = await this.findActions(addresses);
    } catch {
      // The rest of the notification can still be read.
    }
  }

  run({ action }: CoreContentLinksAction): void {
    this.opened.emit();
    void action(this.site!.getId(), this.nav);
  }

  /** The first address that the application knows counts; the browser opens what it doesn't know. */
  private async findActions(addresses: string[]): Promise<CoreContentLinksAction[]> {
    for (const url of addresses) {
      const actions = await this.contentLinks.getActionsFor(url, this.courseId, undefined, this.data);
      if (actions.length) {
        return actions;
      }
    }
    const [url] = addresses;

    return url
      ? [
          {
            message: 'core.view',
            icon: 'eye',
            action: () => this.site!.openInBrowserWithAutoLogin(url),
          },
        ]
      : [];
  }
}
