import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModScormScoRecord } from '../../classes/contents';

/** The entries of a package, with their state. */
@Component({
  selector: 'addon-mod-scorm-contents',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonItem, IonLabel, IonList],
  templateUrl: 'contents.html',
  styleUrl: 'contents.scss',
})
export class AddonModScormContentsComponent {
  @Input({ required: true }) toc!: AddonModScormScoRecord[];
  /** Id of the entry that is shown. */
  @Input() selected?: number;
  @Input() moduleId!: number;
  @Input() courseId!: number;
  @Input() showScores = false;
  /** Nothing can be opened for another reason. */
  @Input() isLocked = false;
  @Output() readonly chosen = new EventEmitter<AddonModScormScoRecord>();

  protected get visible(): AddonModScormScoRecord[] {
    return this.toc.filter(({ isvisible }) => isvisible);
  }

  protected canOpen({ prereq, launch }: AddonModScormScoRecord): boolean {
    return prereq && !!launch && !this.isLocked;
  }

  protected open(sco: AddonModScormScoRecord): void {
    if (this.canOpen(sco)) {
      this.chosen.emit(sco);
    }
  }
}
