/*
 * Takes the markup of a marker question apart and builds it up again as one that can be worked
 * with. The work has two steps: prepare() stores the zones, the read-only state and the markup to
 * show, and questionRendered() then needs that markup in the page to draw the zones and start the
 * handling of the markers. The zones are kept in the component between the two steps.
 */
import { Component } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionPlacingComponent } from '@core/question/classes/placing-component';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { type AddonQtypeDdMarkerZone, AddonQtypeDdMarkerGraphicsApi } from './classes/graphics_api';
import { AddonQtypeDdMarkerQuestion } from './classes/ddmarker';

/** A picture on which the user puts markers where they belong. */
@Component({
  selector: 'addon-qtype-ddmarker',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, CoreQuestionComponentsModule],
  templateUrl: '../ddimageortext/ddimageortext.html',
  host: { class: 'addon-qtype-ddmarker-container' },
})
export class AddonQtypeDdMarkerComponent extends CoreQuestionPlacingComponent {
  private dropZones: Record<string, AddonQtypeDdMarkerZone> = {};

  constructor() {
    super('AddonQtypeDdMarkerComponent');
  }

  /**
   * False means that the area, the form or the picture is missing; the question is then left as it
   * was.
   */
  protected prepare(element: HTMLElement): boolean {
    const { question } = this;
    const { initObjects, amdArgs = [] } = question;
    const area = element.querySelector('.ddarea');
    const form = element.querySelector('.ddform');
    const picture = area?.querySelector('.dropbackground');
    if (!area || !form || !picture) {
      return false;
    }
    // The settings come either by name or by position: 1 is the picture's address, 2 the read-only
    // state, 3 the zones.
    this.dropZones = (initObjects ? initObjects['dropzones'] : amdArgs[3]) ?? {};
    question.readOnly = !!(initObjects ? initObjects['readonly'] : amdArgs[2]);
    // Must come before the area is turned into text below, or the address would be missing there.
    if (!initObjects && amdArgs[1] && !picture.getAttribute('src')) {
      picture.setAttribute('src', String(amdArgs[1]));
    }
    // There is no form in a form.
    const fields = element.ownerDocument.createElement('div');
    fields.className = form.className;
    // Moves the fields out of the form rather than copying them.
    fields.append(...Array.from(form.childNodes));
    question.ddArea = area.outerHTML + (element.querySelector('.wrongparts')?.outerHTML ?? '') + fields.outerHTML;
    question.loaded = false;

    return true;
  }

  protected questionRendered(): void {
    new AddonQtypeDdMarkerGraphicsApi(this.element).draw(this.dropZones);
    new AddonQtypeDdMarkerQuestion(this.element, !!this.question.readOnly);
  }
}
