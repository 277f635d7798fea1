import {
  type AfterViewChecked,
  Component,
  ElementRef,
  Injector,
  Input,
  type OnChanges,
  type SimpleChanges,
  type Type,
  ViewChild,
  inject,
} from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';
import { CoreLoggerProvider } from '@providers/logger';
import { onSitePlugins } from '@providers/site-handlers';

import type { CoreBlockBaseComponent } from '../../classes/base-component';
import { CoreBlockDelegate } from '../../providers/delegate';
import type { CoreBlockRecord } from '../../server';

/** Shows one block. A block that no feature knows takes no room. */
@Component({
  selector: 'core-block',
  imports: [CoreComponentsModule],
  template: `@if (loaded && componentClass && block.visible) {
    <div [class]="class">
      <core-dynamic-component [component]="componentClass" [data]="data" />
    </div>
  }`,
  styles: `
    :host {
      --core-column: 100%;
      --core-empty-height: 0;
      --core-empty-image: 96px;
      display: block;
      max-width: 72rem;
      margin-inline: auto;
    }
    /* As much as the title and the spinner, while the code that shows them is loaded. */
    :host(.core-block-loads) {
      min-height: 176px;
    }
  `,
})
export class CoreBlockComponent implements AfterViewChecked, OnChanges {
  @ViewChild(CoreDynamicComponent) dynamicComponent?: CoreDynamicComponent;

  @Input({ required: true }) block!: CoreBlockRecord;
  @Input() contextLevel = '';
  @Input() instanceId = 0;
  /** Handed on to the block's own component, entry by entry. */
  @Input() extraData: Record<string, unknown> = {};

  loaded = false;
  componentClass?: Type<CoreBlockBaseComponent>;
  class = '';
  data: Record<string, unknown> = {};

  private readonly delegate = inject(CoreBlockDelegate);
  private readonly element: HTMLElement = inject(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreBlockComponent');

  private wasShown = false;

  constructor() {
    // A plugin of the site may bring the block's handler after the block has been placed.
    onSitePlugins(() => this.componentClass || void this.initBlock());
  }

  /** The shown component keeps its record, so that only what changed reaches it. */
  ngOnChanges({ block }: SimpleChanges): void {
    if (block) {
      void this.initBlock();
    }
    for (const [name, value] of Object.entries(this.extraData ?? {})) {
      if (this.data[name] !== value) {
        this.data[name] = value;
      }
    }
  }

  /** Pages tell by the class which blocks are still to come. A block that loads once more keeps its place. */
  ngAfterViewChecked(): void {
    if (!this.wasShown) {
      const instance = this.dynamicComponent?.instance as Partial<CoreBlockBaseComponent> | undefined;
      this.wasShown = instance ? instance.loaded !== false : this.loaded;
      this.element.classList.toggle('core-block-loads', !this.wasShown);
    }
  }

  /** The site may have given the block other contents or settings since. */
  async initBlock(): Promise<void> {
    const { block } = this;
    try {
      const data = await this.delegate.getDisplayDataFor(this.injector, block, this.contextLevel, this.instanceId);
      if (data && block === this.block) {
        this.data = {
          title: data.title,
          block,
          contextLevel: this.contextLevel,
          instanceId: this.instanceId,
          link: data.link,
          linkParams: data.linkParams,
          ...this.extraData,
        };
        this.class = data.class ?? '';
        this.componentClass = data.component;
      }
    } catch (error) {
      this.logger.warn(`The block "${this.block.name}" can't be shown`, error);
    }
    this.loaded ||= block === this.block;
  }

  async doRefresh(): Promise<void> {
    await (this.dynamicComponent?.instance as Partial<CoreBlockBaseComponent> | undefined)?.doRefresh?.();
  }
}
