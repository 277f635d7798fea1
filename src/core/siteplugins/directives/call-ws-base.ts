import { Directive, ElementRef, EventEmitter, Input, type OnDestroy, type OnInit, Output, inject } from '@angular/core';
import type { Subscription } from 'rxjs';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider, type CoreLoadingHandle } from '@providers/utils/dom';

import { CoreSitePluginsPluginContentComponent } from '../components/plugin-content/plugin-content';
import { CoreSitePluginsProvider } from '../providers/siteplugins';
import { formData } from './form-data';

/** Calls a web service of the site for a template. */
@Directive()
export abstract class CoreSitePluginsCallWSBaseDirective implements OnInit, OnDestroy {
  /** Of the web service. */
  @Input() name = '';
  @Input() params?: Record<string, unknown>;
  @Input() preSets?: CoreSiteWSPreSets;
  /** Names of data of the content that become parameters too. */
  @Input() useOtherDataForWS?: string | string[];
  /** Name of a form whose fields become parameters too. */
  @Input() form?: string;

  @Output() readonly onSuccess = new EventEmitter<any>();
  @Output() readonly onError = new EventEmitter<unknown>();
  @Output() readonly onDone = new EventEmitter<void>();

  /** A stored answer will do, unless the pre-sets say otherwise. */
  protected readonly takesStored: boolean = true;
  protected readonly domUtils = inject(CoreDomUtilsProvider);
  protected readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly parentContent = inject(CoreSitePluginsPluginContentComponent, { optional: true });
  protected readonly sitePlugins = inject(CoreSitePluginsProvider);
  protected readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private invalidations?: Subscription;
  /** A call that the site may have carried out although its answer never came. */
  private unanswered?: { request: string; callid: string };

  ngOnInit(): void {
    this.invalidations = this.parentContent?.invalidateObservable.subscribe(
      () => void this.invalidate().catch(() => undefined),
    );
  }

  ngOnDestroy(): void {
    this.invalidations?.unsubscribe();
  }

  /** @param loading Nothing follows from an answer for which the user has not waited. */
  async callWS(loading?: CoreLoadingHandle): Promise<any> {
    const { name, preSets } = this;
    const params = this.getParamsForWS();
    try {
      const answer = this.isSending
        ? await this.send(params)
        : await this.sitePlugins.callPluginWS(name, params, preSets, this.siteId);
      loading?.throwIfAbandoned();
      await this.wsCallSuccess(answer);
      this.onSuccess.emit(answer);

      return answer;
    } catch (error) {
      this.onError.emit(error);
      throw error;
    } finally {
      this.onDone.emit();
    }
  }

  getParamsForWS(): Record<string, unknown> {
    const { params, form, parentContent, useOtherDataForWS } = this;

    return {
      ...this.sitePlugins.loadOtherDataInArgs(params, parentContent?.otherData, useOtherDataForWS),
      ...formData(this.domUtils, this.element, form),
    };
  }

  invalidate(): Promise<void> {
    return this.sitePlugins.invalidateCallWS(this.name, this.getParamsForWS(), this.siteId);
  }

  /** The site has to do something, and no stored answer can stand for it. */
  protected get isSending(): boolean {
    return !Number(this.preSets?.getFromCache ?? this.takesStored);
  }

  protected async wsCallSuccess(_answer: any): Promise<void> {
    // What follows is up to each kind of call.
  }

  /** The same call under the same id is carried out once, however often the user has to try. */
  private async send(params: Record<string, unknown>): Promise<any> {
    const request = JSON.stringify([this.name, params]);
    if (this.unanswered?.request !== request) {
      this.unanswered = { request, callid: crypto.randomUUID() };
    }
    const answer = await this.sitePlugins.sendPluginWS(this.name, params, this.unanswered.callid, this.siteId);
    this.unanswered = undefined;

    return answer;
  }
}
