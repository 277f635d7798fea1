import { Component, Input, type OnInit, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModLessonHelperProvider } from '../../providers/helper';
import { AddonModLessonProvider } from '../../providers/lesson';
import type { AddonModLessonRecord, AddonModLessonReportRecord } from '../../server';

/** The site's report with its times in words. */
export interface AddonModLessonReportOverview extends AddonModLessonReportRecord {
  avetimeReadable: string;
  hightimeReadable: string;
  lowtimeReadable: string;
}

interface Report {
  groupInfo: CoreGroupInfoRecord;
  group: number;
  selectedGroupName: string;
  overview?: AddonModLessonReportOverview;
}

/** How the users of a group have fared, with the way to each of them. */
@Component({
  selector: 'addon-mod-lesson-reports',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'reports.html',
  styleUrl: '../../lesson.scss',
})
export class AddonModLessonReportsComponent implements OnInit {
  @Input({ required: true }) lesson!: AddonModLessonRecord;
  @Input({ required: true }) courseId!: number;

  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModLessonHelperProvider);
  private readonly lessons = inject(AddonModLessonProvider);
  private readonly nav = inject(CoreNavController);
  private readonly time = inject(CoreTimeUtilsProvider);

  readonly report = new CoreLoader<Report, { group?: number }>({
    choices: {},
    fetch: async ({ siteId, preSets, unchosen, choices }) => {
      const groupInfo = await this.groups.getActivityGroupInfo(this.lesson.coursemodule, siteId, unchosen);
      const group = this.groups.validateGroupId(choices.group ?? 0, groupInfo);
      const overview = await this.lessons.getReport(this.lesson.id, group, siteId, preSets);

      return {
        groupInfo,
        group,
        selectedGroupName: (group && groupInfo.groups.find(({ id }) => id === group)?.name) || '',
        overview: overview ? this.describe(overview) : undefined,
      };
    },
    invalidate: (siteId) =>
      Promise.all([
        this.groups.invalidateActivityGroupInfo(this.lesson.coursemodule, siteId),
        this.lessons.invalidateReport(this.lesson.id, siteId),
      ]),
    reloadOnReturn: true,
    errorMessage: 'addon.mod_lesson.errorreport',
  });

  ngOnInit(): void {
    void this.report.load();
  }

  setGroup(group: number): void {
    void this.report.choose({ group });
  }

  openStudent(userId: number): void {
    void this.nav.push('AddonModLessonUserRetakePage', {
      courseId: this.courseId,
      lessonId: this.lesson.id,
      userId,
    });
  }

  protected formatShare(percentage: number): string {
    return this.helper.formatShare(percentage);
  }

  private describe(overview: AddonModLessonReportRecord): AddonModLessonReportOverview {
    const read = (seconds?: number | null): string =>
      typeof seconds === 'number' ? this.time.formatTime(seconds) : '';

    return {
      ...overview,
      avetimeReadable: read(overview.avetime),
      hightimeReadable: read(overview.hightime),
      lowtimeReadable: read(overview.lowtime),
    };
  }
}
