import {
  Component,
  ComponentRef,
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

  /** A class, an instance of one or, already made, what Angular's `createComponent` gave. */
  @Input() component?: unknown;
  /** Values for the component's properties. Changes inside the record reach the component too. */
  @Input() data?: Record<string, unknown> | null;

  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreDynamicComponent');
  private ref?: ComponentRef<any>;
  private given: Record<string, unknown> = {};

  /** What is shown. */
  get instance(): any {
    return this.ref?.instance;
  }

  ngOnChanges({ component }: SimpleChanges): void {
    if (component) {
      this.create();
    }
  }

  ngDoCheck(): void {
    if (this.ref && this.handOver(this.ref)) {
      this.ref.changeDetectorRef.detectChanges();
    }
  }

  private create(): void {
    this.container.clear();
    this.ref = undefined;
    this.given = {};

    if (!this.component) {
      return;
    }
    try {
      let ref: ComponentRef<unknown>;
      if (this.component instanceof ComponentRef) {
        ref = this.component;
        this.container.insert(ref.hostView);
      } else {
        const { component } = this;
        ref = this.container.createComponent(
          typeof component === 'function' ? (component as Type<unknown>) : typeOf(component),
        );
      }
      this.handOver(ref);
      this.ref = ref;
    } catch (error) {
      this.logger.error('The component could not be created', error);
    }
  }

  /** Sets what is new or has changed, and tells whether there was anything. */
  private handOver(ref: ComponentRef<any>): boolean {
    const data = this.data ?? {};
    const changed = Object.keys(data).filter(
      (name) => !(name in this.given) || !Object.is(this.given[name], data[name]),
    );
    const inputs = reflectComponentType(ref.componentType)?.inputs;

    for (const name of changed) {
      const input = inputs?.find(({ propName }) => propName === name);
      if (input) {
        ref.setInput(input.templateName, data[name]);
      } else {
        ref.instance[name] = data[name];
      }
      this.given[name] = data[name];
    }

    return changed.length > 0;
  }
}

/** The framework shows classes only, so this one's only instance is the given one. */
function typeOf(instance: object): Type<unknown> {
  const { ɵcmp: definition } = instance.constructor as unknown as { ɵcmp: object };

  return class {
    static ɵcmp = { ...definition, factory: () => instance, tView: null };
  };
}
