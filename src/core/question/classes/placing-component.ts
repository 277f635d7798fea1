import { Directive, ElementRef, type OnDestroy, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';

import { CoreQuestionBaseComponent } from './base-question-component';

declare module '../server' {
  interface CoreQuestionRecord {
    loaded?: boolean;
  }
}

/** Base of the types whose items are put somewhere. It waits until both parts of the question stand on the screen. */
@Directive()
export abstract class CoreQuestionPlacingComponent extends CoreQuestionBaseComponent implements OnDestroy {
  protected readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly translate = inject(CoreTranslateProvider);
  protected destroyed = false;
  private readonly rendered = new Set<string>();

  ngOnDestroy(): void {
    this.destroyed = true;
  }

  textRendered(): void {
    this.partRendered('text');
  }

  areaRendered(): void {
    this.partRendered('area');
  }

  /** Brings the items and places to life. */
  protected abstract questionRendered(): void;

  protected inputOf(id: string): HTMLInputElement {
    return this.element.querySelector<HTMLInputElement>(`#${CSS.escape(id)}`)!;
  }

  private partRendered(part: string): void {
    this.rendered.add(part);
    if (this.rendered.size === 2 && !this.question.loaded) {
      void this.start();
    }
  }

  private async start(): Promise<void> {
    // A picture that is missing doesn't keep the others waiting.
    await this.domUtils.waitForImages(this.element);
    if (this.destroyed) {
      return;
    }
    try {
      this.questionRendered();
    } catch (error) {
      this.abort('Aborting because of an error parsing question.', error);
    }
    this.question.loaded = true;
    this.changes.markForCheck();
  }
}
