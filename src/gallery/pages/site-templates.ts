import { Component, Directive, HostListener, ViewChild, inject } from '@angular/core';

import {
  CoreCompileHtmlComponent,
  CoreCompileHtmlComponentModule,
} from '@core/compile/components/compile-html/compile-html.module';
import { CoreCompileProvider } from '@core/compile/providers/compile';
import { templateOf } from '@core/compile/template-of';

import { GALLERY_PARTS } from '../gallery-page';

@Directive({ selector: '[gallery-count]' })
export class GalleryCountDirective {
  private readonly page = inject(GallerySiteTemplatesPage);

  @HostListener('click') count(): void {
    this.page.data.count++;
  }
}

/** What somebody may have typed into a template of a database activity. */
const WRITTEN = `
<p title="{{ 1 + 1 }}">{{ constructor.constructor('document.title = "taken"')() }} {year} :-} @if (true) { you@example.org }</p>
&#123;&#123; 3 + 4 &#125;&#125;</div>
<button (click)="count = 99" data-on-click="count = 99" onclick="document.title = 'taken'">Press</button>
<ion-modal is-open="true">No modal</ion-modal>
<b>Two</b> <b>words</b> <a href="https://learn.example.org/">Link</a>
<table><tr><td>[[Count]]</td></tr></table>`;

interface Example {
  text: string;
  script?: string;
}

const EXAMPLES: Record<string, Example> = {
  Counter: {
    text: '<button gallery-count>Count</button><p>Count {{ count }}, {{ greeting }}</p>',
    script: `this.greeting = 'user ' + this.CoreSitesProvider.getCurrentSiteUserId();
      this.half = () => this.count / 2;
      this.wrong = () => this.missing.value;`,
  },
  Written: { text: templateOf(WRITTEN, { '[[Count]]': '<i>{{ count }}</i>' }) },
  'Unclosed template': { text: '<p><b>{{ count }</p>' },
  'Unreadable script': { text: '<p>Never</p>', script: 'this.x = ;' },
  'Failing script': { text: '<p>Never</p>', script: 'this.missing.value = 1;' },
  'Failing later': { text: '<button gallery-count>Count</button>{{ count > 1 ? missing.value : count }}' },
};

/** Templates that sites send, also faulty ones, in a screen that has to go on. */
@Component({
  selector: 'page-gallery-site-templates',
  imports: [GALLERY_PARTS, CoreCompileHtmlComponentModule],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Templates of sites</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="core-padding">
        @for (name of names; track name) {
          <button type="button" class="core-button" (click)="show(name)">{{ name }}</button>
        }
        <button type="button" class="core-button" (click)="call('half')">Ask</button>
        <button type="button" class="core-button" (click)="call('wrong')">Ask wrongly</button>
        <p>Told: {{ told.join(', ') }}</p>
        <core-compile-html
          [text]="example?.text"
          [script]="example?.script"
          [jsData]="data"
          [extraImports]="imports"
          (compiling)="told.push($event ? 'begins' : 'ends')"
          (created)="told.push('created')"
          (failed)="told.push('failed')"
        />
      </div>
    </ion-content>`,
})
export class GallerySiteTemplatesPage {
  @ViewChild(CoreCompileHtmlComponent) private compiled!: CoreCompileHtmlComponent;

  readonly data = { count: 0 };

  protected readonly names = Object.keys(EXAMPLES);
  protected readonly imports = [GalleryCountDirective];
  protected example?: Example;
  protected told: unknown[] = [];

  constructor() {
    // For the test that looks every name up.
    Object.assign(window, { compileProvider: inject(CoreCompileProvider) });
  }

  protected show(name: string): void {
    this.told = [];
    this.data.count = 0;
    this.example = EXAMPLES[name];
  }

  protected call(name: string): void {
    this.told.push(this.compiled.callFunction(name));
  }
}
