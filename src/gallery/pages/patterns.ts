import { Component } from '@angular/core';
import { IonFooter } from '@ionic/angular/ion-footer';

import { CoreUserAvatarComponent } from '@core/user/components/user-avatar/user-avatar';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

/** What screens of different features have in common, to copy from. */
@Component({
  selector: 'page-gallery-patterns',
  imports: [CoreUserAvatarComponent, GALLERY_PARTS, GalleryPartComponent, IonFooter],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Patterns</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Written by somebody">
        <div class="core-warning-card"><core-icon name="time" />Some of your work here has not been sent yet.</div>
        <article class="core-entry">
          <header>
            <span core-user-avatar [user]="{ userid: 4, userfullname: 'Omar Haddad' }"></span>
            <div>
              <h3>Omar Haddad</h3>
              <p>
                <span class="core-hint">Today, 12:41</span>
                <span class="core-new"><core-icon name="fa-circle" />New</span>
              </p>
            </div>
            <button type="button" class="core-icon-button" aria-label="Options"><core-icon name="more" /></button>
          </header>
          We tried it. It got soft too, only slower.
        </article>
        <article class="core-entry">
          <header>
            <span core-user-avatar [user]="{ userid: 2, userfullname: 'Mina Sato' }"></span>
            <div>
              <h3>Mina Sato</h3>
              <p class="core-waits"><core-icon name="time" />Not sent yet</p>
            </div>
          </header>
          Then the size of the molecule matters!
        </article>
        <article class="core-entry">
          <header>
            <div>
              <button type="button" class="core-entry-open">Why does salt draw water out?</button>
              <p>Dr Ada Okafor · yesterday</p>
            </div>
            <span class="core-chip core-info">2 new</span>
            <button type="button" class="core-text-button">Restore</button>
          </header>
        </article>
      </gallery-part>
      <gallery-part name="Facts">
        <div class="core-card">
          <dl class="core-facts">
            <dt>Grade</dt>
            <dd class="core-fact-first">17.5</dd>
            <dt>Contribution to course total</dt>
            <dd>15.8 %</dd>
            <dt>Activity</dt>
            <dd><a href="https://example.org/">Quiz: membranes</a></dd>
            <dt class="core-fact-whole">Feedback</dt>
            <dd class="core-fact-whole">Clear and complete. For question 6 look at figure 4 once more.</dd>
          </dl>
        </div>
      </gallery-part>
      <gallery-part name="Ways from here">
        <div class="core-tiles">
          <button type="button"><core-icon name="send" />Message</button>
          <button type="button"><core-icon name="calendar" />Book a talk</button>
        </div>
      </gallery-part>
      <div class="core-padding">
        <core-tabs beside="true" parentScrollable="true">
          <core-tab title="Submission">
            <ng-template
              ><p>The text that somebody has handed in. Where there is room, both tabs are open.</p></ng-template
            >
          </core-tab>
          <core-tab title="Grade">
            <ng-template><p>What the teacher says of it.</p></ng-template>
          </core-tab>
        </core-tabs>
      </div>
      <div class="core-action">
        <p class="core-waits"><core-icon name="time" />Your attempt has not been sent yet</p>
        <button type="button" class="core-button">Continue your attempt</button>
      </div>
    </ion-content>
    <ion-footer>
      <div class="core-steps">
        <button type="button" class="core-text-button">Back</button>
        <button type="button" class="core-button">Next</button>
      </div>
    </ion-footer>`,
})
export class GalleryPatternsPage {}
