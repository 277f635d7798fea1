import { NgTemplateOutlet } from '@angular/common';
import { Component, type DoCheck, ElementRef, type Signal, inject } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreFormatTextDirective } from '@directives/format-text/format-text';
import { CoreLinkDirective } from '@directives/link';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreIconComponent } from '../icon/icon';
import type { CoreContextMenuItemComponent } from './context-menu-item';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreContextMenuPopoverComponent: {
      title?: string;
      items: Signal<CoreContextMenuItemComponent[]>;
      uniqueId: string;
      onChoose: (item: CoreContextMenuItemComponent) => void;
    };
  }
}

/** Icons that say whether an item is chosen, with the same in words. */
const CHOICES: Record<string, { role: string; checked: boolean }> = {
  'radio-button-on': { role: 'menuitemradio', checked: true },
  'radio-button-off': { role: 'menuitemradio', checked: false },
  'checkbox-outline': { role: 'menuitemcheckbox', checked: true },
  'square-outline': { role: 'menuitemcheckbox', checked: false },
};

/** The list that a context menu opens. It follows its items while it is open. */
@Component({
  selector: 'core-context-menu-popover',
  imports: [
    CoreFormatTextDirective,
    CoreIconComponent,
    CoreLinkDirective,
    CoreTranslatePipe,
    IonSpinner,
    NgTemplateOutlet,
  ],
  templateUrl: 'context-menu-popover.html',
  styleUrl: 'context-menu-popover.scss',
})
export class CoreContextMenuPopoverComponent implements DoCheck {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly params = inject(CoreNavParams<'CoreContextMenuPopoverComponent'>);
  private readonly popover = inject(CoreModalRef);

  protected readonly title = this.params.get('title');
  protected readonly items = this.params.get('items');
  protected readonly uniqueId = this.params.get('uniqueId');
  private readonly onChoose = this.params.get('onChoose');
  protected readonly choices = CHOICES;
  private closing = false;
  private arrive!: () => void;
  private readonly arrival = new Promise<void>((resolve) => (this.arrive = resolve));

  ngDoCheck(): void {
    if (!this.items().length) {
      this.close();
    }
  }

  ionViewDidEnter(): void {
    this.element.querySelector<HTMLElement>('[role^="menuitem"]')?.focus();
    this.arrive();
  }

  protected async choose(item: CoreContextMenuItemComponent): Promise<void> {
    // A menu that is still coming would take the focus from what the choice opens.
    await this.arrival;
    if (this.closing) {
      return;
    }
    this.onChoose(item);

    // The link itself opens its address.
    if (!item.href) {
      item.action.emit(() => this.close());
    }
    if (item.href || item.closeOnClick) {
      this.close();
    }
  }

  protected onKey(event: KeyboardEvent): void {
    if (event.key === 'Tab') {
      event.preventDefault();
      this.close();
    }
  }

  private close(): void {
    if (!this.closing) {
      this.closing = true;
      void this.popover.dismiss();
    }
  }
}
