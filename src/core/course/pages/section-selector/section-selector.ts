/*
 * Offers the sections of a course in a modal and closes it with the chosen one, or with nothing.
 * Everything it needs comes with the parameters, so it asks the site for nothing itself. For some
 * courses it first works out the progress of each section from its modules. When the modal has
 * opened, the focus goes to the section the user comes from.
 */
import { Component, ElementRef, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { moveInMenu } from '@providers/nav/menu-keys';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { countCompletion } from '../../classes/completion-count';
import { isListed } from '../../components/section/section';
import { CoreCourseProvider, isShown } from '../../providers/course';
import type { CoreCourseSectionRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /**
     * Only the sections are required. Without selected no entry counts as chosen, and without
     * course no progress is worked out.
     */
    CoreCourseSectionSelectorPage: {
      sections: CoreCourseSectionRecord[];
      selected?: CoreCourseSectionRecord;
      course?: CoreCourseRecord;
    };
  }
}

/** Lets the user choose a section of a course. It gives back the section. */
@Component({
  selector: 'page-core-course-section-selector',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'section-selector.html',
  styleUrl: 'section-selector.scss',
})
export class CoreCourseSectionSelectorPage {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly params = inject(CoreNavParams<'CoreCourseSectionSelectorPage'>);
  private readonly viewCtrl = inject(CoreModalRef);

  readonly sections: CoreCourseSectionRecord[] = this.params.get('sections') ?? [];
  readonly selected: CoreCourseSectionRecord | undefined = this.params.get('selected');
  readonly courseId?: number;
  readonly stealthModulesSectionId = CoreCourseProvider.STEALTH_MODULES_SECTION_ID;

  constructor() {
    const course: CoreCourseRecord | undefined = this.params.get('course');
    this.courseId = course?.id;

    // Number() makes "1" and 1 the same. The last condition only excludes an explicit false, so a
    // record that lacks the field still gets its progress.
    if (
      course?.enablecompletion &&
      Number(course.courseformatoptions?.coursedisplay) === 1 &&
      course.completionusertracked !== false
    ) {
      for (const section of this.sections) {
        const { complete, total } = countCompletion(section.modules);
        // With 3 of 4 done this is 75. A section with nothing to complete has a total of 0 and
        // keeps the progress it came with, since 0 / 0 would give NaN. The value is written to the
        // section itself, not to a copy.
        section.progress = total ? (complete / total) * 100 : section.progress;
      }
    }
  }

  /**
   * A template only reaches members of its class, so the imported functions are made available
   * here.
   */
  protected readonly isListed = isListed;
  protected readonly moveInMenu = moveInMenu;

  /** From where the user is, the next section is one key away, also in a long course. */
  ionViewDidEnter(): void {
    // Waits for the page to have entered, because the entries have to be there to take the focus.
    // Without a marked entry nothing happens.
    this.element.querySelector<HTMLElement>('[aria-current]')?.focus();
  }

  /**
   * Compares the ids as numbers, so that "3" and 3 are the same section.
   */
  isSelected({ id }: CoreCourseSectionRecord): boolean {
    return !!this.selected && Number(id) === Number(this.selected.id);
  }

  isHidden({ visible }: CoreCourseSectionRecord): boolean {
    return !isShown(visible);
  }

  selectSection(section: CoreCourseSectionRecord): void {
    // Only an explicit false refuses the choice, and the modal then stays open. A section that
    // lacks the field can be chosen.
    if (section.uservisible !== false) {
      void this.viewCtrl.dismiss(section);
    }
  }

  closeModal(): void {
    // Closes without a value, by which the opener can tell this from a choice.
    void this.viewCtrl.dismiss();
  }
}
