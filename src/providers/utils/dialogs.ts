import { Injectable, NgZone, inject } from '@angular/core';
import type { AlertOptions, LoadingOptions, ToastOptions } from '@ionic/core';
import { actionSheetController, alertController, loadingController, toastController } from '@ionic/core/components';

import { CoreHistoryProvider, type CoreHistoryStep } from '../nav/history';
import { moveInMenu } from '../nav/menu-keys';
import { CoreNavigatorProvider } from '../nav/navigator';
import { holdTaps } from '../nav/tap-guard';
import { motionIsReduced } from '../nav/transitions';

/**
 * After this time the user can leave a loading dialog, in milliseconds. Before that, going back once too often does
 * nothing.
 */
const PATIENCE = 2000;
/** How long an operation may take before a loading dialog is shown, in milliseconds. */
const LOADING_DELAY = 150;
const CODE_DELAY = 2000;
/** For how long a question that nobody has asked for takes no taps, in milliseconds. */
const UNEXPECTED_DELAY = 500;
const ACCEPT = 'accept';
/** What people may need while a notice is there: it stands above all that it would cover. */
const FEET = 'core-main-tabs > nav, .core-network, ion-footer, ion-fab, .core-action, .core-button[type="submit"]';

const CODE = {
  sheet: () => import('@ionic/core/components/ion-action-sheet.js'),
  alert: () => import('@ionic/core/components/ion-alert.js'),
  loading: () => import('@ionic/core/components/ion-loading.js'),
  toast: () => import('@ionic/core/components/ion-toast.js'),
};

export interface CoreDialogButton {
  text: string;
  /** The button that accepts is the strong one. */
  accept?: boolean;
  /** Accepting deletes something for good, and the button looks like it. */
  deletes?: boolean;
}

export interface CoreDialogOptions extends Pick<AlertOptions, 'header' | 'message' | 'inputs' | 'cssClass'> {
  buttons: CoreDialogButton[];
  closeAfterMs?: number;
  /** Resolves when there is nothing left to ask. */
  until?: Promise<void>;
  /** Nobody has asked for this question, so no key or tap that was meant for something else may answer it. */
  isUnexpected?: boolean;
}

export interface CoreChoice<T> {
  /** Ready text. */
  text: string;
  icon?: string;
  value: T;
}

export interface CoreProgressHandle {
  /** Aborted when the user cancels. */
  signal: AbortSignal;
  /** @param fraction From 0 to 1. */
  update(fraction: number, message: string): void;
  dismiss(): void;
}

function loadCodeLater(): void {
  setTimeout(() => {
    // On a slow line the logo may stand there for long.
    if (globalThis.document?.getElementById('start')) {
      loadCodeLater();
    } else {
      Object.values(CODE).forEach((load) => void load().catch(() => undefined));
    }
  }, CODE_DELAY);
}

