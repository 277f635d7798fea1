import {
  Component,
  EnvironmentInjector,
  EventEmitter,
  Input,
  type OnInit,
  Output,
  createComponent,
  inject,
} from '@angular/core';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

@Component({
  selector: 'gallery-supplied',
  template: `<p>{{ first }} began, {{ text }} now</p>
    <button type="button" class="core-button" (click)="choose.emit(text)">Choose {{ text }}</button>`,
})
export class GallerySuppliedComponent implements OnInit {
  @Input() text = '';
  @Output() choose = new EventEmitter<string>();

  protected first = '';

  ngOnInit(): void {
    this.first = this.text;
  }
}

/** Components that a feature supplies when the page is already there. */
@Component({
  selector: 'page-gallery-dynamic',
  imports: [GALLERY_PARTS, GalleryPartComponent],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Supplied parts</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="A class">
        <core-dynamic-component [component]="type" [data]="data">Nobody supplies this part</core-dynamic-component>
      </gallery-part>
      <gallery-part name="Ready made">
        <core-dynamic-component [component]="made" [data]="{ text: 'made' }" />
        <core-dynamic-component [component]="instance" [data]="{ text: 'plain' }" />
      </gallery-part>
      <gallery-part name="Values">
        <button type="button" class="core-button" (click)="type = supplied">Supply it</button>
        <button type="button" class="core-button" (click)="data.text = 'two'">Change it</button>
        <p>Chosen: {{ chosen }}</p>
      </gallery-part>
    </ion-content>`,
})
export class GalleryDynamicPage {
  protected readonly supplied = GallerySuppliedComponent;
  protected readonly made = createComponent(GallerySuppliedComponent, {
    environmentInjector: inject(EnvironmentInjector),
  });
  protected readonly instance = new GallerySuppliedComponent();
  protected type?: typeof GallerySuppliedComponent;
  protected chosen = 'nothing';
  protected readonly data = { text: 'one', choose: new EventEmitter<string>() };

  constructor() {
    this.data.choose.subscribe((text) => (this.chosen = text));
  }
}
