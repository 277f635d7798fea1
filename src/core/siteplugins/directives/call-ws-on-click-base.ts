import { Directive, HostListener, Input, type OnInit, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';
import type { CoreLoadingHandle } from '@providers/utils/dom';

import { CoreSitePluginsCallWSBaseDirective } from './call-ws-base';
import { makeClickable } from './clickable';

/** Calls a web service when its element is tapped, once at a time. */
@Directive()
export abstract class CoreSitePluginsCallWSOnClickBaseDirective
  extends CoreSitePluginsCallWSBaseDirective
  implements OnInit
{
  /** The user is asked first. Without a text of its own the question is a general one. */
  @Input() confirmMessage?: string;
  /** Off where the template says itself what went wrong. */
  @Input() showError: unknown = true;

  protected readonly translate = inject(CoreTranslateProvider);
  private isBusy = false;
  private loading?: CoreLoadingHandle;

  override ngOnInit(): void {
    super.ngOnInit();
    makeClickable(this.element);
  }

  @HostListener('click', ['$event'])
  async clicked(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    if (this.isBusy && !this.loading?.isAbandoned) {
      return;
    }
    this.isBusy = true;
    try {
      await this.confirmAndCall();
    } finally {
      this.isBusy = false;
    }
  }

  private async confirmAndCall(): Promise<void> {
    if (this.confirmMessage !== undefined) {
      try {
        await this.domUtils.showConfirm(this.confirmMessage || this.translate.instant('core.areyousure'));
      } catch {
        return;
      }
    }
    const loading = this.domUtils.showModalLoading(this.isSending ? 'core.sending' : 'core.loading', true);
    this.loading = loading;
    try {
      await this.callWS(loading);
    } catch (error) {
      if (![false, 0, '0', 'false'].includes(this.showError as string)) {
        this.domUtils.showErrorModalDefault(error, 'core.siteplugins.errorcall', true);
      }
    } finally {
      loading.dismiss();
    }
  }
}
