import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';

import { CoreTranslatePipe } from '@pipes/translate';
import type { CoreGroupInfoRecord } from '@providers/groups';

/** Lets the user choose one of the groups of an activity. For an activity without groups it shows nothing. */
@Component({
  selector: 'core-group-selector',
  imports: [CoreTranslatePipe, IonItem, IonSelect, IonSelectOption],
  templateUrl: 'group-selector.html',
})
export class CoreGroupSelectorComponent {
  /** As `CoreGroupsProvider.getActivityGroupInfo` gives it. */
  @Input() groupInfo?: CoreGroupInfoRecord;
  /** The id of the chosen group, 0 for all participants. */
  @Input() selected = 0;
  @Input() labelId?: string;
  @Output() readonly selectedChange = new EventEmitter<number>();

  protected get label(): string {
    return this.groupInfo?.separateGroups ? 'core.groupsseparate' : 'core.groupsvisible';
  }
}
