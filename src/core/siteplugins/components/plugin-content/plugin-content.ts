import {
  Component,
  type DoCheck,
  EventEmitter,
  Input,
  type OnDestroy,
  type OnInit,
  Output,
  ViewChild,
  inject,
} from '@angular/core';
import { Subject, type Subscription } from 'rxjs';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreCompileHtmlComponent } from '@core/compile/components/compile-html/compile-html';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CorePageVisibility } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { CoreSitePluginsLeaving } from '../../classes/leaving';
import { CoreSitePluginsPermissionProvider } from '../../providers/permission';
import { CoreSitePluginsProvider } from '../../providers/siteplugins';
import type { CoreSitePluginsContentRecord } from '../../server';
import { CoreSitePluginsNotAllowedComponent } from '../not-allowed/not-allowed';

/** What is asked for, and what its template gets besides the answer. */
type Wanted = Pick<CoreSitePluginsPluginContentComponent, 'component' | 'method' | 'args' | 'data'>;

/** Shows what a method of a plugin has to show. */
@Component({
  selector: 'core-site-plugins-plugin-content',
  imports: [CoreComponentsModule, CoreCompileHtmlComponent, CorePipesModule, CoreSitePluginsNotAllowedComponent],
  template: `@if (permission.isAllowed()) {
      <core-loaded [by]="loader">
        @if (content) {
          <core-compile-html
            [text]="content"
            [script]="script"
            [jsData]="jsData"
            [forceCompile]="forceCompile"
            (compiling)="$event && replaced()"
            (created)="created()"
          />
        } @else {
          <core-empty-box inline [message]="'core.siteplugins.nothing' | translate" />
        }
      </core-loaded>
    } @else {
      <core-site-plugins-not-allowed />
    }`,
  host: { '(input)': 'isEdited = true', '(change)': 'isEdited = true', style: 'display: block' },
})
export class CoreSitePluginsPluginContentComponent implements OnInit, DoCheck, OnDestroy {
  @ViewChild(CoreCompileHtmlComponent) compileComponent?: CoreCompileHtmlComponent;

  /** Of the plugin. */
  @Input() component = '';
  @Input() method = '';
  @Input() args: Record<string, unknown> = {};
  @Input() initResult?: CoreSitePluginsContentRecord;
  /** Members of the template. */
  @Input() data?: Record<string, unknown>;
  @Input() preSets?: CoreSiteWSPreSets;
  @Input() pageTitle?: string;

  @Output() readonly onLoadingContent = new EventEmitter<void>();
  @Output() readonly onContentLoaded = new EventEmitter<void>();

  content = '';
  script = '';
  jsData: Record<string, unknown> = {};
  forceCompile = false;
  otherData: Record<string, unknown> = {};
  /** The user has begun to fill something in. */
  isEdited = false;
  /** Emits when everything that the template has asked for is to be asked for again. */
  readonly invalidateObservable = new Subject<void>();

  protected readonly permission = inject(CoreSitePluginsPermissionProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);
  private readonly page = inject(CorePageVisibility, { optional: true });
  private readonly leaving = new CoreSitePluginsLeaving();
  private readonly guard = (): Promise<boolean> =>
    this.leaving.ask(() => this.callComponentFunction('ionViewCanLeave'));
  private visibility?: Subscription;
  private shownArgs = '';
  private shown?: CoreSitePluginsContentRecord;
  private shownRecord = '';
  /** The user has asked for it, so the script runs anew in any case. */
  private isWanted = true;
  private givenData: Record<string, unknown> = {};

  readonly loader = new CoreLoader<CoreSitePluginsContentRecord, Partial<Wanted>>({
    choices: {},
    fetch: async ({ siteId, preSets }) => {
      this.onLoadingContent.emit();
      const { component, method, args } = this;
      try {
        return await this.sitePlugins.getMethodContent(
          component,
          method,
          args,
          { ...preSets, ...this.preSets },
          siteId,
        );
      } finally {
        this.onContentLoaded.emit();
      }
    },
    invalidate: (siteId) => {
      this.invalidateObservable.next();

      return this.sitePlugins.invalidateContent(this.component, this.method, this.args, siteId);
    },
    onShown: (record) => this.show(record),
    isEdited: () => this.isEdited,
    reloadOnReturn: true,
    errorMessage: 'core.siteplugins.errorcontent',
  });

