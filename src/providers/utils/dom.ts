import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, isSilentError } from '@classes/errors';
import { CoreConstants } from '@core/constants';

import { CoreAppProvider } from '../app';
import { CoreConfigProvider } from '../config';
import { CoreTranslateProvider } from '../translate';
import { type CoreChoice, CoreDialogs, type CoreProgressHandle } from './dialogs';
import { CoreErrorTexts } from './error-texts';
import { CoreTextUtilsProvider } from './text';

export interface CoreLoadingHandle {
  /** Closes the dialog; later calls do nothing. */
  dismiss(): void;
  /** The user didn't want to wait any longer, and doesn't expect a new page. */
  isAbandoned?: boolean;
  /** Called before a page opens: rejects without a message when the user hasn't waited. */
  throwIfAbandoned(): void;
}

/** What a page's content area offers for scrolling. */
export interface CoreScrollableContent {
  getScrollElement(): Promise<HTMLElement>;
}

type ContentArea = CoreScrollableContent | HTMLElement | null | undefined;

const TOAST_DURATION = 2500;
const FIELDS = 'input, textarea, select, [contenteditable="true"]';
/** Elements of a form that hold no value of the user. */
const NO_FIELDS = new Set(['submit', 'button', 'reset', 'image', 'fieldset', 'output']);

/** Texts of accepting buttons that delete something for good. */
const DELETIONS = ['core.delete', 'core.discard'];

/** Shows the standard dialogs, and helps with the elements of a page. */
@Injectable({ providedIn: 'root' })
export class CoreDomUtilsProvider {
  private readonly dialogs = inject(CoreDialogs);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly errorTexts = inject(CoreErrorTexts);
  private readonly app = inject(CoreAppProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private debugDisplay = false;
  /** The alerts that are open, as keys of title and message. */
  private readonly openAlerts = new Set<string>();

  constructor() {
    inject(CoreConfigProvider)
      .get(CoreConstants.SETTINGS_DEBUG_DISPLAY, false)
      .then((enabled) => (this.debugDisplay = !!enabled))
      .catch(() => undefined);
  }

  /** @param translate The error is a translation key. */
  showErrorModal(error: unknown, translate = false, autoCloseMs?: number): void {
    if (error && !isSilentError(error)) {
      const text = translate && typeof error === 'string' ? this.translate.instant(error) : this.getErrorMessage(error);

      // An error without a message must be shown all the same.
      void this.showAlertOnce(
        this.translate.instant('core.error'),
        this.withDebugInfo(text || this.translate.instant('core.whoops'), error),
        autoCloseMs,
      );
    }
  }

  /** Shows the default text when the error has none of its own. */
  showErrorModalDefault(error: unknown, defaultText: string, translate = false, autoCloseMs?: number): void {
    if (!isSilentError(error)) {
      const text = this.getErrorMessage(error) || (translate ? this.translate.instant(defaultText) : defaultText);
      this.showErrorModal(this.withDebugInfo(text, error), false, autoCloseMs);
    }
  }

  showAlert(title: string, message: string): void {
    void this.showAlertOnce(title, message);
  }

  /** The alerts that the user hasn't closed yet. */
  getOpenAlerts(): [title: string, message: string][] {
    return Array.from(this.openAlerts, (key) => JSON.parse(key));
  }

  showAlertTranslated(titleKey: string, messageKey: string): void {
    this.showAlert(this.translate.instant(titleKey), this.translate.instant(messageKey));
  }

  /**
   * Resolves when the user accepts and rejects with the cancellation value otherwise.
   *
   * @param isUnexpected The question follows from nothing that the user has just done. Wait with `untilNobodyTypes`.
   * @param until Resolves when there is nothing left to ask.
   */
  async showConfirm(
    message: string,
    title?: string,
    okText?: string,
    cancelText?: string,
    isUnexpected = false,
    until?: Promise<void>,
  ): Promise<void> {
    const deletes = DELETIONS.some((key) => okText === this.translate.instant(key));
    const accepted = await this.dialogs.ask({
      header: title,
      message,
      isUnexpected,
      until,
      buttons: [
        { text: cancelText ?? this.translate.instant('core.cancel') },
        { text: okText ?? this.translate.instant('core.ok'), accept: true, deletes },
      ],
    });
    if (!accepted) {
      throw new CoreCanceledError();
    }
  }

  /** Asks the user for a text. Rejects with the cancellation value when the user cancels. */
  async showPrompt(message: string, title?: string, placeholder?: string, type = 'text', value = ''): Promise<string> {
    const answers = await this.dialogs.ask({
      header: title,
      message,
      inputs: [
        {
          name: 'text',
          type: type as 'text',
          placeholder,
          value,
          attributes: { 'aria-label': placeholder || message },
        },
      ],
      buttons: [
        { text: this.translate.instant('core.cancel') },
        { text: this.translate.instant('core.ok'), accept: true },
      ],
    });
    if (!answers) {
      throw new CoreCanceledError();
    }

    return answers['text'];
  }

  /** Lets the user choose one of a few things. Rejects with the cancellation value when the user chooses none. */
  async showChoice<T>(title: string, choices: CoreChoice<T>[]): Promise<T> {
    const choice = await this.dialogs.choose(title, choices, this.translate.instant('core.cancel'));
    if (!choice) {
      throw new CoreCanceledError();
    }

    return choice.value;
  }

  /**
   * Covers the screen while something long is going on, which the user may cancel.
   *
   * @param delayMs What ends sooner is not shown.
   */
  showModalProgress(title: string, delayMs?: number): CoreProgressHandle {
    return this.dialogs.showProgress(title, this.translate.instant('core.cancel'), delayMs);
  }

  /** Asks before a large download; `total` says whether the size covers all of it. */
  async confirmDownloadSize({ size, total }: { size: number; total: boolean }): Promise<void> {
    if (!total || this.app.isLargeTransfer(size)) {
      const key = total
        ? 'core.confirmdownload'
        : size > 0
          ? 'core.confirmdownloadpartial'
          : 'core.confirmdownloadunknown';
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
    void this.dialogs.showToast(
      { message: translate ? this.translate.instant(text) : text, duration, cssClass },
      !dismissOnPageChange,
    );
  }

  /**
   * Covers the screen until the handle is dismissed. After a while the user can leave the dialog, except while
   * something is being sent: somebody who left would send it again.
   */
  showModalLoading(text?: string, translate = false): CoreLoadingHandle {
    const message = text && !translate ? text : this.translate.instant(text || 'core.loading');
    const way = { text: this.translate.instant('core.dontwait'), leave: () => void (handle.isAbandoned = true) };
    const handle: CoreLoadingHandle = {
      dismiss: this.dialogs.showLoading(message, text === 'core.sending' ? undefined : way),
      throwIfAbandoned: () => {
        if (handle.isAbandoned) {
          throw new CoreCanceledError();
        }
      },
    };

    return handle;
  }

  /**
   * The displayable text of an error, or nothing when it has none.
   *
   * @param asMarkup For `core-format-text`, which shows what a site has formatted.
   */
  getErrorMessage(error: unknown, asMarkup = false): string | undefined {
    return asMarkup ? this.errorTexts.markupOf(error) : this.errorTexts.textOf(error);
  }

  scrollToTop(content: ContentArea): void {
    void scroller(content).then((element) => element?.scrollTo({ top: 0 }));
  }

  /** Whether there is such an element. */
  scrollToElementBySelector(content: ContentArea, selector: string): boolean {
    const element = hostOf(content)?.querySelector(selector);
    element?.scrollIntoView({ block: 'start' });

    return !!element;
  }

  /** Brings the first invalid field of the content's forms to the user. Answers whether there is one. */
  scrollToInputError(content: ContentArea): boolean {
    // Forms and groups count as invalid, too, when a field inside them is.
    const field = Array.from(hostOf(content)?.querySelectorAll<HTMLElement>('.ng-invalid') ?? []).find(
      (candidate) => !candidate.querySelector('.ng-invalid'),
    );
    field?.scrollIntoView({ block: 'center' });
    [field, ...(field?.querySelectorAll<HTMLElement>(FIELDS) ?? [])]
      .find((candidate) => candidate?.matches(FIELDS) && candidate.getClientRects().length)
      ?.focus({ preventScroll: true });

    return !!field;
  }

  /**
   * The position of an element, or of what matches the selector in it, in the coordinates in which its closest ancestor
   * of the class places its children.
   */
  getElementXY(
    container: HTMLElement,
    selector?: string | null,
    positionParentClass?: string,
  ): [number, number] | null {
    const element = selector ? container.querySelector<HTMLElement>(selector) : container;
    if (!element) {
      return null;
    }
    const parent =
      positionParentClass && element.parentElement?.closest<HTMLElement>(`.${CSS.escape(positionParentClass)}`);
    const box = element.getBoundingClientRect();
    if (!parent) {
      return [box.left, box.top];
    }
    const origin = parent.getBoundingClientRect();

    return [
      box.left - origin.left - parent.clientLeft + parent.scrollLeft,
      box.top - origin.top - parent.clientTop + parent.scrollTop,
    ];
  }

  /** Makes an element of a text. It belongs to a separate document, so that nothing in the text is loaded or run. */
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
      Array.from(element.querySelectorAll('img'), (image) => {
        // Pictures in a separate document never load, and those with lazy loading only when they come into view.
        image.loading = 'eager';

        return image.complete || !image.getAttribute('src') || !image.ownerDocument.defaultView
          ? undefined
          : new Promise((resolve) => {
              image.addEventListener('load', resolve, { once: true });
              image.addEventListener('error', resolve, { once: true });
            });
      }),
    );
  }

