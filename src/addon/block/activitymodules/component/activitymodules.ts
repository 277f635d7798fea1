/*
 * Lists each type of activity in a course once, by name, and opens a page with the activities of
 * the type that is tapped. The loader calls `getEntries`, which goes through the sections of the
 * course, and the template shows what it gives. Here `instanceId` is used as the id of the course.
 */
import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreCourseProvider, isShown } from '@core/course/providers/course';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';

/**
 * One row of the list. `name` is for reading, while `modName` is the type itself, which tracks the
 * row and goes to the page that it opens.
 */
interface Entry {
  name: string;
  icon: string;
  modName: string;
}

/** The kinds of activity that a course holds. */
@Component({
  selector: 'addon-block-activitymodules',
  imports: [CoreComponentsModule, CoreCourseComponentsModule, CorePipesModule, IonItem, IonLabel, IonList],
  template: `<div class="core-block-header">
      <h2>{{ 'addon.block_activitymodules.pluginname' | translate }}</h2>
    </div>
    <core-loaded inline [by]="content">
      @if (content.value?.length) {
        <ion-list>
          @for (entry of content.value; track entry.modName) {
            <ion-item button [detail]="false" (click)="open(entry)">
              <core-course-module-icon slot="start" [src]="entry.icon" />
              <ion-label class="ion-text-wrap">{{ entry.name }}</ion-label>
            </ion-item>
          }
        </ion-list>
      }
    </core-loaded>`,
})
export class AddonBlockActivityModulesComponent extends CoreBlockBaseComponent {
  /**
   * Both functions use `course`, a field that is set further down. That works because they run
   * later, when the loader calls them.
   */
  override readonly content = new CoreLoader<Entry[]>({
    fetch: (load) => this.getEntries(load),
    invalidate: (siteId) => this.course.invalidateSections(this.instanceId, siteId),
    errorMessage: 'core.course.errorloadcontents',
  });

  private readonly course = inject(CoreCourseProvider);
  private readonly modules = inject(CoreCourseModuleDelegate);
  /**
   * Optional, so the block can also be made where there is no navigation; a tap then does nothing.
   */
  private readonly nav = inject(CoreNavController, { optional: true });

  open({ name, modName }: Entry): void {
    void this.nav?.push('CoreCourseListModTypePage', { title: name, courseId: this.instanceId, modName });
  }

  private async getEntries({ siteId, preSets }: CoreLoad): Promise<Entry[]> {
    // Keyed by type, so the first visible activity of a type makes the entry: two forums and a
    // quiz give two rows.
    const entries = new Map<string, Entry>();

    for (const { modules } of await this.course.getSections(this.instanceId, false, true, siteId, preSets)) {
      for (const { modname, modnametranslated, uservisible, visibleoncoursepage } of modules) {
        // A label is part of the course page and has no page of its own. The list of a type leaves out what is hidden.
        if (uservisible !== false && isShown(visibleoncoursepage) && modname !== 'label' && !entries.has(modname)) {
          // The type's own name stands in when the translated one is missing or empty.
          entries.set(modname, {
            name: modnametranslated || modname,
            icon: this.modules.getIconSrcForType(modname),
            modName: modname,
          });
        }
      }
    }

    // Sorted by the names that are shown, in the order of the user's language, not by type or
    // place in the course.
    return [...entries.values()].sort((a, b) => a.name.localeCompare(b.name));
  }
}
