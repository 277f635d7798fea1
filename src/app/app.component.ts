import { Component, ErrorHandler, NgZone, type OnInit, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { defineCustomElement as defineApp } from '@ionic/core/components/ion-app.js';
import { map } from 'rxjs';

import { CoreNavComponent } from '@components/nav/nav';
import { CoreConfigConstants } from '@configconstants';
import { WebDatabases } from '@platform/database/web-databases';
import { receiveBrowserLogins, receiveLaunches } from '@platform/launches';
import { Keyboard } from '@platform/plugins';
import { keepTextsInPlace } from '@platform/translated-texts';
import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { CoreEventsProvider } from '@providers/events';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { keepFocus } from '@providers/nav/keep-focus';
import { clearLowScreens } from '@providers/nav/low-screen';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CorePagesProvider } from '@providers/nav/pages';
import { unlockScreenBehindOverlays } from '@providers/nav/screen-lock';
import { CoreRestartProvider } from '@providers/restart';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreDatabaseStateComponent } from './database-state';

/** In milliseconds. */
const MINUTE = 60000;

/** The root component. It holds the stack on which every other page is shown. */
@Component({
  selector: 'ion-app',
  imports: [CoreDatabaseStateComponent, CoreNavComponent],
  template: `<core-nav id="ion-view-container-root" [root]="rootPage" />
    @defer (when databasesAreAway(); on timer(2s)) {
      <core-database-state />
    }`,
})
export class TarnelMobileApp implements OnInit {
  rootPage = 'CoreLoginInitPage';

  private readonly databases = inject(WebDatabases);
  /** Most starts have their data at once, and nothing to say about it. */
  protected readonly databasesAreAway = toSignal(
    this.databases.state.pipe(map((state) => !['starting', 'ready'].includes(state))),
  );

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly errorHandler = inject(ErrorHandler);
  private readonly events = inject(CoreEventsProvider);
  private readonly keyboard = inject(Keyboard);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly pages = inject(CorePagesProvider);
  private readonly restart = inject(CoreRestartProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlSchemes = inject(CoreCustomURLSchemesProvider);
  private readonly zone = inject(NgZone);

  constructor() {
    defineApp();
    unlockScreenBehindOverlays();
    const announcer = inject(CoreAnnouncer);
    this.zone.runOutsideAngular(() => {
      keepFocus(announcer);
      keepTextsInPlace();
      clearLowScreens();
    });
  }

  ngOnInit(): void {
    // Angular draws the screens again after each timer. Some say how much time is left, or has passed.
    setInterval(() => undefined, MINUTE);

    // It is called from outside, where nothing refreshes the screens.
    const open = (url: string): void => this.zone.run(() => void this.urlSchemes.handleLaunchUrl(url));
    receiveLaunches(open);
    receiveBrowserLogins(
      (answer) => open(`${CoreConfigConstants.customurlscheme}://login#${answer}`),
      () => this.databases.state.value === 'ready',
      () => this.translate.instant('core.login.closewindow'),
    );

    const keyboardChanged = (height: number): void =>
      this.zone.run(() => this.events.trigger(CoreEventsProvider.KEYBOARD_CHANGE, height));
    this.keyboard
      .onKeyboardShow()
      ?.subscribe((data: { keyboardHeight: number }) => keyboardChanged(data.keyboardHeight));
    this.keyboard.onKeyboardHide()?.subscribe(() => keyboardChanged(0));

    this.pages.failures.subscribe((error) => {
      this.errorHandler.handleError(error);
      this.domUtils.showErrorModal('core.erroropenpage', true);
    });

    this.events.on(CoreEventsProvider.LOGOUT, () => {
      const closing = [this.navigator.closeAll(), this.navigator.setRoot('CoreLoginSitesPage', {}, { force: true })];
      this.restart.waitForPages(Promise.all(closing));
    });
  }

  /** The players of activities call it when they are about to be left, so that no menu of theirs stays behind. */
  closeModal(): void {
    void this.navigator.closeModal();
  }
}
