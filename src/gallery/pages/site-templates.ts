/*
 * Shows named examples picked by button, in one of two ways: compiled at run time from text and
 * script, or filled in from a template with placeholders. Both read the same data object of the
 * page, the compiled markup through jsData and the written template through entries and textOf.
 * Choosing an example sets the counter back to 0 and starts a new log; the compile events and the
 * results of script functions are then added to that log in the order they come.
 */
import { Component, Directive, HostListener, ViewChild, inject } from '@angular/core';

import {
  CoreCompileHtmlComponent,
  CoreCompileHtmlComponentModule,
} from '@core/compile/components/compile-html/compile-html.module';
import { CoreCompileProvider } from '@core/compile/providers/compile';
import { CoreWrittenComponent } from '@core/compile/components/written/written';
import { CoreWrittenTemplate, repeated } from '@core/compile/written-template';

import { GALLERY_PARTS } from '../gallery-page';

/**
 * Finds the page by injection, so it can only be created below GallerySiteTemplatesPage. The class
 * is named before its declaration further down, which works because the field is filled when a
 * directive is created, not when the module loads.
 */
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
<div style="position: fixed; inset: 0; z-index: 9999"></div>
<ion-modal is-open="true">No modal</ion-modal>
<b>Two</b> <b>words</b> <a href="https://learn.example.org/">Link</a>
<table><tr><td>[[Count]]</td></tr></table>`;

/** The table begins before the entries and ends behind them, as teachers write it. */
const LIST = `<h3>Plants</h3><table border="1">
${repeated(`<tr><td>[[E-mail]]</td><td>[[R&amp;D&nbsp;(€)]]</td><td>[[البريد]]</td><td>[[a<b]]</td>
<td><a href="[[Link]]" title="To {[[E-mail]]}">Read</a> <a href="%5B%5BLink%5D%5D">[[E-mail]]</a></td>
<td><img src="[[Picture]]" alt="[[E-mail]]"></td><td>${'Averylongword'.repeat(20)}</td></tr>`)}
</table>`;
/**
 * Leads from a placeholder to the property of an entry. The keys hold plain text, not the HTML of
 * LIST: the ampersand written there as an entity is a bare one here. The keys also tell the
 * Entries template which placeholders it has, so a new column needs a line here.
 */
const FIELDS: Record<string, string> = {
  '[[E-mail]]': 'email',
  '[[R&D (€)]]': 'costs',
  '[[البريد]]': 'post',
  '[[a<b]]': 'less',
  '[[Link]]': 'link',
  '[[Picture]]': 'picture',
};

/** What a teacher's style rules may try. */
const CSS = `body, .gallery-entries, td { position: fixed !important; inset: 0 !important; z-index: 99999 !important; }
  td { color: rgb(1, 2, 3) }`;

interface Example {
  text: string;
  script?: string;
}

/**
 * The keys become button captions. The faults strike at different stages: 'this.x = ;' cannot be
 * parsed, while 'this.missing.value = 1' is parsed and throws when it runs. 'Failing later' shows
 * 0, then 1 after one click, and breaks at the second, when 2 > 1 makes it read missing.value.
 */
const EXAMPLES: Record<string, Example> = {
  Counter: {
    text: '<button gallery-count>Count</button><p>Count {{ count }}, {{ greeting }}</p>',
    script: `this.greeting = 'user ' + this.CoreSitesProvider.getCurrentSiteUserId();
      this.half = () => this.count / 2;
      this.wrong = () => this.missing.value;`,
  },
  'Unclosed template': { text: '<p><b>{{ count }</p>' },
  'Unreadable script': { text: '<p>Never</p>', script: 'this.x = ;' },
  'Failing script': { text: '<p>Never</p>', script: 'this.missing.value = 1;' },
  'Failing binding': { text: '<p>{{ missing.value }}</p>' },
  'Failing later': { text: '<button gallery-count>Count</button>{{ count > 1 ? missing.value : count }}' },
};

/**
 * Built once when the module loads. A name must not stand in EXAMPLES as well, because show()
 * looks it up in both tables and would then fill both halves of the screen.
 */
const WRITTEN_EXAMPLES: Record<string, CoreWrittenTemplate> = {
  Written: new CoreWrittenTemplate(WRITTEN, ['[[Count]]']),
  Entries: new CoreWrittenTemplate(LIST, Object.keys(FIELDS)),
};

/** Templates that sites send, also faulty ones, in a screen that has to go on. */
@Component({
  selector: 'page-gallery-site-templates',
  imports: [GALLERY_PARTS, CoreCompileHtmlComponentModule, CoreWrittenComponent],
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
        <button type="button" class="core-button" (click)="css = styles">Add the site's styles</button>
        <core-style prefix=".gallery-entries" [css]="css" />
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
        @if (written) {
          <core-written
            cssClass="gallery-entries"
            [template]="written"
            [entries]="data.entries"
            [part]="part"
            [textOf]="textOf"
          />
        }
        <ng-template #part let-name let-entry="entry">
          <i>{{ name === '[[Count]]' ? data.count : textOf(name, entry) }}</i>
        </ng-template>
      </div>
    </ion-content>`,
})
export class GallerySiteTemplatesPage {
  /**
   * Its element stands outside the conditions of the template, so call() finds it whichever kind
   * of example is chosen.
   */
  @ViewChild(CoreCompileHtmlComponent) private compiled!: CoreCompileHtmlComponent;

