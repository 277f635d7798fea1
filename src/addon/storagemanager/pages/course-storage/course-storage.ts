import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '@core/course/server';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonStorageManagerCourseStoragePage: { course: CoreCourseRecord };
  }
}

/** In milliseconds. */
const MEASURE_DELAY = 1000;

type StoredModule = CoreCourseModuleRecord & { totalSize: number };

interface StoredSection {
  id: number;
  name: string;
  /** Those that take up room. */
  modules: StoredModule[];
  totalSize: number;
  /** What is being downloaded may not take up room yet. */
  all: CoreCourseModuleRecord[];
}

interface CourseStorage {
  sections: StoredSection[];
  /** Of the whole course. */
  all: CoreCourseModuleRecord[];
  /** Of what the course shows beside its activities. */
  pageSize: number;
}

/** What is stored of a course, by section and activity, with the way to delete it. */
@Component({
  selector: 'page-addon-storagemanager-course-storage',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'course-storage.html',
  styleUrl: 'course-storage.scss',
})
export class AddonStorageManagerCourseStoragePage implements OnInit, OnDestroy {
  readonly course: CoreCourseRecord = inject(CoreNavParams<'AddonStorageManagerCourseStoragePage'>).get('course');

  private readonly courseProvider = inject(CoreCourseProvider);
  private readonly courseHelper = inject(CoreCourseHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly prefetchDelegate = inject(CoreCourseModulePrefetchDelegate);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  readonly storage = new CoreLoader<CourseStorage>({
    fetch: async ({ siteId, preSets }) => {
      const sections = await this.courseProvider.getSections(this.course.id, false, true, siteId, preSets);
      const all = sections.flatMap(({ modules }) => modules);
      const [sizes, pageSize] = await Promise.all([
        this.prefetchDelegate.getDownloadedSizes(all, this.course.id, siteId),
        this.filepool.getFilesSizeByComponent(siteId, CoreCourseProvider.COMPONENT, this.course.id),
        this.courseHelper.handlersLoaded(),
      ]);
      this.courseHelper.addHandlerDataForModules(sections, this.course.id, siteId);
      const stored = sections.map(({ id, name, modules }) => {
        const own = modules
          .map((module) => ({ ...module, totalSize: sizes.get(module.id) ?? 0 }))
          .filter(({ totalSize }) => totalSize);

        return { id, name, modules: own, totalSize: sum(own), all: modules };
      });

      return { sections: stored.filter(({ totalSize }) => totalSize), all, pageSize };
    },
    errorMessage: 'core.course.errorloadcontents',
  });

  /** Something may be on its way to the device while the page is open. */
  private readonly observer = inject(CoreEventsProvider).on(
    CoreCourseModulePrefetchDelegate.MODULE_STATUS_CHANGED,
    () => this.measureLater(),
    this.storage.siteId,
  );
  private timer?: ReturnType<typeof setTimeout>;

  ngOnInit(): void {
    void this.storage.load();
  }

  ngOnDestroy(): void {
    this.observer.off();
    clearTimeout(this.timer);
  }

  get totalSize(): number {
    const { sections = [], pageSize = 0 } = this.storage.value ?? {};

    return sum(sections) + pageSize;
  }

  async deleteForCourse(): Promise<void> {
    await this.deleteModules(this.storage.value!.all, this.totalSize, () =>
      this.filepool.removeFilesByComponent(this.storage.siteId, CoreCourseProvider.COMPONENT, this.course.id),
    );
  }

  async deleteForSection({ all, totalSize }: StoredSection): Promise<void> {
    await this.deleteModules(all, totalSize);
  }

  async deleteForModule(module: StoredModule): Promise<void> {
    await this.deleteModules([module], module.totalSize);
  }

  /** A course has hundreds of activities: not for each of them. */
  private measureLater(): void {
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      void this.storage.reload();
    }, MEASURE_DELAY);
  }

  private async deleteModules(
    modules: CoreCourseModuleRecord[],
    size: number,
    deleteRest?: () => Promise<void>,
  ): Promise<void> {
    const { siteId } = this.storage;
    try {
      await this.courseHelper.confirmRemoveFiles(this.textUtils.bytesToSize(size), modules, siteId);
    } catch {
      return;
    }
    const loading = this.domUtils.showModalLoading();
    try {
      await this.prefetchDelegate.removeModulesFiles(modules, this.course.id, siteId);
      await deleteRest?.();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordeletefile', true);
    } finally {
      // Also after a failure the page says what is really there.
      await this.storage.reload();
      loading.dismiss();
    }
  }
}

function sum(parts: { totalSize: number }[]): number {
  return parts.reduce((total, { totalSize }) => total + totalSize, 0);
}
