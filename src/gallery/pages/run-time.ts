/*
 * Hands a template and a script to core-compile-html as plain text, so that a wide range of the
 * application's elements is built while it runs. The script sets up counters, a form control and a
 * function; jsData adds chapter and told as empty texts. Events in the template write to these
 * names, and paragraphs beside the elements show the new values. Nothing checks the two texts
 * against each other beforehand, so a name changed in one has to be changed in the other and in
 * jsData.
 */
import { Component } from '@angular/core';

import { CoreCompileHtmlComponentModule } from '@core/compile/components/compile-html/compile-html.module';

import { GALLERY_PARTS } from '../gallery-page';

/** As a site would send it: every switch is a text. */
const TEMPLATE = `
<core-navbar-buttons end>
  <core-context-menu>
    <core-context-menu-item priority="100" content="Low" iconAction="star" iconSlash="true" />
    <core-context-menu-item priority="900" content="High" closeOnClick="false" (action)="high = high + 1; $event()" />
    <core-context-menu-item priority="500" content="Hidden" hidden="true" />
  </core-context-menu>
</core-navbar-buttons>
<core-tabs selectedIndex="1" hideUntil="true" parentScrollable="true">
  <core-tab title="First">
    <ng-template>
      <p core-mark-required="true">Caption</p>
      <core-rich-text-editor placeholder="Caption" name="caption" component="mod_poster" componentId="3" [control]="caption" />
      <core-input-errors [control]="caption" errorText="Too short" />
      <p>Caption: {{ caption.value }}</p>
      <core-attachments component="mod_poster" componentId="3" maxSize="1048576" maxSubmissions="1" allowOffline="true" acceptedTypes="image" required="false" [files]="[]" />
      <core-file canDelete="true" canDownload="false" showSize="false" showTime="false" [file]="{ filename: 'poster.pdf', filesize: 2048 }" (onDelete)="tell('delete')" />
      <core-local-file manage="false" overrideClick="true" [file]="{ name: 'sketch.png' }" (onClick)="told = 'sketch'" />
      <core-files showInline="true" canDownload="false" showSize="false" [files]="[{ filename: 'list.txt', filesize: 2048 }]" />
      <core-download-refresh status="outdated" enabled="true" loading="false" canTrustDownload="true" (action)="told = 'again ' + $event" />
      <core-iframe src="" iframeHeight="20" allowFullscreen="true" />
      <core-recaptcha publicKey="" [model]="{}" />
      <core-site-picker (siteSelected)="told = $event" />
      <core-send-message-form message="Hello" placeholder="Message" showKeyboard="false" sendDisabled="false" (onSubmit)="told = $event" />
      <p>Told: {{ told }}</p>
    </ng-template>
  </core-tab>
  <core-tab title="Second">
    <ng-template>
      <core-search-box placeholder="Site search" lengthCheck="1" showClear="false" spellcheck="false" (onSubmit)="found = $event" />
      <p>Found {{ found }}, high {{ high }}</p>
      <core-loading hideUntil="false" message="Still loading"><p>Not yet</p></core-loading>
      <core-loading hideUntil="true"><p>Loaded</p></core-loading>
      <core-progress-bar progress="40" />
      <core-infinite-loading enabled="true" error="true" (action)="more = more + 1; $event()" />
      <p>Tried {{ more }} times</p>
      <core-empty-box icon="fa-newspaper-o" message="No posts" inline="true" />
      <core-timer endTime="1" timerText="Left" (finished)="finished = finished + 1" />
      <p>Finished {{ finished }} times</p>
      <core-chrono running="true" endTime="500" reset="false" (onEnd)="ended = ended + 1" />
      <p>Ended {{ ended }} times</p>
      <core-navigation-bar previous="4" next="" info="About" title="Description" (action)="chapter = $event" />
      <p>Chapter {{ chapter }}</p>
      <core-chart type="bar" height="120" filter="false" [data]="[3, 5]" [labels]="['Yes', '<b>No</b>']" />
      <core-show-password name="code" initialShown="true"><input class="core-input" type="password" name="code" aria-label="Code" /></core-show-password>
      <core-show-password name="pin"><ion-input type="password" name="pin" aria-label="Pin" value="12" /></core-show-password>
      <ion-label core-mark-required="true">Pin</ion-label>
      <ion-avatar core-user-avatar [user]="{ id: 3, userid: 4, userfullname: 'Omar' }"></ion-avatar>
      <core-icon name="no-such-icon" label="Unknown" />
      <core-icon name="fa-rocket" label="Rocket" />
      <core-icon name="fa-star" color="warning" slash="true" fixed-width label="Not starred" />
      <core-dynamic-component>No part for this</core-dynamic-component>
      <core-format-text text="<p>Plain <i>words</i></p>" clean="true" filter="false" />
      <a href="https://learn.example.org/" core-link capture="true" autoLogin="no">The site</a>
      <p>{{ 5120 | coreBytesToSize }}, {{ 90 | coreDuration }}</p>
    </ng-template>
  </core-tab>
  <core-tab title="Third" enabled="false"><ng-template>Never</ng-template></core-tab>
  <core-tab title="Fourth" show="false"><ng-template>Never</ng-template></core-tab>
</core-tabs>`;

/** As a site would send it too: what the template works with, and what it does. */
const SCRIPT = `
this.high = this.more = this.finished = this.ended = 0;
this.found = 'nothing';
this.caption = new this.FormControl('');
this.tell = (what) => this.told = what;
`;

/** A template that is compiled while the application runs, as those that sites send are. */
@Component({
  selector: 'page-gallery-run-time',
  imports: [GALLERY_PARTS, CoreCompileHtmlComponentModule],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Run-time template</ion-title></ion-toolbar>
    </ion-header>
    <ion-content
      ><core-compile-html [text]="template" [script]="script" [jsData]="{ chapter: '', told: '' }"
    /></ion-content>`,
})
export class GalleryRunTimePage {
  /**
   * A field, because an Angular template can read members of its class but not constants of the
   * module. In the text, an attribute without brackets arrives as a string: enabled="false" gives
   * 'false', which counts as true in JavaScript unless the element converts it. Those in brackets,
   * such as [data]="[3, 5]", are expressions and keep their type. Two actions end with $event(),
   * since their event is a function to be called when the work is done: "High" takes high from 0
   * to 1 and then calls it.
   */
  protected readonly template = TEMPLATE;
  /**
   * The counters have to start at 0, as undefined + 1 would give NaN. FormControl is taken from
   * this because a text has no imports, and caption must exist before the template reads
   * caption.value. The arrow function keeps the script's own this, so tell('delete') sets told to
   * 'delete' for the paragraph that shows it. The texts chapter and told are not set here, since
   * jsData brings them.
   */
  protected readonly script = SCRIPT;
}
