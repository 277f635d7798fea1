import { Component, Input } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreComponentsModule } from '.@components/components.module';

/** What every page of the gallery imports. */
export const GALLERY_PARTS = [
  CoreComponentsModule,
  CoreDirectivesModule,
  CorePipesModule,
  IonContent,
  IonHeader,
  IonTitle,
  IonToolbar,
] as const;

/** One part of the gallery's page, with its name. */
@Component({
  selector: 'gallery-part',
  template: `<h2 class="core-heading">{{ name }}</h2>
    <ng-content />`,
  styles: `
    :host {
      display: block;
      max-width: 45rem;
      margin: 0 auto var(--space-6);
      padding-inline: var(--space-4);
    }
  `,
})
export class GalleryPartComponent {
  @Input() name = '';
}
