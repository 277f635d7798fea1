import { Injectable, Injector, NgZone, inject } from '@angular/core';
import { createAnimation, modalController, popoverController } from '@ionic/core/components';
import { Subject } from 'rxjs';

import type { CorePageArguments, CorePageName } from '@classes/pages';

import { CoreHistoryProvider } from './history';
import { moveInMenu } from './menu-keys';
import type { CoreNavController, CoreNavOptions } from './nav-controller';
import { type CorePageView, CorePageViewFactory } from './page-view';
import { CorePagesProvider } from './pages';
import { holdTaps } from './tap-guard';
import { CoreModalLateralTransition, motionIsReduced } from './transitions';

const OPENING_PATIENCE = 3000;

export interface CoreModalOptions {
  /** Style classes of the modal, such as "core-modal-lateral". */
  cssClass?: string;
  /** A tap beside the modal closes it. */
  backdropDismiss?: boolean;
  enterAnimation?: string;
  leaveAnimation?: string;
  /** The modal is only closed by its own page, and neither by going back nor by a tap beside it. */
  stays?: boolean;
}

/** For a modal page that comes in from the side of the screen. */
export const SIDE_MODAL: CoreModalOptions = {
  cssClass: 'core-modal-lateral',
  backdropDismiss: true,
  enterAnimation: CoreModalLateralTransition.NAME,
  leaveAnimation: CoreModalLateralTransition.NAME,
};

export interface CoreModalResult<T = any> {
  data?: T;
  role?: string;
}

/** Closes the modal page or popover that injects it, unless the user stays with what has been changed there. */
export abstract class CoreModalRef {
  abstract dismiss(data?: unknown, role?: string): Promise<boolean>;
}

type OverlayElement = HTMLIonModalElement | HTMLIonPopoverElement;

/** Gives access to the root stack, and opens modal pages and popovers over it. */
@Injectable({ providedIn: 'root' })
export class CoreNavigatorProvider {
  /** Emits whenever another page comes to the screen, in any stack. */
  readonly changes = new Subject<void>();

  private readonly pages = inject(CorePagesProvider);
  private readonly factory = inject(CorePageViewFactory);
  private readonly history = inject(CoreHistoryProvider);
  private readonly rootInjector = inject(Injector);
  private readonly zone = inject(NgZone);
  private readonly overlays: {
    element: OverlayElement;
    close(data?: unknown, role?: string): Promise<boolean>;
    canLeave(): Promise<boolean>;
    stays: boolean;
  }[] = [];
  private root?: CoreNavController;

  registerRoot(controller: CoreNavController): void {
    this.root = controller;
  }

  getRoot(): CoreNavController {
    if (!this.root) {
      throw new Error('The application has no root stack yet');
    }

    return this.root;
  }

  /** The page that the root stack shows, once there is one. */
  getRootPage(): CorePageView | undefined {
    return this.root?.getActive();
  }

  setRoot<N extends CorePageName>(
    page: N,
    ...rest: CorePageArguments<N, [options?: CoreNavOptions]>
  ): Promise<boolean> {
    return this.getRoot().setRoot(page, ...rest);
  }

  /**
   * Opens a page over everything else and resolves with what it gives back when it closes.
   *
   * @param injector Of the opener, for a page that needs what the opener's surroundings provide.
   */
  openModal<N extends CorePageName>(
    page: N,
    ...[params, options, injector]: CorePageArguments<N, [options?: CoreModalOptions, injector?: Injector]>
  ): Promise<CoreModalResult> {
    return this.openModalByName(page, params, options, injector);
  }

  /** @param page Known at run time only. */
  async openModalByName(
    page: string,
    params: object = {},
    options: CoreModalOptions = {},
    injector: Injector = this.rootInjector,
  ): Promise<CoreModalResult> {
    const lateral = options.enterAnimation === CoreModalLateralTransition.NAME;
    const create = async (overlay: { component: string }): Promise<HTMLIonModalElement> => {
      (await import('@ionic/core/components/ion-modal.js')).defineCustomElement();

      return modalController.create({
        ...overlay,
        cssClass: ['core-modal', options.cssClass ?? ''].filter(Boolean),
        backdropDismiss: options.backdropDismiss ?? false,
        ...(lateral && { enterAnimation: lateralAnimation(false), leaveAnimation: lateralAnimation(true) }),
      });
    };

    return this.openOverlayInZone(page, params, injector, create, options.stays);
  }

  /** Opens a page as a small panel beside the element that was tapped. */
  openPopover<N extends CorePageName>(
    page: N,
    ...rest: CorePageArguments<N, [event?: Event, options?: CoreModalOptions, injector?: Injector]>
  ): Promise<CoreModalResult>;
  openPopover(
    page: string,
    params: object = {},
    event?: Event,
    options: CoreModalOptions = {},
    injector: Injector = this.rootInjector,
  ): Promise<CoreModalResult> {
    return this.openOverlayInZone(page, params, injector, async (overlay) => {
      (await import('@ionic/core/components/ion-popover.js')).defineCustomElement();

      return popoverController.create({
        ...overlay,
        event,
        cssClass: ['core-popover', options.cssClass ?? ''].filter(Boolean),
        htmlAttributes: { role: 'dialog', 'aria-label': nameOf(event?.target) },
      });
    });
  }

  /** Closes the modal page that is open over the application, if one is. */
  async closeModal(): Promise<void> {
    await this.overlays[this.overlays.length - 1]?.close();
  }

