/*
 * Shows a course reduced to the activities of one type, still grouped by their sections. The
 * loader reads all sections, cuts them down to the wanted modules, and has the handler data added
 * when they are shown. It loads when the page starts, and again when a completion changes or when
 * waiting work has been sent.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { afterSending } from '@providers/offline/after-sending';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreCourseSectionComponent } from '../../components/section/section';
import { CoreCourseProvider, isShown } from '../../providers/course';
import { CoreCourseHelperProvider } from '../../providers/helper';
import type { CoreCourseModuleRecord, CoreCourseSectionRecord } from '../../server';

/**
 * Adds the page to the shared table of parameters, from which CoreNavParams takes the type of each
 * value below.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreCourseListModTypePage: { title: string; courseId: number; modName: string };
  }
}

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
  private readonly params = inject(CoreNavParams<'CoreCourseListModTypePage'>);
  readonly title: string = this.params.get('title') ?? '';
  readonly courseId: number = this.params.get('courseId');
  readonly modName: string = this.params.get('modName');

  readonly downloadEnabled = false;

  private readonly course = inject(CoreCourseProvider);
  private readonly helper = inject(CoreCourseHelperProvider);

  /** Only with the modules of the type, and without the sections that have none. */
  readonly sections = new CoreLoader<CoreCourseSectionRecord[]>({
    fetch: async ({ siteId, preSets }) => {
      // The handlers have to be there before onShown asks the helper for their data.
      await this.helper.handlersLoaded();

      // Each section is copied before it is changed, so the summary and the full list of modules
      // stay intact in the provider's answer. The modules themselves are not copied. With 3, 0 and
      // 2 matching modules in three sections, the first and the third remain, since a length of 0
      // counts as false.
      return (await this.course.getSections(this.courseId, false, false, siteId, preSets))
        .map((section) => ({
          ...section,
          summary: '',
          // The number of sections only limits the course page.
          hiddenbynumsections: 0,
          modules: section.modules.filter((module) => this.matches(module)),
        }))
        .filter(({ modules }) => modules.length);
    },
    // Applies to the sections of the whole course, because the page has no answer of its own for
    // one type.
    invalidate: (siteId) => this.course.invalidateSections(this.courseId, siteId),
    onShown: (sections) => this.helper.addHandlerDataForModules(sections, this.courseId),
    // Sections without a matching module are gone by now, so an empty list means that the course
    // has nothing of this type to show.
    isEmpty: (sections) => !sections.length,
    reloadOn: [CoreCourseProvider.COMPLETION_CHANGED],
    errorMessage: 'core.course.errorloadcontents',
  });

  constructor() {
    // What was sent can change what the site says about these activities, so the answer from
    // before is read again.
    afterSending(this.sections.siteId, () => this.sections.reload(true));
  }

  ngOnInit(): void {
    void this.sections.load();
  }

  /**
   * The type alone is not enough: a module that isn't shown on the course page is left out here
   * too.
   */
  private matches({ modname, visibleoncoursepage }: CoreCourseModuleRecord): boolean {
    return isShown(visibleoncoursepage) && modname === this.modName;
  }
}
