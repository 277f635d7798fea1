import { Injectable } from '@angular/core';

/** Treats the frames that the application shows inside its screens. */
@Injectable({ providedIn: 'root' })
export class CoreIframeUtilsProvider {
  /** A frame in a text of a site, before it comes to the screen. */
  treatTextFrame(frame: HTMLIFrameElement): void {
    frame.setAttribute('loading', 'lazy');
  }
}
