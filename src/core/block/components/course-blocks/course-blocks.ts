import { Component, Input, type OnChanges, type OnInit, type QueryList, ViewChildren, inject } from '@angular/core';

import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';

import { CoreBlockHelperProvider } from '../../providers/helper';
import type { CoreBlockAnswer } from '../../server';
import { CoreBlockComponent } from '../block/block';

/** Shows a page's content with the blocks of a course beside it, or below it where there is no room. */
@Component({
  selector: 'core-block-course-blocks',
  imports: [CoreBlockComponent, CorePipesModule],
  templateUrl: 'course-blocks.html',
  styleUrl: 'course-blocks.scss',
})
export class CoreBlockCourseBlocksComponent implements OnInit, OnChanges {
  @ViewChildren(CoreBlockComponent) blocksComponents!: QueryList<CoreBlockComponent>;

  @Input({ required: true }) courseId!: number;
  @Input() hideBlocks = false;
  @Input() downloadEnabled = false;

  protected extraData = { downloadEnabled: false };

  private readonly blockHelper = inject(CoreBlockHelperProvider);

  /** The page is complete without its blocks, so that nothing is said when they can't be had. */
  readonly content = new CoreLoader<CoreBlockAnswer[]>({
    fetch: ({ siteId, preSets }) => this.blockHelper.getBlocksOfCourse(this.courseId, siteId, preSets),
    invalidate: (siteId) => this.blockHelper.invalidateBlocksOfCourse(this.courseId, siteId),
    errorMessage: 'core.course.errorloadcontents',
  });

  get blocks(): CoreBlockAnswer[] {
    return this.content.value ?? [];
  }

  ngOnInit(): void {
    void this.content.load();
  }

  ngOnChanges(): void {
    this.extraData = { downloadEnabled: this.downloadEnabled };
  }

  async doRefresh(): Promise<void> {
    await Promise.all([this.content.reload(true), ...this.blocksComponents.map((block) => block.doRefresh())]);
  }
}
