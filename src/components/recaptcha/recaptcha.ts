import { Component, Input } from '@angular/core';

/** Stands in a form for the test that its user is human, and writes the answer into the form's record. */
@Component({
  selector: 'core-recaptcha',
  template: '',
})
export class CoreRecaptchaComponent {
  @Input() model?: Record<string, any> | null;
  /** Without it there is no test. */
  @Input() publicKey?: string | null;
  /** The field of the record that receives the answer. */
  @Input() modelValueName = 'recaptcharesponse';
  /** The current site's when not given. */
  @Input() siteUrl?: string | null;
}
