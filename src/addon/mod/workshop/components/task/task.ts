import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModWorkshopTaskRecord } from '../../server';

/** Icon, colour and words for how a task stands. */
const STATES: Record<string, [icon: string, color: string | undefined, text: string]> = {
  '': ['close-circle', 'danger', 'addon.mod_workshop.tasktodo'],
  '1': ['checkmark-circle', 'success', 'addon.mod_workshop.taskdone'],
  info: ['information-circle', 'info', 'addon.mod_workshop.taskinfo'],
};

/** Something that the user has to do in a phase. A tap leads to where it is done. */
@Component({
  selector: 'addon-mod-workshop-task',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonItem, IonLabel],
  template: `@if (task.code !== 'submit' && task.link) {
      <a class="addon-mod_workshop-link" core-link [href]="task.link" (click)="left.emit()">
        <ion-item class="addon-mod_workshop-task" [class.item-dimmed]="dimmed" [detail]="false">
          <core-icon slot="start" [name]="state[0]" [color]="state[1]" [label]="state[2] && (state[2] | translate)" />
          <ion-label>
            <h2>{{ task.title | corePlain }}</h2>
            @if (task.details) {
              <core-format-text filter="false" [text]="task.details" />
            }
          </ion-label>
          <core-icon slot="end" name="open" [label]="'core.openinbrowser' | translate" />
        </ion-item>
      </a>
    } @else {
      <ion-item
        class="addon-mod_workshop-task"
        [class.item-dimmed]="dimmed"
        [button]="task.code === 'submit'"
        [detail]="false"
        (click)="task.code === 'submit' && submit.emit()"
      >
        <core-icon slot="start" [name]="state[0]" [color]="state[1]" [label]="state[2] && (state[2] | translate)" />
        <ion-label>
          <h2>{{ task.title | corePlain }}</h2>
          @if (task.details) {
            <core-format-text filter="false" [text]="task.details" />
          }
        </ion-label>
      </ion-item>
    }`,
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopTaskComponent {
  @Input({ required: true }) task!: AddonModWorkshopTaskRecord;
  /** It can't be done now. */
  @Input() dimmed = false;
  /** The user wants to write the submission. */
  @Output() readonly submit = new EventEmitter<void>();
  /** The user has gone to a page of the site, which may change the workshop. */
  @Output() readonly left = new EventEmitter<void>();

  protected get state(): [icon: string, color: string | undefined, text: string] {
    const { completed } = this.task;
    if (completed === undefined || completed === null) {
      return ['radio-button-off', undefined, ''];
    }
    // Sites write 0, 1 and the like in several ways.
    const name = completed === 0 || completed === false ? '' : completed === true ? '1' : String(completed);

    return STATES[name] ?? ['', undefined, ''];
  }
}