/** Shows dialogs over all pages. They stay when the page that asked for them closes. */
@Injectable({ providedIn: 'root' })
export class CoreDialogs {
  private readonly zone = inject(NgZone);
  private readonly history = inject(CoreHistoryProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  /** Functions that end the waiting, for each loading dialog that the user may leave. */
  private readonly waysOut = new Set<() => void>();

  constructor() {
    // The code of the dialogs is loaded early, because a dialog may have to say that the connection is gone. The first
    // screen is loaded before it.
    this.zone.runOutsideAngular(loadCodeLater);
    // Ionic itself opens the sheets of its select fields. They need a step in the history, too.
    addEventListener('ionActionSheetWillPresent', ({ target }) => {
      const sheet = target as HTMLIonActionSheetElement;
      sheet.addEventListener('keydown', moveInMenu);
      const step = this.history.add(() => sheet.dismiss(undefined, 'back'));
      void sheet.onWillDismiss().then(() => step.remove());
    });
  }

  /** Resolves with what the user entered when the dialog is accepted, and with nothing when it is closed otherwise. */
  async ask({
    buttons,
    closeAfterMs,
    until,
    isUnexpected,
    ...options
  }: CoreDialogOptions): Promise<Record<string, any> | undefined> {
    return this.zone.run(async () => {
      const release = holdTaps();
      let dialog: HTMLIonAlertElement;

      try {
        (await CODE.alert()).defineCustomElement();
        dialog = await alertController.create({
          ...options,
          animated: !motionIsReduced(),
          buttons: buttons.map(({ text, accept, deletes }) => ({
            text,
            role: accept ? ACCEPT : 'cancel',
            cssClass: [accept && 'core-dialog-accept', deletes && 'core-dialog-delete'].filter(
              (name) => !!name,
            ) as string[],
            // Unlike with "disabled" they can have the focus.
            htmlAttributes: isUnexpected ? { 'aria-disabled': 'true' } : {},
          })),
        });
        const step = this.history.add(() => dialog.dismiss(undefined, 'back'));
        void dialog.onWillDismiss().then(() => step.remove());
        await dialog.present();
      } finally {
        release();
      }
      if (isUnexpected) {
        ignoreLateTaps(dialog);
      }
      const closing = closeAfterMs ? setTimeout(() => void dialog.dismiss(), closeAfterMs) : undefined;
      void until?.then(() => dialog.dismiss());
      focusFirst(dialog, buttons.length > 1 && !isUnexpected);

      const { data, role } = await dialog.onDidDismiss();
      clearTimeout(closing);

      return role === ACCEPT ? (data?.values ?? {}) : undefined;
    });
  }

  /** Resolves with the choice, and with nothing when the user makes none. */
  async choose<T>(header: string, choices: CoreChoice<T>[], cancelText: string): Promise<CoreChoice<T> | undefined> {
    return this.zone.run(async () => {
      const release = holdTaps();
      let sheet: HTMLIonActionSheetElement;

      try {
        (await CODE.sheet()).defineCustomElement();
        sheet = await actionSheetController.create({
          header,
          animated: !motionIsReduced(),
          buttons: [
            ...choices.map((choice) => ({ text: choice.text, icon: choice.icon, data: choice, role: ACCEPT })),
            { text: cancelText, role: 'cancel' },
          ],
        });
        await sheet.present();
      } finally {
        release();
      }
      sheet.querySelector<HTMLElement>('.action-sheet-button')?.focus();
      const { data, role } = await sheet.onDidDismiss();

      return role === ACCEPT ? data : undefined;
    });
  }

  /**
   * Covers the screen until the returned function is called.
   *
   * @param way Lets a user who doesn't want to wait leave the dialog after a while: the button's text, and what it
   * does.
   */
  showLoading(message: string, way?: { text: string; leave(): void }): () => void {
    const options: LoadingOptions = { message, spinner: 'crescent', animated: !motionIsReduced() };
    let step: CoreHistoryStep | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let button: HTMLElement | undefined;
    let isOver = false;

    const create = async (): Promise<HTMLIonLoadingElement> => {
      (await CODE.loading()).defineCustomElement();
      const dialog = await loadingController.create(options);
      if (isOver) {
        // The operation is over already, so no step may be added to the history.
        return dialog;
      }
      timer =
        way &&
        setTimeout(() => {
          // Several operations may be waited for at once, one inside another. Leaving ends the waiting for all of them.
          step = this.history.add(() => (this.waysOut.forEach((leave) => leave()), true), undefined, true);
          button = Object.assign(document.createElement('button'), {
            className: 'core-button',
            textContent: way.text,
          });
          button.addEventListener('click', () => void this.history.back());
          dialog.querySelector('.loading-wrapper')?.append(button);
          button.focus();
        }, PATIENCE);

      return dialog;
    };
    // On a busy device the button may be there before the dialog's animation has ended.
    const uncover = this.coverScreen(create, LOADING_DELAY, () => button);
    const close = (): void => {
      isOver = true;
      clearTimeout(timer);
      this.waysOut.delete(leave);
      step?.remove();
      uncover();
    };
    const leave = (): void => {
      way!.leave();
      close();
    };
    if (way) {
      this.waysOut.add(leave);
    }

    return close;
  }

  /** Covers the screen during a long operation, shows its progress, and lets the user cancel it. */
  showProgress(header: string, cancelText: string, delay = LOADING_DELAY): CoreProgressHandle {
    const abort = new AbortController();
    const state = { fraction: 0, message: '' };
    let dialog: HTMLIonAlertElement | undefined;

    const refresh = (): void => {
      if (dialog) {
        dialog.message = state.message;
        dialog.style.setProperty('--core-progress', String(state.fraction));
      }
    };
    const dismiss = this.coverScreen(async () => {
      (await CODE.alert()).defineCustomElement();
      dialog = await alertController.create({
        header,
        message: state.message,
        animated: !motionIsReduced(),
        backdropDismiss: false,
        cssClass: 'core-dialog-progress',
        buttons: [{ text: cancelText, role: 'cancel', handler: () => abort.abort() }],
      });
      refresh();

      return dialog;
    }, delay);

    return {
      signal: abort.signal,
      update: (fraction, message) => {
        Object.assign(state, { fraction, message });
        refresh();
      },
      dismiss,
    };
  }

  /** Covers the screen. Taps are held back until the dialog is there, which then takes them. */
  private coverScreen(
    create: () => Promise<HTMLIonLoadingElement | HTMLIonAlertElement>,
    delay: number,
    opening?: () => HTMLElement | undefined,
  ): () => void {
    const unblock = this.history.block();
    const release = holdTaps(opening);
    let waiting = true;

    const dialog = this.zone.run(async () => {
      await pause(delay);
      const element = waiting ? await create() : undefined;
      if (waiting) {
        await element?.present();
      }

      return element;
    });
    void dialog.catch(() => undefined).then(release);

    return () => {
      if (waiting) {
        waiting = false;
        unblock();
        release();
        void dialog.then(async (element) => !(await element?.dismiss()) && element?.remove());
      }
    };
  }

  /** Shows a message that disappears by itself, and with the page unless it is to stay. */
  async showToast(options: ToastOptions, staysWithoutPage: boolean): Promise<void> {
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
          this.zone.runOutsideAngular(() => keepAboveFeet(toast!));
          await toast.present();
          await toast.onDidDismiss();
        }
      } finally {
        changes.unsubscribe();
      }
    });
  }
}

