import { Component, DestroyRef, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import type { CoreRefresherComponent } from '@components/refresher/refresher';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCourseSectionComponent } from '../../components/section/section';
import { CoreCourseProvider, isShown } from '../../providers/course';
import { CoreCourseHelperProvider } from '../../providers/helper';
import type { CoreCourseModuleRecord, CoreCourseSectionRecord } from '../../server';

/** All activities of one type in a course. */
@Component({
  selector: 'page-core-course-list-mod-type',
  imports: [
    CoreComponentsModule,
    CoreCourseSectionComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'list-mod-type.html',
})
export class CoreCourseListModTypePage implements OnInit {
  private readonly params = inject(CoreNavParams);
  readonly title: string = this.params.get('title') ?? '';
  readonly courseId: number = this.params.get('courseId');
  readonly modName: string = this.params.get('modName');

  /** Only with the modules of the type, and without the sections that have none. */
  sections: CoreCourseSectionRecord[] = [];
  loaded = false;
  readonly downloadEnabled = false;

  private readonly course = inject(CoreCourseProvider);
  private readonly destroyRef = inject(DestroyRef);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly helper = inject(CoreCourseHelperProvider);

  ngOnInit(): void {
    void this.load({ acceptStale: true, onNewer: () => void this.load() });
  }

  async refreshData(refresher: CoreRefresherComponent): Promise<void> {
    await this.course.invalidateSections(this.courseId).catch(() => undefined);
    await this.load();
    refresher.complete();
  }

  private async load(preSets?: CoreSiteWSPreSets): Promise<void> {
    try {
      const sections = (await this.course.getSections(this.courseId, false, false, undefined, preSets))
        .map((section) => ({
          ...section,
          summary: '',
          modules: section.modules.filter((module) => this.matches(module)),
        }))
        .filter(({ modules }) => modules.length);
      this.helper.addHandlerDataForModules(sections, this.courseId);
      this.sections = sections;
    } catch (error) {
      if (!this.destroyRef.destroyed) {
        this.domUtils.showErrorModalDefault(error, 'core.course.errorloadcontents', true);
      }
    } finally {
      this.loaded = true;
    }
  }

  private matches({ modname, visibleoncoursepage }: CoreCourseModuleRecord): boolean {
    return isShown(visibleoncoursepage) && modname === this.modName;
  }
}
