import { Component } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionPlacing } from '@core/question/classes/placing';
import { CoreQuestionPlacingComponent } from '@core/question/classes/placing-component';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

interface DropZone {
  group: number;
  text: string;
  /** Of its corner, in pixels of the picture. */
  xy: string;
  fieldname: string;
}

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    /** Markup of the picture and what is put onto it. */
    ddArea?: string;
  }
}

/** A picture onto whose places the user puts words or smaller pictures. */
@Component({
  selector: 'addon-qtype-ddimageortext',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, CoreQuestionComponentsModule],
  templateUrl: 'ddimageortext.html',
})
export class AddonQtypeDdImageOrTextComponent extends CoreQuestionPlacingComponent {
  private drops: Record<string, DropZone> = {};

  constructor() {
    super('AddonQtypeDdImageOrTextComponent');
  }

  protected prepare(element: HTMLElement): boolean {
    const { question } = this;
    const { initObjects, amdArgs = [] } = question;
    const area = element.querySelector('.ddarea');
    // A picture can hold nothing, and items are drawn by what they hold.
    area?.querySelectorAll('img.draghome').forEach((picture) => {
      const home = element.ownerDocument.createElement('div');
      home.className = picture.className;
      picture.replaceWith(home);
      picture.removeAttribute('class');
      home.append(picture);
    });
    this.drops = (initObjects ? initObjects['drops'] : amdArgs[2]) ?? {};
    question.readOnly = !!(initObjects ? initObjects['readonly'] : amdArgs[1]);
    // The fields stand behind the picture, where the form finds them.
    area?.append(
      ...Object.values(this.drops).flatMap(
        ({ fieldname }) => element.querySelector(`#${CSS.escape(idOf(fieldname))}`) ?? [],
      ),
    );
    question.ddArea = area?.outerHTML;
    question.loaded = false;

    return !!area;
  }

  protected questionRendered(): void {
    const tray = this.element.querySelector<HTMLElement>('.dragitems')!;
    const picture = this.element.querySelector<HTMLImageElement>('.dropbackground')!;
    const zones = this.element.querySelector<HTMLElement>('.dropzones')!;
    const homes = Array.from(tray.querySelectorAll<HTMLElement>('.draghome'));
    const { naturalWidth: width, naturalHeight: height } = picture;
    // Pictures grow and shrink with the one that they are put onto.
    const sizes = Array.from(tray.querySelectorAll('img'), (image) => image.naturalWidth);
    this.element.style.setProperty('--core-dd-item', sizes.length ? `${(100 * Math.max(...sizes)) / width}%` : 'auto');

    const places = Object.entries(this.drops).map(([place, { group, xy, text, fieldname }]) => {
      const [x, y] = xy.split(',').map(Number);
      const element = document.createElement('div');
      element.className = `dropzone group${group} place${place}`;
      element.title = text;
      element.style.left = `${(100 * x) / width}%`;
      element.style.top = `${(100 * y) / height}%`;
      element.style.setProperty('--core-dd-room', `${100 - (100 * x) / width}%`);
      zones.append(element);

      return { element, group: String(group), input: this.inputOf(idOf(fieldname)) };
    });

    new CoreQuestionPlacing(tray, homes, places, !!this.question.readOnly, ({ element }) => element.title);
  }
}

/** Only the first colon of a name is replaced in its id. */
function idOf(fieldname: string): string {
  return fieldname.replace(':', '_');
}
