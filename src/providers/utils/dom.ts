import { Injectable, NgZone, inject } from '@angular/core';
import { alertController, loadingController, toastController } from '@ionic/core/components';

import { CoreCanceledError, CoreWSError } from '@classes/errors';
import { CoreConstants } from '@core/constants';

import { CoreAppProvider } from '../app';
import { CoreConfigProvider } from '../config';
import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreTranslateProvider } from '../translate';
import { CoreErrorTexts } from './error-texts';
import { CoreTextUtilsProvider } from './text';

export interface CoreLoadingHandle {
  /** Closes the dialog; later calls do nothing. */
  dismiss(): void;
}

/** What a page's content area offers for scrolling. */
export interface CoreScrollableContent {
  getScrollElement(): Promise<HTMLElement>;
}

type ContentArea = CoreScrollableContent | HTMLElement | null | undefined;

const MEGABYTE = 1048576;
/** From these sizes on a download is confirmed first. */
const CONFIRM_LIMITED = 2 * MEGABYTE;
const CONFIRM_UNLIMITED = 20 * MEGABYTE;
const TOAST_DURATION = 2500;

/** Shows the standard dialogs, and helps with the elements of a page. */
@Injectable({ providedIn: 'root' })
export class CoreDomUtilsProvider {
  private readonly zone = inject(NgZone);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly errorTexts = inject(CoreErrorTexts);
  private readonly app = inject(CoreAppProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private debugDisplay = false;

  constructor() {
    inject(CoreConfigProvider)
      .get(CoreConstants.SETTINGS_DEBUG_DISPLAY, false)
      .then((enabled) => (this.debugDisplay = !!enabled))
      .catch(() => undefined);
  }

  /** @param translate The error is a translation key. */
  showErrorModal(error: unknown, translate = false, autoCloseMs?: number): void {
    if (isSilent(error)) {
      return;
    }
    const text = translate && typeof error === 'string' ? this.translate.instant(error) : this.getErrorMessage(error);

    if (text) {
      void this.alert(this.translate.instant('core.error'), this.withDebugInfo(text, error), autoCloseMs);
    }
  }

  /** Shows the default text when the error has none of its own. */
  showErrorModalDefault(error: unknown, defaultText: string, translate = false, autoCloseMs?: number): void {
    if (!isSilent(error)) {
      const text = this.getErrorMessage(error) || (translate ? this.translate.instant(defaultText) : defaultText);
      this.showErrorModal(this.withDebugInfo(text, error), false, autoCloseMs);
    }
  }

  showAlert(title: string, message: string): void {
    void this.alert(title, message);
  }

  showAlertTranslated(titleKey: string, messageKey: string): void {
    this.showAlert(this.translate.instant(titleKey), this.translate.instant(messageKey));
  }

  /** Resolves when the user accepts and rejects with the cancellation value otherwise. */
  async showConfirm(message: string, title?: string, okText?: string, cancelText?: string): Promise<void> {
    const accepted = await new Promise<boolean>((resolve) => {
      void this.present(alertController, () => import('@ionic/core/components/ion-alert.js'), {
        header: title,
        message,
        buttons: [
          { text: cancelText ?? this.translate.instant('core.cancel'), role: 'cancel' },
          { text: okText ?? this.translate.instant('core.ok'), role: 'accept' },
        ],
      }).then(async (dialog) => resolve((await dialog.onDidDismiss()).role === 'accept'));
    });

    if (!accepted) {
      throw new CoreCanceledError();
    }
  }

  /** Asks the user for a text. Rejects with the cancellation value when the user cancels. */
  async showPrompt(message: string, title?: string, placeholder?: string, type = 'text', value = ''): Promise<string> {
    const dialog = await this.present(alertController, () => import('@ionic/core/components/ion-alert.js'), {
      header: title,
      message,
      inputs: [{ name: 'text', type, placeholder, value }],
      buttons: [
        { text: this.translate.instant('core.cancel'), role: 'cancel' },
        { text: this.translate.instant('core.ok'), role: 'accept' },
      ],
    });
    const { data, role } = await dialog.onDidDismiss();
    if (role !== 'accept') {
      throw new CoreCanceledError();
    }

    return data.values.text;
  }

  /** Asks before a large download; `total` says whether the size covers all of it. */
  async confirmDownloadSize({ size, total }: { size: number; total: boolean }): Promise<void> {
    const limit = this.app.isLimitedConnection() ? CONFIRM_LIMITED : CONFIRM_UNLIMITED;

    if (!total || size >= limit) {
      const key = total ? 'core.confirmdownload' : size > 0 ? 'core.confirmdownloadpartial' : 'core.confirmdownloadunknown';
      await this.showConfirm(
        this.translate.instant(key, { size: this.textUtils.bytesToSize(size) }),
        undefined,
        this.translate.instant('core.download'),
      );
    }
  }

  showToast(
    text: string,
    translate = false,
    duration = TOAST_DURATION,
    cssClass = '',
    dismissOnPageChange = true,
  ): void {
    void this.present(toastController, () => import('@ionic/core/components/ion-toast.js'), {
      message: translate ? this.translate.instant(text) : text,
      duration,
      cssClass,
      position: 'bottom',
    }).then(async (toast) => {
      if (dismissOnPageChange) {
        const changes = this.navigator.changes.subscribe(() => void toast.dismiss());
        await toast.onDidDismiss();
        changes.unsubscribe();
      }
    });
  }

  /** Covers the screen until the handle is dismissed. */
  showModalLoading(text?: string, translate = false): CoreLoadingHandle {
    const message = text && !translate ? text : this.translate.instant(text || 'core.loading');
    const dialog = this.present(loadingController, () => import('@ionic/core/components/ion-loading.js'), {
      message,
      spinner: 'crescent',
    });
    // The dialog needs a moment to appear; until then a second tap, or a second press of a key, must not get through.
    const focused = document.activeElement as HTMLElement | null;
    const covered = Array.from(document.querySelector('ion-app')?.children ?? []).filter(
      (element): element is HTMLElement => !(element as HTMLElement).inert,
    );
    covered.forEach((element) => (element.inert = true));
    void dialog.finally(() => covered.forEach((element) => (element.inert = false)));
    let open = true;

    return {
      dismiss: () => {
        if (open) {
          open = false;
          void dialog
            .then((element) => element.dismiss())
            .then(() => document.activeElement === document.body && focused?.matches('button, a, ion-button') && focused.focus());
        }
      },
    };
  }

  /** The displayable text of an error, or nothing when it has none. */
  getErrorMessage(error: unknown): string | undefined {
    return this.errorTexts.textOf(error);
  }

  scrollToTop(content: ContentArea): void {
    void scroller(content).then((element) => element?.scrollTo({ top: 0 }));
  }

  scrollToElementBySelector(content: ContentArea, selector: string): boolean {
    const element = hostOf(content)?.querySelector(selector);
    element?.scrollIntoView({ block: 'start' });

    return !!element;
  }

  scrollToInputError(content: ContentArea): boolean {
    const input = hostOf(content)?.querySelector<HTMLElement>('.ng-invalid[formcontrolname], .ng-invalid[name], input:invalid');
    input?.scrollIntoView({ block: 'center' });
    input?.focus();

    return !!input;
  }

  /** The position of an element, or of what matches the selector in it, inside its closest ancestor of that class. */
  getElementXY(container: HTMLElement, selector?: string | null, positionParentClass?: string): [number, number] | null {
    const element = selector ? container.querySelector<HTMLElement>(selector) : container;
    if (!element) {
      return null;
    }
    const parent = positionParentClass ? element.closest<HTMLElement>(`.${CSS.escape(positionParentClass)}`) : null;
    const origin = parent?.getBoundingClientRect() ?? { left: 0, top: 0 };
    const box = element.getBoundingClientRect();

    return [
      box.left - origin.left - (parent?.clientLeft ?? 0) + (parent?.scrollLeft ?? 0),
      box.top - origin.top - (parent?.clientTop ?? 0) + (parent?.scrollTop ?? 0),
    ];
  }

  /** The element belongs to a document of its own, so that nothing in the text is loaded or run. */
  convertToElement(html: string): HTMLElement {
    const element = document.implementation.createHTMLDocument('').createElement('div');
    element.innerHTML = html ?? '';

    return element;
  }

  getContentsOfElement(element: HTMLElement, selector: string): string | undefined {
    return element.querySelector(selector)?.innerHTML;
  }

  removeElementFromHtml(html: string, selector: string): string {
    const element = this.convertToElement(html);
    element.querySelectorAll(selector).forEach((match) => match.remove());

    return element.innerHTML;
  }

  /** Resolves once every picture in the element has loaded or failed to. */
  async waitForImages(element: HTMLElement): Promise<void> {
    await Promise.all(
      Array.from(element.querySelectorAll('img'), (image) =>
        image.complete || !image.getAttribute('src')
          ? undefined
          : new Promise((resolve) => {
              image.addEventListener('load', resolve, { once: true });
              image.addEventListener('error', resolve, { once: true });
            }),
      ),
    );
  }

  /** The named controls of a form. A check box gives true or false, a radio group the chosen value. */
  getDataFromForm(form: HTMLFormElement): Record<string, any> {
    const data: Record<string, any> = {};

    for (const control of Array.from(form?.elements ?? []) as HTMLInputElement[]) {
      const { name, type } = control;
      if (!name || type === 'submit' || type === 'button' || type === 'reset') {
        continue;
      }
      if (type === 'checkbox') {
        data[name] = control.checked;
      } else if (type === 'radio') {
        if (control.checked) {
          data[name] = control.value;
        }
      } else if (type === 'select-multiple') {
        data[name] = Array.from((control as unknown as HTMLSelectElement).selectedOptions, (option) => option.value);
      } else {
        data[name] = control.value;
      }
    }

    return data;
  }

  isRichTextEditorSupported(): boolean {
    return typeof document !== 'undefined' && 'isContentEditable' in document.documentElement;
  }

  /** Adds the technical side of an error to its dialog, for people who help others. */
  setDebugDisplay(enabled: boolean): void {
    this.debugDisplay = enabled;
  }

  private withDebugInfo(text: string, error: unknown): string {
    const { errorcode, debuginfo } = (typeof error === 'object' && error ? error : {}) as Record<string, string>;
    const details = this.debugDisplay ? [errorcode, debuginfo].filter(Boolean).join(': ') : '';

    return details ? `${text}\n\n${details}` : text;
  }

  private async alert(header: string, message: string, autoCloseMs?: number): Promise<void> {
    const dialog = await this.present(alertController, () => import('@ionic/core/components/ion-alert.js'), {
      header,
      message,
      buttons: [{ text: this.translate.instant('core.ok'), role: 'accept' }],
    });
    if (autoCloseMs) {
      setTimeout(() => void dialog.dismiss(), autoCloseMs);
    }
  }

  /** Dialogs load their code when the first of them is shown, and outlive the page that opened them. */
  private present<T extends { present(): Promise<void> }>(
    controller: { create(options: any): Promise<T> },
    load: () => Promise<{ defineCustomElement(): void }>,
    options: object,
  ): Promise<T> {
    return this.zone.run(async () => {
      (await load()).defineCustomElement();
      const dialog = await controller.create(options);
      await dialog.present();

      return dialog;
    });
  }
}

/** The user knows it already. */
function isSilent(error: unknown): boolean {
  return error instanceof CoreCanceledError || (error instanceof CoreWSError && !!error.announced);
}

function hostOf(content: ContentArea): HTMLElement | undefined {
  return content instanceof HTMLElement ? content : ((content as any)?.el ?? (content as any)?.nativeElement);
}

async function scroller(content: ContentArea): Promise<HTMLElement | undefined> {
  return content && 'getScrollElement' in content ? content.getScrollElement() : (content ?? undefined);
}
