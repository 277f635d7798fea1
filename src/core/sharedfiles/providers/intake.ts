import { Injectable, inject } from '@angular/core';
import { Subject } from 'rxjs';

import { receiveSharedFiles } from '@platform/launches';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreSharedFilesProvider } from './sharedfiles';

const CHOICE = 'CoreSharedFilesChooseSitePage';
const NOTICE_MS = 8000;

/** Asks the user for which account a file is that another program has shared into the application. */
@Injectable({ providedIn: 'root' })
export class CoreSharedFilesIntake {
  /** There are more files while the user is being asked. */
  readonly arrived = new Subject<void>();

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreSharedFilesIntake');
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sharedFiles = inject(CoreSharedFilesProvider);
  private readonly sites = inject(CoreSitesProvider);
  /** Paths of files that the user has been asked about since the start. */
  private readonly asked = new Set<string>();
  private isAsking = false;

  watch(): void {
    receiveSharedFiles((problem) => {
      if (problem) {
        this.domUtils.showErrorModal(
          problem === 'space' ? 'core.sharedfiles.errornospace' : 'core.sharedfiles.errorreceive',
          true,
        );
      }
      void this.ask();
    });
    // Who had no account when the file came may have one now.
    this.events.on(CoreEventsProvider.LOGIN, () => void this.ask());
    void this.ask();
  }

  private async ask(): Promise<void> {
    if (this.isAsking) {
      return;
    }
    this.isAsking = true;
    try {
      const isNew = (await this.sharedFiles.getInbox()).some(({ fullPath }) => !this.asked.has(fullPath));
      if (isNew && !(await this.sites.getSitesIds()).length) {
        this.domUtils.showToast('core.sharedfiles.needsaccount', true, NOTICE_MS, '', false);
      } else if (isNew) {
        await this.firstScreen();
        (await this.sharedFiles.getInbox()).forEach(({ fullPath }) => this.asked.add(fullPath));
        if (this.navigator.getRootPage()?.name === CHOICE) {
          this.arrived.next();
        } else {
          await this.navigator.getRoot().push(CHOICE);
        }
      }
    } catch (error) {
      this.logger.warn('Shared files could not be looked at', error);
    } finally {
      this.isAsking = false;
    }
  }

  /** The start and each login put another page in place of all that are open. */
  private async firstScreen(): Promise<void> {
    const isThere = (): boolean => {
      const name = this.navigator.getRootPage()?.name ?? '';

      return this.sites.isLoggedIn() ? !!name && !name.startsWith('CoreLogin') : name === 'CoreLoginSitesPage';
    };
    if (!isThere()) {
      await new Promise<void>((resolve) => {
        const subscription = this.navigator.changes.subscribe(() => {
          if (isThere()) {
            subscription.unsubscribe();
            resolve();
          }
        });
      });
    }
  }
}