  get dataLoaded(): boolean {
    return this.loader.loaded;
  }

  /** A line or an error stands in the place of what the plugin has to show. */
  get hasFailed(): boolean {
    return (
      !this.permission.isAllowed() ||
      !!this.loader.error ||
      !!this.compileComponent?.hasFailed ||
      (this.dataLoaded && !this.content)
    );
  }

  ngOnInit(): void {
    this.page?.guards.add(this.guard);
    this.visibility = this.page?.changes.subscribe((isShown) => this.callFunctions(isShown ? ENTERED : LEFT));
    this.shownArgs = JSON.stringify(this.args);
    void this.loader.load();
    // A new start may lead to this page before anything else of the site is known.
    void this.permission.load(this.sites.getCurrentSiteId());
  }

  /** Hosts change values inside their records. */
  ngDoCheck(): void {
    const args = JSON.stringify(this.args);
    if (this.shownArgs && args !== this.shownArgs) {
      this.shownArgs = args;
      this.isWanted = true;
      this.loader.choices = {};
      void this.loader.restart();
    }
    for (const [name, value] of Object.entries(this.data ?? {})) {
      if (this.givenData[name] !== value) {
        this.givenData[name] = this.jsData[name] = value;
      }
    }
  }

  ngOnDestroy(): void {
    this.page?.guards.delete(this.guard);
    this.visibility?.unsubscribe();
  }

  /** @param showSpinner The spinner takes the place of what is shown until then. */
  async refreshContent(showSpinner = true): Promise<void> {
    this.isWanted = true;
    this.loader.loaded &&= !showSpinner;
    await this.loader.refresh();
    this.loader.loaded = true;
  }

  /** Shows something else in the same place, unless it can't be read. What is left out stays. */
  updateContent(args: Record<string, unknown>, component?: string, method?: string, jsData?: unknown): void {
    this.loader.choices = { component: this.component, method: this.method, args: this.args, data: this.data };
    const wanted = {
      component: component || this.component,
      method: method || this.method,
      args,
      data: jsData && typeof jsData === 'object' ? (jsData as Record<string, unknown>) : this.data,
    };
    this.take(wanted);
    this.isEdited = false;
    this.isWanted = true;
    void this.loader.choose(wanted);
  }

  /** Calls what the plugin's script has defined. Nothing when there is none. */
  callComponentFunction(name: string, params?: unknown[]): unknown {
    return this.compileComponent?.callFunction(name, params);
  }

  /** The script may have begun something when its page came, and begins it again with the new template. */
  protected replaced(): void {
    this.forceCompile = false;
    if (this.page?.isShown !== false) {
      this.callFunctions(LEFT);
    }
  }

  protected created(): void {
    // The page may have come to the screen long before.
    if (this.page?.isShown !== false) {
      this.callFunctions(ENTERED);
    }
  }

  private callFunctions(names: string[]): void {
    names.forEach((name) => this.callComponentFunction(name));
  }

  private take(wanted: Partial<Wanted>): void {
    Object.assign(this, wanted);
    this.shownArgs = JSON.stringify(this.args);
  }

  private show(record: CoreSitePluginsContentRecord): void {
    if (record === this.shown) {
      // What the template wanted in its place could not be read.
      this.take(this.loader.choices);
      this.isWanted = false;

      return;
    }
    this.shown = record;
    const text = JSON.stringify(record);
    if (!this.isWanted && text === this.shownRecord) {
      // Whoever comes back finds the place where they were.
      return;
    }
    this.isWanted = false;
    this.shownRecord = text;
    const { templates = [], javascript = '', otherdata = {} } = record;
    this.otherData = otherdata;
    this.content = templates[0]?.html ?? '';
    this.script = javascript;
    this.givenData = { ...this.data };
    this.jsData = {
      args: this.args,
      otherData: otherdata,
      refreshContent: (showSpinner?: boolean) => this.refreshContent(showSpinner),
      updateContent: (...content: Parameters<CoreSitePluginsPluginContentComponent['updateContent']>) =>
        this.updateContent(...content),
      ...this.data,
    };
    // The same template may come with other data, which its script has to see.
    this.forceCompile = true;
    this.isEdited = false;
  }
}

/** The steps of a page, as scripts of plugins know them. */
const ENTERED = ['ionViewWillEnter', 'ionViewDidEnter'];
const LEFT = ['ionViewWillLeave', 'ionViewDidLeave'];
