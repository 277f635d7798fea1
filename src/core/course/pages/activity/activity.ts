/*
 * Gives every activity the same frame, whatever its type. The module delegate names the component
 * for the module, and the dynamic component creates it with the page's own parameters as its data.
 * Once the instance exists, the page picks it up after a view check and takes the title, the
 * refresher and the target of the enter and leave calls from it. Until then the title is the name
 * from the parameters, and those calls reach nobody.
 */
import { type AfterViewChecked, Component, ElementRef, Injector, ViewChild, inject, signal } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreNavParams } from '@providers/nav/page-view';
import type { CorePage } from '@providers/nav/pages';

import type { CoreCourseActivityPageParams } from '../../classes/activity';
import type { CoreCourseResourceIndexBaseComponent } from '../../classes/resource-index';
import type { CoreCourseComponent } from '../../providers/format-delegate';
import { CoreCourseModuleDelegate } from '../../providers/module-delegate';
import type { CoreCourseModuleRecord } from '../../server';

/** The page of every activity: its name, and the component that stands for it. */
@Component({
  selector: 'page-core-course-activity',
  imports: [CoreComponentsModule, CoreDirectivesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>
          <core-format-text
            contextLevel="module"
            [text]="title()"
            [contextInstanceId]="params.module.id"
            [courseId]="params.courseId"
          />
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      @if (hasRefresher()) {
        <core-refresher [enabled]="!!activity?.loaded" (refresh)="activity?.doRefresh($event)" />
      }
      <core-dynamic-component [component]="component()" [data]="$any(params)" />
    </ion-content>`,
})
export class CoreCourseActivityPage implements AfterViewChecked {
  /**
   * The empty module stands first, so a module from the parameters replaces it. Without it,
   * reading the name here and the id in the template would throw when none was passed.
   */
  protected readonly params: CoreCourseActivityPageParams = {
    module: {} as CoreCourseModuleRecord,
    ...(inject(CoreNavParams).data as Partial<CoreCourseActivityPageParams> & { courseId: number }),
  };
  protected readonly title = signal(this.params.module.name);
  protected readonly component = signal<CoreCourseComponent>(undefined);
  /**
   * Off at first, because only the instance can tell whether it may be pulled.
   */
  protected readonly hasRefresher = signal(false);
  /**
   * Partial, because a component need not have any of these members. That is why each use asks
   * with a question mark.
   */
  protected activity?: Partial<CoreCourseResourceIndexBaseComponent> & CorePage;

  @ViewChild(CoreDynamicComponent) private host?: CoreDynamicComponent;
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    const { module, courseId } = this.params;
    // Both inject calls run before the promise is waited for, as Angular only allows them during
    // construction. Only the id of the course is known here, so the record holds nothing else.
    void inject(CoreCourseModuleDelegate)
      .getMainComponentForModule(inject(Injector), { id: courseId } as CoreCourseRecord, module)
      .then((component) => this.component.set(component));
  }

  /**
   * Angular calls this after each check of the view. The comparison lets the body run only when
   * the instance is a new one; without it, every check would subscribe to dataRetrieved again.
   */
  ngAfterViewChecked(): void {
    const activity = this.host?.instance as typeof this.activity;
    if (activity && activity !== this.activity) {
      this.activity = activity;
      // A list with its entries beside it scrolls by itself, and has its own.
      this.hasRefresher.set(!!activity.canBePulled && !this.element.querySelector('core-refresher'));
      // The activity may know a newer name than the parameters did. An instance without a name
      // leaves the title as it is.
      activity.dataRetrieved?.subscribe((instance) => instance?.name && this.title.set(instance.name));
    }
  }

  /**
   * Ionic tells the page that it was entered, not the component inside it, so the page has to pass
   * that on.
   */
  ionViewDidEnter(): void {
    this.activity?.ionViewDidEnter?.();
  }

  ionViewDidLeave(): void {
    this.activity?.ionViewDidLeave?.();
  }
}
