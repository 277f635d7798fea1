import { Component, type ElementRef, ViewChild, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';

/** Shows a picture over the whole screen. It can be enlarged with two fingers, a double tap, the enter key, or the wheel with Ctrl. */
@Component({
  selector: 'page-core-viewer-image',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'image.html',
  styleUrl: 'image.scss',
})
export class CoreViewerImagePage {
  private readonly modal = inject(CoreModalRef);
  private readonly params = inject(CoreNavParams);

  readonly title = this.params.get<string>('title') || inject(CoreTranslateProvider).instant('core.imageviewer');
  readonly image = this.params.get<string>('image');
  readonly component = this.params.get<string>('component');
  readonly componentId = this.params.get<string | number>('componentId');

  @ViewChild('pane') private pane!: ElementRef<HTMLElement>;
  @ViewChild('picture') private picture!: ElementRef<HTMLImageElement>;

  private readonly fingers = new Map<number, PointerEvent>();
  private zoom = 1;

  closeModal(): void {
    void this.modal.dismiss();
  }

  /** Without a point, as with a key, at the middle. */
  toggleZoom(point = { clientX: innerWidth / 2, clientY: innerHeight / 2 }): void {
    this.zoomTo(this.zoom > 1 ? 1 : this.fullZoom, point);
  }

  wheel(event: WheelEvent): void {
    if (event.ctrlKey) {
      event.preventDefault();
      this.zoomTo(this.zoom * Math.exp(-event.deltaY / 200), event);
    }
  }

  fingerDown(event: PointerEvent): void {
    if (event.pointerType === 'touch') {
      this.fingers.set(event.pointerId, event);
    }
  }

  fingerMove(event: PointerEvent): void {
    const before = [...this.fingers.values()];
    if (!this.fingers.has(event.pointerId) || before.length !== 2) {
      return;
    }
    this.fingers.set(event.pointerId, event);
    const after = [...this.fingers.values()];
    this.zoomTo((this.zoom * distance(after)) / (distance(before) || 1), {
      clientX: (after[0].clientX + after[1].clientX) / 2,
      clientY: (after[0].clientY + after[1].clientY) / 2,
    });
  }

  fingerUp({ pointerId }: PointerEvent): void {
    this.fingers.delete(pointerId);
  }

  /** Shows the picture at its own size, and a small one twice as large as the screen. */
  private get fullZoom(): number {
    const { clientWidth, clientHeight } = this.pane.nativeElement;
    const { naturalWidth, naturalHeight } = this.picture.nativeElement;

    return Math.max(2, naturalWidth / clientWidth, naturalHeight / clientHeight);
  }

  /** What lies under the given point stays there. */
  private zoomTo(zoom: number, { clientX, clientY }: { clientX: number; clientY: number }): void {
    const pane = this.pane.nativeElement;
    const box = this.picture.nativeElement.getBoundingClientRect();
    const [x, y] = [(clientX - box.left) / box.width, (clientY - box.top) / box.height];

    this.zoom = Math.min(2 * this.fullZoom, Math.max(1, zoom));
    pane.style.setProperty('--zoom', String(this.zoom));
    const enlarged = this.picture.nativeElement.getBoundingClientRect();
    pane.scrollBy(enlarged.left + x * enlarged.width - clientX, enlarged.top + y * enlarged.height - clientY);
  }
}

function distance([first, second]: PointerEvent[]): number {
  return Math.hypot(first.clientX - second.clientX, first.clientY - second.clientY);
}
