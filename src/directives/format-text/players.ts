import type { ComponentRef, Type, ViewContainerRef } from '@angular/core';

/** Class of what a learner has begun with, and would lose if it were made anew. */
export const UNDER_WAY = 'core-under-way';

interface Player {
  src: string;
  component: ComponentRef<unknown>;
}

type MovableParent = Element & { moveBefore?(node: Element, child: Element | null): void };

/**
 * The players of one text. A text that comes again, because somebody has changed a word in it, takes over those that are
 * under way, where the web view can move a frame without loading it again.
 */
export class TextPlayers {
  private readonly players: Player[] = [];
  /** Out of the old text, and not in the new one yet. */
  private waiting: Player[] = [];
  private place?: MovableParent;

  constructor(private readonly container: ViewContainerRef) {}

  /** Puts a player in the place of a frame. */
  show(type: Type<unknown>, frame: Element, inputs: { src: string } & Record<string, unknown>): void {
    const known = this.waiting.find(({ src }) => src === inputs.src);
    if (known) {
      this.waiting = this.waiting.filter((player) => player !== known);
      (frame.parentElement as MovableParent).moveBefore!(known.component.location.nativeElement, frame);
      frame.remove();

      return;
    }
    const component = this.container.createComponent(type);
    Object.entries(inputs).forEach(([name, value]) => component.setInput(name, value));
    frame.replaceWith(component.location.nativeElement);
    this.players.push({ src: inputs.src, component });
  }

  /** Before the old text goes. */
  takeOut(): void {
    for (const player of this.players.filter((candidate) => !this.waiting.includes(candidate))) {
      const element = player.component.location.nativeElement as Element;
      if (element.isConnected && element.classList.contains(UNDER_WAY) && 'moveBefore' in element) {
        this.place ??= document.body.appendChild(document.createElement('div'));
        this.place.setAttribute('hidden', '');
        this.place.moveBefore!(element, null);
        this.waiting.push(player);
      } else {
        player.component.destroy();
      }
    }
    this.players.splice(0, Infinity, ...this.waiting);
  }

  /** Once the new text is there: for those that are left it has no place. */
  drop(): void {
    for (const player of this.waiting) {
      this.players.splice(this.players.indexOf(player), 1);
      player.component.destroy();
    }
    this.waiting = [];
    this.place?.remove();
    this.place = undefined;
  }
}
