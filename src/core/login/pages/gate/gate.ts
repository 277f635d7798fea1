import { Component, type OnDestroy, inject } from '@angular/core';

import { CoreNavComponent } from '@components/nav/nav';
import { CoreEventsProvider } from '@providers/events';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginGatePage: { page: string; params: object };
  }
}

/** Holds a page, with those that it leads to, over everything that is open. Only the page itself ends it. */
@Component({
  selector: 'page-core-login-gate',
  imports: [CoreNavComponent],
  template: '<core-nav [root]="page" [rootParams]="params" />',
})
export class CoreLoginGatePage implements OnDestroy {
  private readonly navParams = inject(CoreNavParams<'CoreLoginGatePage'>);

  readonly page: string = this.navParams.get('page');
  readonly params: object = this.navParams.get('params');

  private readonly modal = inject(CoreModalRef);
  /** A login in the browser ends it from outside. */
  private readonly observer = inject(CoreEventsProvider).on(CoreEventsProvider.LOGIN, () => void this.modal.dismiss());

  ngOnDestroy(): void {
    this.observer.off();
  }
}