  /** The named controls of a form. A check box gives true or false, a radio group the chosen value. */
  getDataFromForm(form: HTMLFormElement): Record<string, any> {
    const data: Record<string, any> = {};

    for (const control of Array.from(form?.elements ?? []) as HTMLInputElement[]) {
      const { name, type } = control;
      if (!name || NO_FIELDS.has(type)) {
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

  /** Adds technical details to the dialog of an error, for people who help others. */
  setDebugDisplay(enabled: boolean): void {
    this.debugDisplay = enabled;
  }

  private withDebugInfo(text: string, error: unknown): string {
    const { errorcode, debuginfo } = (typeof error === 'object' && error ? error : {}) as Record<string, string>;
    const details = this.debugDisplay ? [errorcode, debuginfo].filter(Boolean).join(': ') : '';

    return details ? `${text}\n\n${details}` : text;
  }

  /** Shows an alert unless the same one is open. Several parts of a screen may fail for the same reason. */
  private async showAlertOnce(header: string, message: string, closeAfterMs?: number): Promise<void> {
    const key = JSON.stringify([header, message]);

    if (!this.openAlerts.has(key)) {
      this.openAlerts.add(key);
      const buttons = [{ text: this.translate.instant('core.ok'), accept: true }];
      await this.dialogs.ask({ header, message, buttons, closeAfterMs }).finally(() => this.openAlerts.delete(key));
    }
  }
}

function hostOf(content: ContentArea): HTMLElement | undefined {
  return content instanceof HTMLElement ? content : ((content as any)?.el ?? (content as any)?.nativeElement);
}

async function scroller(content: ContentArea): Promise<HTMLElement | undefined> {
  return content && 'getScrollElement' in content ? content.getScrollElement() : (content ?? undefined);
}
