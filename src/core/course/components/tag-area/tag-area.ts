import { Component, Input, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreIconComponent } from '@components/icon/icon';
import { injectPageNav } from '@directives/page-nav';
import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreCourseHelperProvider } from '../../providers/helper';

export interface CoreCourseTagItem {
  courseId: number;
  courseName: string;
  categoryName?: string;
}

/** The courses that carry a tag. */
@Component({
  selector: 'core-course-tag-area',
  imports: [CoreIconComponent, CorePipesModule, IonItem, IonLabel, IonList],
  template: `@if (items.length) {
    <ion-list>
      @for (item of items; track item.courseId) {
        <ion-item button [detail]="true" [title]="item.courseName | corePlain" (click)="openCourse(item.courseId)">
          <core-icon slot="start" name="fa-graduation-cap" />
          <ion-label class="ion-text-wrap">
            <h2>{{ item.courseName | corePlain }}</h2>
            @if (item.categoryName) {
              <p>{{ 'core.category' | translate }}: {{ item.categoryName | corePlain }}</p>
            }
          </ion-label>
        </ion-item>
      }
    </ion-list>
  }`,
})
export class CoreCourseTagAreaComponent {
  @Input() items: CoreCourseTagItem[] = [];

  private readonly getNav = injectPageNav();
  private readonly helper = inject(CoreCourseHelperProvider);

  openCourse(courseId: number): void {
    void this.helper.getAndOpenCourse(this.getNav(), courseId);
  }
}
