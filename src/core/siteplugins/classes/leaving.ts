import { inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

/** How long a plugin may think about whether its page can be left, in milliseconds. */
const PATIENCE = 3000;
const DIALOGS = 'ion-alert, ion-action-sheet, ion-modal, ion-popover';
const FAULTS = [EvalError, RangeError, ReferenceError, SyntaxError, TypeError];

/** Asks the script of a plugin whether its page can be left, and keeps nobody there because of a fault in it. */
export class CoreSitePluginsLeaving {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async ask(question: () => unknown): Promise<boolean> {
    const answer = question();
    // The promise of an async function is the browser's own, which the framework's class doesn't know.
    if (typeof (answer as Promise<unknown> | undefined)?.then !== 'function') {
      return answer !== false;
    }
    const decision = Promise.resolve(answer).then(
      (value) => value !== false,
      (error) => FAULTS.some((fault) => error instanceof fault),
    );

    return Promise.race([decision, this.offerWayOut(decision)]);
  }

  /** The user may take as long as they like for a dialog of the plugin. */
  private async offerWayOut(decision: Promise<boolean>): Promise<boolean> {
    let isDecided = false;
    void decision.then(() => (isDecided = true));
    do {
      await new Promise((resolve) => setTimeout(resolve, PATIENCE));
    } while (!isDecided && document.querySelector(DIALOGS));

    return (
      isDecided ||
      this.domUtils.showConfirm(this.translate.instant('core.siteplugins.leaveanyway')).then(
        () => true,
        () => false,
      )
    );
  }
}
