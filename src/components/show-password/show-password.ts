import { type AfterViewInit, Component, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { CoreIconComponent } from '../icon/icon';

/** Wraps a password field and lets the user see what stands in it. */
@Component({
  selector: 'core-show-password',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<ng-content />
    <button
      type="button"
      class="core-icon-button"
      [attr.aria-label]="label | translate"
      [attr.aria-pressed]="shown"
      (mousedown)="$event.preventDefault()"
      (click)="toggle($event)"
    >
      <core-icon [name]="iconName" />
    </button>`,
  styleUrl: 'show-password.scss',
})
export class CoreShowPasswordComponent implements OnInit, AfterViewInit {
  /** Name of the field inside this element. */
  @Input() name = '';
  @Input() initialShown?: boolean | string;

  protected shown = false;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly utils = inject(CoreUtilsProvider);

  get label(): string {
    return this.shown ? 'core.hidepassword' : 'core.showpassword';
  }

  get iconName(): string {
    return this.shown ? 'eye-off' : 'eye';
  }

  ngOnInit(): void {
    this.shown = this.utils.isTrueOrOne(this.initialShown);
  }

  ngAfterViewInit(): void {
    this.apply();
  }

  /** The field keeps the focus, so that the keyboard stays open. */
  toggle(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    this.shown = !this.shown;
    this.apply();
  }

  private apply(): void {
    // The framework's own field sets the type of the one inside it.
    const field = this.element.querySelector<HTMLInputElement>(
      `:is(ion-input, input)[name="${CSS.escape(this.name)}"]`,
    );
    if (field) {
      field.type = this.shown ? 'text' : 'password';
    }
  }
}
