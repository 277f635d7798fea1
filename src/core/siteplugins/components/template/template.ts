import { Component, EventEmitter, Input, type OnInit, Output, inject } from '@angular/core';

import { CoreCompileHtmlComponent } from '@core/compile/components/compile-html/compile-html';
import type { CoreCompiledInstance } from '@core/compile/providers/compile';
import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreSitePluginsPermissionProvider } from '../../providers/permission';
import { CoreSitePluginsProvider } from '../../providers/siteplugins';
import { CoreSitePluginsNotAllowedComponent } from '../not-allowed/not-allowed';

/** Shows the template that a handler's plugin gave at the start, inside something that belongs to a feature. */
@Component({
  selector: 'core-site-plugins-template',
  imports: [CoreCompileHtmlComponent, CorePipesModule, CoreSitePluginsNotAllowedComponent],
  template: `@if (content && !permission.isAllowed()) {
      <core-site-plugins-not-allowed />
    } @else if (content) {
      <core-compile-html
        [text]="content"
        [script]="script"
        [jsData]="jsData"
        (created)="created.emit($event)"
        (failed)="failed.emit()"
      />
    } @else {
      <p role="status">{{ 'core.compile.failed' | translate }}</p>
    }`,
})
export class CoreSitePluginsTemplateComponent implements OnInit {
  /** Name of the handler. */
  @Input({ required: true }) handler: string | undefined;
  /** Members of the template. */
  @Input() data: Record<string, unknown> = {};

  @Output() readonly created = new EventEmitter<CoreCompiledInstance>();
  /** There is nothing to show, perhaps only from now on. */
  @Output() readonly failed = new EventEmitter<void>();

  protected content = '';
  protected script = '';
  protected jsData: Record<string, unknown> = {};

  protected readonly permission = inject(CoreSitePluginsPermissionProvider);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);

  ngOnInit(): void {
    const {
      templates = [],
      javascript = '',
      otherdata = {},
    } = this.sitePlugins.getHandlerRecord(this.handler)?.initResult ?? {};
    this.content = templates[0]?.html ?? '';
    this.script = javascript;
    // The host may change values in its record later.
    this.jsData = Object.assign(this.data, { otherData: otherdata });
    // The host is being checked. Whoever is still asked may say yes.
    void Promise.resolve(!!this.content && (this.permission.isAllowed() || this.permission.ask())).then(
      (isThere) => isThere || this.failed.emit(),
    );
  }
}
