import {
  Component,
  type ComponentRef,
  type DoCheck,
  Input,
  type OnChanges,
  type SimpleChanges,
  type Type,
  ViewChild,
  ViewContainerRef,
  inject,
  reflectComponentType,
} from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';

/** Shows a component that is only known at run time. Until there is one, its own content stands in for it. */
@Component({
  selector: 'core-dynamic-component',
  template: `@if (!instance) {
      <ng-content />
    }
    <ng-container #dynamicComponent />`,
  styles: `
    :host {
      display: contents;
    }
  `,
})
export class CoreDynamicComponent implements OnChanges, DoCheck {
  @ViewChild('dynamicComponent', { read: ViewContainerRef, static: true }) private container!: ViewContainerRef;

  /** A class or, already made, an instance. */
  @Input() component?: unknown;
  /** Values for the component's properties. Changes inside the record reach the component too. */
  @Input() data?: Record<string, unknown> | null;

  instance?: any;

  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreDynamicComponent');
  private ref?: ComponentRef<unknown>;
  private given: Record<string, unknown> = {};

  ngOnChanges({ component }: SimpleChanges): void {
    if (component) {
      this.create();
    }
  }

  ngDoCheck(): void {
    if (this.instance && this.handOver()) {
      this.ref?.changeDetectorRef.detectChanges();
    }
  }

  private create(): void {
    this.container.clear();
    this.ref = undefined;
    this.instance = undefined;
    this.given = {};

    if (typeof this.component !== 'function') {
      this.instance = this.component;

      return;
    }
    try {
      this.ref = this.container.createComponent(this.component as Type<unknown>);
      this.instance = this.ref.instance;
      this.handOver();
    } catch (error) {
      this.logger.error('The component could not be created', error);
    }
  }

  /** Sets what is new or has changed, and tells whether there was anything. */
  private handOver(): boolean {
    const data = this.data ?? {};
    const changed = Object.keys(data).filter((name) => !(name in this.given) || !Object.is(this.given[name], data[name]));
    const inputs = this.ref && reflectComponentType(this.ref.componentType)?.inputs;

    for (const name of changed) {
      const input = inputs?.find(({ propName }) => propName === name);
      if (input) {
        this.ref!.setInput(input.templateName, data[name]);
      } else {
        this.instance[name] = data[name];
      }
      this.given[name] = data[name];
    }

    return changed.length > 0;
  }
}