  /**
   * Asks all pages that close when the user leaves the account, beginning with modal pages, whether the user may go.
   */
  async canLeave(): Promise<boolean> {
    for (const { canLeave } of [...this.overlays].reverse()) {
      if (!(await canLeave())) {
        return false;
      }
    }

    return this.getRoot().canLeave();
  }

  /**
   * Closes the modal pages and popovers over a stack, because a page is going to open there that the user wants to see.
   *
   * @returns False when the user would rather stay with one of them.
   */
  async uncover(nav: CoreNavController): Promise<boolean> {
    for (const { element, close, canLeave, stays } of [...this.overlays].reverse()) {
      if (stays || nav.isWithin(element)) {
        return true;
      }
      if (!(await canLeave())) {
        return false;
      }
      await close();
    }

    return true;
  }

  /** Closes all modal pages and popovers without asking, because what they belong to is gone. */
  async closeAll(): Promise<void> {
    await Promise.all([...this.overlays].reverse().map(({ element }) => element.dismiss()));
  }

  /** Plugins call this from outside of Angular's zone, where the buttons of a new page would not work. */
  private openOverlayInZone(...overlay: Parameters<CoreNavigatorProvider['show']>): Promise<CoreModalResult> {
    return this.zone.run(() => this.show(...overlay));
  }

  private async show(
    page: string,
    params: object,
    injector: Injector,
    create: (overlay: any) => Promise<OverlayElement>,
    stays = false,
  ): Promise<CoreModalResult> {
    let element: OverlayElement;
    let view: CorePageView | undefined;
    const release = holdTaps(() => view?.element);
    // Over a bad connection the code of a page may take long. After a while the user can do something else.
    setTimeout(release, OPENING_PATIENCE);

    const close = async (data?: unknown, role?: string): Promise<boolean> => element.dismiss(data, role);
    const canLeave = async (): Promise<boolean> => (await view?.canLeave()) !== false;
    const modalRef: CoreModalRef = { dismiss: async (data, role) => (await canLeave()) && close(data, role) };

    try {
      const type = await this.pages.load(page);
      element = await create({
        component: page,
        animated: !motionIsReduced(),
        delegate: {
          attachViewToDom: async (container: HTMLElement) => {
            view = this.factory.create(type, page, params, injector, [{ provide: CoreModalRef, useValue: modalRef }]);
            container.appendChild(view.element);
            view.willEnter();
            nameDialog(element);

            return view.element;
          },
          removeViewFromDom: async () => {
            view?.willLeave();
            view?.didLeave();
            view?.destroy();
          },
        },
      });
    } catch (error) {
      release();
      this.pages.failures.next(error);

      return {};
    }

    if ('canDismiss' in element) {
      // A tap beside a modal page leaves it as going back does, so the page is asked.
      element.canDismiss = async (_data, role) => role !== 'backdrop' || (!stays && (await canLeave()));

      if (!element.backdropDismiss) {
        // Without `backdropDismiss` Ionic ignores the escape key, too.
        element.addEventListener('keydown', (event) => {
          if (event.key === 'Escape' && !event.isComposing && !event.defaultPrevented) {
            void this.history.back();
          }
        });
      }
    } else {
      closeWhenTurned(element);
      element.addEventListener('keydown', moveInMenu);
    }

    const entry = { element, close, canLeave, stays };
    this.overlays.push(entry);
    const step = this.history.add(async () => !stays && (await canLeave()) && element.dismiss(undefined, 'back'));
    // From the start of the closing animation on, going back applies to what is below.
    void element.onWillDismiss().then(() => {
      this.overlays.splice(this.overlays.indexOf(entry), 1);
      step.remove();
    });
    const closed = element.onDidDismiss();

    await element.present().finally(release);
    view?.didEnter();
    // Titles that come from the site are filled in a little later.
    nameDialog(element);

    const { data, role } = await closed;

    return { data, role };
  }
}

/** Closes a popover when the width of the window changes, because its button is somewhere else then. */
function closeWhenTurned(popover: OverlayElement): void {
  const width = innerWidth;
  // The keyboard on the screen only changes the height.
  const check = (): void => void (innerWidth !== width && popover.dismiss());
  addEventListener('resize', check);
  void popover.onDidDismiss().then(() => removeEventListener('resize', check));
}

/** Gives the dialog the title of its page as a name, for screen readers. */
function nameDialog(overlay: HTMLElement): void {
  const title = overlay.querySelector('ion-title')?.textContent?.trim();
  if (title) {
    overlay.shadowRoot?.querySelector('[role="dialog"]')?.setAttribute('aria-label', title);
  }
}

/** Gives the name that a button has for screen readers. */
function nameOf(target?: EventTarget | null): string | undefined {
  const button = target instanceof Element ? target.closest('button, [aria-label]') : null;

  return button?.getAttribute('aria-label') ?? button?.textContent?.trim();
}

/** Translates our animation into Ionic's animation objects. */
function lateralAnimation(leaving: boolean) {
  return (host: HTMLElement): any => {
    const root = host.shadowRoot ?? host;
    const { wrapper, backdrop, content } = CoreModalLateralTransition.frames(leaving);
    const part = (element: Element | null, frames: Record<string, string | number>[]) =>
      createAnimation()
        .addElement(element!)
        .keyframes(frames.map((frame, offset) => ({ ...frame, offset })));

    return createAnimation()
      .duration(CoreModalLateralTransition.duration)
      .easing(CoreModalLateralTransition.easing)
      .addAnimation([
        part(root.querySelector('.modal-wrapper'), wrapper),
        part(root.querySelector('ion-backdrop'), backdrop),
        part(host.querySelector('.ion-page'), content),
      ]);
  };
}
