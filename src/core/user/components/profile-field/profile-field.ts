import { Component, Injector, Input, type OnInit, inject } from '@angular/core';
import type { FormGroup } from '@angular/forms';

import { type Flag, flag } from '@classes/flag';
import { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';
import { onSitePlugins } from '@providers/site-handlers';

import { CoreUserProfileFieldDelegate, type CoreUserProfileFieldRecord } from '../../providers/profile-field-delegate';

/** Shows or edits a field that a site has added to its users' profiles, with the component of the field's type. */
@Component({
  selector: 'core-user-profile-field',
  imports: [CoreDynamicComponent],
  template: '<core-dynamic-component [component]="component" [data]="data" />',
})
export class CoreUserProfileFieldComponent implements OnInit {
  @Input() field?: CoreUserProfileFieldRecord | null;
  @Input({ transform: flag }) edit: Flag = false;
  @Input({ transform: flag }) signup: Flag = false;
  /** Receives the control of a field that is edited. */
  @Input() form?: FormGroup;
  @Input() registerAuth?: string;
  @Input() contextLevel?: string | null;
  @Input() contextInstanceId?: string | number | null;
  @Input() courseId?: string | number | null;

  component?: unknown;
  data?: Record<string, unknown>;

  private readonly delegate = inject(CoreUserProfileFieldDelegate);
  private readonly injector = inject(Injector);

  constructor() {
    // The site may bring what shows the field after the record was drawn, which stays.
    onSitePlugins(() => this.edit || void this.ngOnInit());
  }

  async ngOnInit(): Promise<void> {
    const { field, edit, signup, form, registerAuth, contextLevel, contextInstanceId, courseId } = this;
    if (field) {
      this.data = { field, edit, signup, form, registerAuth, contextLevel, contextInstanceId, courseId };
      this.component = await this.delegate.getComponent(this.injector, field);
    }
  }
}
