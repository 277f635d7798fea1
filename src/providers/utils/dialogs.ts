import { Injectable, NgZone, inject } from '@angular/core';
import type { AlertOptions, LoadingOptions, ToastOptions } from '@ionic/core';
import { alertController, loadingController, toastController } from '@ionic/core/components';

import { CoreHistoryProvider } from '../nav/history';
import { CoreNavigatorProvider } from '../nav/navigator';
import { motionIsReduced } from '../nav/transitions';

/** How long an operation may take before the user sees that it is going on. */
const LOADING_DELAY = 150;
const ACCEPT = 'accept';

const CODE = {
  alert: () => import('@ionic/core/components/ion-alert.js'),
  loading: () => import('@ionic/core/components/ion-loading.js'),
  toast: () => import('@ionic/core/components/ion-toast.js'),
};

export interface CoreDialogButton {
  text: string;
  /** The button that accepts is the strong one. */
  accept?: boolean;
}

export interface CoreDialogOptions extends Pick<AlertOptions, 'header' | 'message' | 'inputs' | 'cssClass'> {
  buttons: CoreDialogButton[];
  closeAfterMs?: number;
}

/** Draws the dialogs over every page, where they outlive the page that asked for them. */
@Injectable({ providedIn: 'root' })
export class CoreDialogs {
  private readonly zone = inject(NgZone);
  private readonly history = inject(CoreHistoryProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly guard = new TapGuard();

  constructor() {
    // A dialog that says that the connection is gone can't wait for its code to arrive.
    (globalThis.requestIdleCallback ?? setTimeout)(() =>
      Object.values(CODE).forEach((load) => void load().catch(() => undefined)),
    );
  }

  /** Resolves with what the user entered when the dialog is accepted, and with nothing when it is closed otherwise. */
  async ask({ buttons, closeAfterMs, ...options }: CoreDialogOptions): Promise<Record<string, any> | undefined> {
    return this.zone.run(async () => {
      const release = this.guard.hold();
      let dialog: HTMLIonAlertElement;

      try {
        (await CODE.alert()).defineCustomElement();
        dialog = await alertController.create({
          ...options,
          animated: !motionIsReduced(),
          buttons: buttons.map(({ text, accept }) => ({
            text,
            role: accept ? ACCEPT : 'cancel',
            cssClass: accept ? 'core-dialog-accept' : undefined,
          })),
        });
        await dialog.present();
      } finally {
        release();
      }
      const step = this.history.add(() => dialog.dismiss(undefined, 'back'));
      const closing = closeAfterMs ? setTimeout(() => void dialog.dismiss(), closeAfterMs) : undefined;
      focusFirst(dialog, buttons.length > 1);

      const { data, role } = await dialog.onDidDismiss();
      clearTimeout(closing);
      step.remove();

      return role === ACCEPT ? (data?.values ?? {}) : undefined;
    });
  }

  /** Covers the screen until the returned operation is called. */
  wait(message: string): () => void {
    const unblock = this.history.block();
    const release = this.guard.hold();
    const options: LoadingOptions = { message, spinner: 'crescent', animated: !motionIsReduced() };
    let waiting = true;

    const dialog = this.zone.run(async () => {
      const [{ defineCustomElement }] = await Promise.all([CODE.loading(), pause(LOADING_DELAY)]);
      if (waiting) {
        defineCustomElement();
        const element = await loadingController.create(options);
        await element.present();

        return element;
      }

      return undefined;
    });
    void dialog.catch(() => undefined).then(release);

    return () => {
      if (waiting) {
        waiting = false;
        unblock();
        release();
        void dialog.then((element) => element?.dismiss());
      }
    };
  }

  /** Shows a message that goes away by itself, and with the page unless it is to stay. */
  async tell(options: ToastOptions, staysWithoutPage: boolean): Promise<void> {
    await this.zone.run(async () => {
      let pageIsGone = false;
      let toast: HTMLIonToastElement | undefined;
      const changes = this.navigator.changes.subscribe(() => {
        pageIsGone = !staysWithoutPage;
        if (pageIsGone) {
          void toast?.dismiss();
        }
      });

      try {
        (await CODE.toast()).defineCustomElement();
        if (!pageIsGone) {
          toast = await toastController.create({ position: 'bottom', animated: !motionIsReduced(), ...options });
          await toast.present();
          await toast.onDidDismiss();
        }
      } finally {
        changes.unsubscribe();
      }
    });
  }
}

/**
 * A dialog needs a moment to appear. Until it is there, a second tap would reach the button under it once more, or the
 * dialog's own button before anybody has read it.
 */
class TapGuard {
  private holders = 0;

  hold(): () => void {
    if (!this.holders++) {
      EVENTS.forEach((name) => addEventListener(name, stop, true));
    }
    let held = true;

    return () => {
      if (held && !--this.holders) {
        EVENTS.forEach((name) => removeEventListener(name, stop, true));
      }
      held = false;
    };
  }
}

const EVENTS = ['click', 'keydown', 'submit'];

function stop(event: Event): void {
  if (!(event instanceof KeyboardEvent) || event.key === 'Enter') {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

/**
 * A question is answered with the enter key. Any other dialog takes the focus itself, so that it is read out, and no key
 * that was meant for the page closes it unread.
 */
function focusFirst(dialog: HTMLElement, isQuestion: boolean): void {
  const field = dialog.querySelector<HTMLElement>('input, textarea');
  const accept = dialog.querySelector<HTMLElement>('.core-dialog-accept');
  const target = field ?? (isQuestion ? accept : dialog.querySelector<HTMLElement>('[role="alertdialog"]'));

  field?.addEventListener('keydown', (event) => event.key === 'Enter' && accept?.click());
  target?.focus();
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
