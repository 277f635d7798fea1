/*
 * Shows a profile field with the template that its plugin gave at the start. The handler's name is
 * found from the type of the field, and the inputs are gathered as members for the template
 * component, which does the rest.
 */
import { Component, Input, type OnInit, inject } from '@angular/core';
import type { FormGroup } from '@angular/forms';

import { profileFieldType } from '@core/user/providers/profile-field';
import {
  CoreUserProfileFieldDelegate,
  type CoreUserProfileFieldRecord,
} from '@core/user/providers/profile-field-delegate';

import { CoreSitePluginsTemplateComponent } from '../template/template';

/** A field of a kind that a plugin brings. */
@Component({
  selector: 'core-site-plugins-user-profile-field',
  imports: [CoreSitePluginsTemplateComponent],
  template: '<core-site-plugins-template [handler]="handler" [data]="data" />',
})
export class CoreSitePluginsUserProfileFieldComponent implements OnInit {
  @Input() field!: CoreUserProfileFieldRecord;
  @Input() edit = false;
  @Input() disabled = false;
  @Input() form?: FormGroup;
  @Input() signup = false;
  @Input() registerAuth?: string;

  protected handler?: string;
  protected data: Record<string, unknown> = {};

  private readonly delegate = inject(CoreUserProfileFieldDelegate);

  ngOnInit(): void {
    const { field, edit, disabled, form, signup, registerAuth } = this;
    this.handler = this.delegate.getEnabledHandler(profileFieldType(field))?.name;
    // Gathered once; the template component adds otherData to this very object and passes it to
    // the script, so it must not be shared.
    this.data = { field, edit, disabled, form, signup, registerAuth };
  }
}
