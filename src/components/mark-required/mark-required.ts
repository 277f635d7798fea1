/*
 * Keeps an asterisk icon at the end of a host element while its flag is set. Both input names
 * write to one field, and ngOnChanges, which Angular calls after setting the inputs, creates or
 * destroys the one asterisk component to match.
 */
import {
  Component,
  type ComponentRef,
  Directive,
  ElementRef,
  Input,
  type OnChanges,
  ViewContainerRef,
  inject,
} from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

@Component({
  selector: 'core-required-asterisk',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<span class="core-input-required-asterisk" [title]="requiredLabel | translate">
    <core-icon name="medical" [label]="requiredLabel | translate" />
  </span>`,
  styleUrl: 'mark-required.scss',
})
class RequiredAsteriskComponent {
  protected readonly requiredLabel = 'core.required';
}

/** Shows an asterisk behind the label of a field that has to be filled in, also where the label is a component itself. */
@Directive({ selector: '[core-mark-required], [coreMarkRequired]' })
export class CoreMarkRequiredComponent implements OnChanges {
  coreMarkRequired = false;

  private readonly container = inject(ViewContainerRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private asterisk?: ComponentRef<RequiredAsteriskComponent>;

  @Input('core-mark-required') set attribute(value: Flag) {
    this.coreMarkRequired = flag(value);
  }

  /** The same by its other name. */
  @Input('coreMarkRequired') set property(value: Flag) {
    this.coreMarkRequired = flag(value);
  }

  ngOnChanges(): void {
    if (!this.coreMarkRequired) {
      this.asterisk?.destroy();
      // Without this reset, a later change back to true would find the destroyed reference and
      // create no new asterisk.
      this.asterisk = undefined;
    } else if (!this.asterisk) {
      this.asterisk = this.container.createComponent(RequiredAsteriskComponent);
      // The container places a new component beside the host element, as its sibling, so the node
      // is moved inside to become the host's last child.
      this.element.append(this.asterisk.location.nativeElement);
    }
  }
}