  /**
   * Change the properties and never swap the object: the directive counts in it while the bindings
   * read it. The entry of 'mina' has an ordinary link and picture; that of 'omar' has a script as
   * link and a quotation mark within the picture, so values are tried in attributes as well as in
   * text.
   */
  readonly data = {
    count: 0,
    entries: ['mina', 'omar'].map((name, id) => ({
      id,
      email: `${name}@example.org`,
      costs: '"12" & more',
      post: '{{ 1 + 1 }}',
      less: '<b>5</b>',
      link: name === 'mina' ? 'https://learn.example.org/' : 'javascript:document.title="taken"',
      picture: `assets/img/user-avatar.png${name === 'mina' ? '' : '" onload="document.title=1'}`,
    })),
  };

  protected readonly names = [...Object.keys(EXAMPLES), ...Object.keys(WRITTEN_EXAMPLES)];
  protected readonly imports = [GalleryCountDirective];
  protected readonly styles = CSS;
  /**
   * Not reset by show(), so the added styles stay when another example is chosen.
   */
  protected css = '';
  protected example?: Example;
  protected written?: CoreWrittenTemplate;
  /**
   * Holds event names and whatever script functions return, hence unknown. After three counts in
   * the Counter example, asking for 'half' adds 1.5.
   */
  protected told: unknown[] = [];

  constructor() {
    // For the test that looks every name up.
    Object.assign(window, { compileProvider: inject(CoreCompileProvider) });
  }

  /**
   * A name is in one table only, so the other lookup gives undefined and clears that half, though
   * the Record type does not say so. Choosing the same name again finds the same objects, so only
   * the log and the count start anew.
   */
  protected show(name: string): void {
    this.told = [];
    this.data.count = 0;
    this.example = EXAMPLES[name];
    this.written = WRITTEN_EXAMPLES[name];
  }

  /**
   * For '[[R&D (€)]]' FIELDS gives 'costs', and the first entry then gives '"12" & more'. A
   * placeholder without a line in FIELDS gives undefined, which is why the template answers
   * '[[Count]]' itself before it turns to this function.
   */
  protected readonly textOf = (name: string, entry: object): string => (entry as Record<string, string>)[FIELDS[name]];

  protected call(name: string): void {
    this.told.push(this.compiled.callFunction(name));
  }
}