/** The page, the keyboard and the connection may change while the notice is there. */
function keepAboveFeet(toast: HTMLIonToastElement): void {
  const notice = toast.shadowRoot!.querySelector('.toast-wrapper')!.getBoundingClientRect();
  let height = innerHeight;
  Array.from(document.querySelectorAll(FEET), (foot) => foot.getBoundingClientRect())
    // Above the menu at the side there is no room, though wide notices reach it.
    .filter((foot) => foot.top > notice.height && foot.left < notice.right && foot.right > notice.left)
    .sort((one, other) => other.bottom - one.bottom)
    .forEach(({ top, bottom }) => {
      if (top < height && bottom > height - notice.height) {
        height = top;
      }
    });
  toast.style.height = `${height}px`;
  requestAnimationFrame(() => toast.isConnected && keepAboveFeet(toast));
}

/** A tap that was on its way when the question opened was meant for the page. */
function ignoreLateTaps(dialog: HTMLElement): void {
  const release = holdTaps();
  setTimeout(() => {
    release();
    dialog.querySelectorAll('.alert-button').forEach((button) => button.removeAttribute('aria-disabled'));
  }, UNEXPECTED_DELAY);
}

/**
 * Moves the focus into a dialog. A question that the user expects can be answered with the enter key. Any other dialog takes the focus
 * itself, so that it is read out, and so that a key that was meant for the page doesn't close it unread.
 */
function focusFirst(dialog: HTMLElement, isExpected: boolean): void {
  const frame = dialog.querySelector<HTMLElement>('[role="alertdialog"]')!;
  const message = frame.querySelector<HTMLElement>('.alert-message');
  const field = frame.querySelector<HTMLElement>('input, textarea');
  const accept = frame.querySelector<HTMLElement>('.core-dialog-accept');

  if (message && !frame.hasAttribute('aria-labelledby')) {
    // A dialog without a header is named by its message.
    frame.setAttribute('aria-labelledby', message.id);
    frame.removeAttribute('aria-describedby');
  }
  if (message && message.scrollHeight > message.clientHeight) {
    message.tabIndex = 0;
  }
  field?.addEventListener('keydown', (event) => event.key === 'Enter' && accept?.click());
  (field ?? (isExpected ? accept : frame))?.focus();
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
