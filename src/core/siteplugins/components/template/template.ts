import { Component, EventEmitter, Input, type OnInit, Output, inject } from '@angular/core';

import { CoreCompileHtmlComponent } from '@core/compile/components/compile-html/compile-html';
import type { CoreCompiledInstance } from '@core/compile/providers/compile';
import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreSitePluginsProvider } from '../../providers/siteplugins';

/** Shows the template that a handler's plugin gave at the start, inside something that belongs to a feature. */
@Component({
  selector: 'core-site-plugins-template',
  imports: [CoreCompileHtmlComponent, CorePipesModule],
  template: `@if (content) {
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
    if (!this.content) {
      // The host is being checked.
      void Promise.resolve().then(() => this.failed.emit());
    }
  }
}
