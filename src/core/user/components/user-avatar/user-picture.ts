import { NgTemplateOutlet } from '@angular/common';
import { Component, Input, type OnChanges, type SimpleChanges, ViewEncapsulation } from '@angular/core';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

/** The picture inside an avatar. */
@Component({
  selector: 'core-user-picture',
  imports: [CoreDirectivesModule, CorePipesModule, NgTemplateOutlet],
  templateUrl: 'user-picture.html',
  styleUrl: 'user-picture.scss',
  // The avatar's element is the caller's own.
  encapsulation: ViewEncapsulation.None,
})
export class CoreUserPictureComponent implements OnChanges {
  @Input() address = '';
  @Input() name = '';
  @Input() siteId = '';
  /** 0: a tap goes to whatever the picture stands in. */
  @Input() userId = 0;
  @Input() courseId?: number;
  @Input() isOnline = false;
  @Input() extraIcon = '';
  /** The row that holds the picture says whose it is, and is what the keyboard reaches. */
  @Input() isInRow = false;

  protected failed = false;

  ngOnChanges({ address }: SimpleChanges): void {
    if (address) {
      this.failed = false;
    }
  }
}
