import { Component, Input, type OnInit, inject } from '@angular/core';
import { FormBuilder, type FormGroup } from '@angular/forms';

import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModQuizQuizRecord } from '../providers/helper';

/** Says that an attempt goes on without a connection, with what the device knows of it. */
@Component({
  selector: 'addon-mod-quiz-access-offline-attempts',
  imports: [CorePipesModule],
  template: `
    <h2 class="core-heading">{{ 'core.settings.synchronization' | translate }}</h2>
    <p>{{ 'addon.mod_quiz.confirmcontinueoffline' | translate: { $a: quiz.syncTimeReadable || '–' } }}</p>
  `,
})
export class AddonModQuizAccessOfflineAttemptsComponent implements OnInit {
  @Input() quiz!: AddonModQuizQuizRecord;
  @Input() form!: FormGroup;

  private readonly builder = inject(FormBuilder);

  ngOnInit(): void {
    this.form.addControl('confirmdatasaved', this.builder.control('1'));
  }
}
