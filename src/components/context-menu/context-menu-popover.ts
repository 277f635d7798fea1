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

/** The list that a context menu opens. It follows its items while it is open. */
@Component({
  selector: 'core-context-menu-popover',
  imports: [CoreFormatTextDirective, CoreIconComponent, CoreLinkDirective, CoreTranslatePipe, IonSpinner, NgTemplateOutlet],
  templateUrl: 'context-menu-popover.html',
  styleUrl: 'context-menu-popover.scss',
})
export class CoreContextMenuPopoverComponent implements DoCheck {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly params = inject(CoreNavParams);
  private readonly popover = inject(CoreModalRef);

  protected readonly title = this.params.get<string | undefined>('title');
  protected readonly items = this.params.get<Signal<CoreContextMenuItemComponent[]>>('items');
  protected readonly uniqueId = this.params.get<string>('uniqueId');
  private readonly onChoose = this.params.get<(item: CoreContextMenuItemComponent) => void>('onChoose');
  private closing = false;

  ngDoCheck(): void {
    if (!this.items().length) {
      this.close();
    }
  }

  ionViewDidEnter(): void {
    this.rows()[0]?.focus();
  }

  protected choose(item: CoreContextMenuItemComponent): void {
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
    const rows = this.rows();
    const index = rows.indexOf(document.activeElement as HTMLElement);
    const targets: Record<string, number> = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: rows.length - 1 };

    if (event.key in targets) {
      event.preventDefault();
      rows[(targets[event.key] + rows.length) % rows.length]?.focus();
    } else if (event.key === 'Tab') {
      event.preventDefault();
      this.close();
    }
  }

  private rows(): HTMLElement[] {
    return Array.from(this.element.querySelectorAll<HTMLElement>('[role="menuitem"]'));
  }

  private close(): void {
    if (!this.closing) {
      this.closing = true;
      void this.popover.dismiss();
    }
  }
}
