import { Component, Input, type OnInit, inject } from '@angular/core';
import { FormBuilder, type FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

/** Asks for the password of a quiz. */
@Component({
  selector: 'addon-mod-quiz-access-password',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, ReactiveFormsModule],
  template: `
    <h2 class="core-heading">{{ 'addon.mod_quiz.quizpassword' | translate }}</h2>
    <p>{{ 'addon.mod_quiz.requirepasswordmessage' | translate }}</p>
    <div [formGroup]="form">
      <core-show-password name="quizpassword">
        <input
          type="password"
          id="addon-mod_quiz-accessrule-password-input"
          class="core-input"
          core-auto-focus
          name="quizpassword"
          formControlName="quizpassword"
          autocomplete="off"
          [placeholder]="'addon.mod_quiz.quizpassword' | translate"
          [attr.aria-label]="'addon.mod_quiz.quizpassword' | translate"
        />
      </core-show-password>
    </div>
  `,
})
export class AddonModQuizAccessPasswordComponent implements OnInit {
  @Input() form!: FormGroup;

  private readonly builder = inject(FormBuilder);

  ngOnInit(): void {
    this.form.addControl('quizpassword', this.builder.control('', Validators.required));
  }
}
