import { Component, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { isEmptyMarkup } from '@providers/utils/html';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { AddonModWorkshopHelperProvider } from '../../providers/helper';
import { type AddonModWorkshopSubmissionWork, AddonModWorkshopOfflineProvider } from '../../providers/offline';
import { AddonModWorkshopProvider } from '../../providers/workshop';
import type { AddonModWorkshopPlace, AddonModWorkshopRecord, AddonModWorkshopSiteSubmission } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModWorkshopEditSubmissionPage: {
      module: CoreCourseModuleRecord;
      courseId: number;
      /** Missing as long as the site has none. */
      submissionId?: number;
    };
  }
}

interface Content {
  place: AddonModWorkshopPlace;
  submission?: AddonModWorkshopSiteSubmission;
}

/** Whoever writes on in what was to be deleted wants to keep it. */
class SubmissionForm extends CoreForm<AddonModWorkshopSubmissionWork> {
  override save(): Promise<boolean> {
    this.value.deleted = undefined;

    return super.save();
  }
}

/** Where the user writes a submission, or changes it. */
@Component({
  selector: 'page-addon-mod-workshop-edit-submission',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'edit-submission.html',
})
export class AddonModWorkshopEditSubmissionPage implements OnInit {
  private readonly filters = inject(CoreFilterProvider);
  private readonly params = inject(CoreNavParams<'AddonModWorkshopEditSubmissionPage'>).data;
  readonly module = this.params.module;
  readonly component = AddonModWorkshopProvider.COMPONENT;
  workshop?: AddonModWorkshopRecord;

  private readonly helper = inject(AddonModWorkshopHelperProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);
  /** The title is markup for the site, and none for its writer. */
  private markup?: string;
  private typed = '';

  readonly form: SubmissionForm = new SubmissionForm({
    offline: inject(AddonModWorkshopOfflineProvider),
    asksBeforeLeaving: true,
    canStillSave: async ({ siteId, preSets }) => {
      const place = await this.workshops.getWorkshop(this.module.id, siteId, preSets);

      return this.helper.canWrite(place);
    },
    check: ({ title, content }) => ({
      title: isEmptyMarkup(title) && 'core.required',
      content: this.workshop?.submissiontext === 'required' && isEmptyMarkup(content) && 'core.required',
      files: this.workshop?.submissionfiles === 'required' && !this.form.files.length && 'addon.mod_workshop.addfile',
    }),
  });

  readonly content = new CoreLoader<Content>({
    fetch: async ({ siteId, preSets }) => {
      const place = await this.workshops.getWorkshop(this.module.id, siteId, preSets);
      const { submission } = place;
      if (this.params.submissionId && submission?.id !== this.params.submissionId) {
        // An empty form would take the place of what could not be read.
        throw new CoreError(this.translate.instant('addon.mod_workshop.submissiongone'));
      }

      return { place, submission };
    },
    invalidate: (siteId) => this.workshops.invalidateWorkshopData(this.module.id, siteId),
    onShown: (content) => this.show(content),
    hasUnsaved: () => this.form.isInUse,
    errorMessage: 'addon.mod_workshop.errorsubmission',
  });

  get title(): string {
    const { title = '' } = this.form.value;
    if (title !== this.markup) {
      this.markup = title;
      this.typed = this.filters.plain(title);
    }

    return this.typed;
  }

  set title(text: string) {
    this.typed = text;
    this.markup = this.form.value.title = this.textUtils.escapeHTML(text);
  }

  ngOnInit(): void {
    void this.content.load();
  }

  private show({ place, submission }: Content): void {
    const { workshop } = place;
    this.workshop = workshop;
    void this.form.begin({
      value: {
        kind: 'submission',
        workshopid: workshop.id,
        cmid: workshop.coursemodule,
        submissionid: submission?.id,
        title: submission?.title ?? '',
        // What isn't asked for any more stays on the site as it is.
        content: workshop.submissiontext === 'no' ? undefined : submission?.written || submission?.content || '',
        hasfiles: workshop.submissionfiles !== 'no',
      },
      files: submission?.attachmentfiles,
      askedAt: this.content.askedAt,
      isLocked: !this.helper.canWrite(place) || undefined,
      until: workshop.submissionend,
    });
  }
}
