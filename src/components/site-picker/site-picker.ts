import { Component, EventEmitter, Output } from '@angular/core';

/** Lets the user choose one of the accounts on the device. */
@Component({
  selector: 'core-site-picker',
  template: '',
})
export class CoreSitePickerComponent {
  @Output() readonly siteSelected = new EventEmitter<string>();
}
