import { Component, Input, type OnChanges, type OnInit, type QueryList, ViewChildren, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoggerProvider } from '@providers/logger';

import { CoreBlockHelperProvider } from '../../providers/helper';
import type { CoreBlockRecord } from '../../server';
import { CoreBlockComponent } from '../block/block';

/** Shows a page's content with the blocks of a course beside it, or below it where there is no room. */
@Component({
  selector: 'core-block-course-blocks',
  imports: [CoreBlockComponent, CoreComponentsModule, CorePipesModule],
  templateUrl: 'course-blocks.html',
  styleUrl: 'course-blocks.scss',
  host: { '(window:online)': 'loadContent()' },
})
export class CoreBlockCourseBlocksComponent implements OnInit, OnChanges {
  @ViewChildren(CoreBlockComponent) blocksComponents!: QueryList<CoreBlockComponent>;

  @Input({ required: true }) courseId!: number;
  @Input() hideBlocks = false;
  @Input() downloadEnabled = false;

  blocks: CoreBlockRecord[] = [];
  dataLoaded = false;
  protected extraData = { downloadEnabled: false };

  private readonly blockHelper = inject(CoreBlockHelperProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreBlockCourseBlocksComponent');

  ngOnInit(): void {
    void this.loadContent();
  }

  ngOnChanges(): void {
    this.extraData = { downloadEnabled: this.downloadEnabled };
  }

  async doRefresh(): Promise<void> {
    await this.blockHelper.invalidateBlocksOfCourse(this.courseId).catch(() => undefined);
    await Promise.all([this.loadContent(), ...this.blocksComponents.map((block) => block.doRefresh())]);
  }

  protected async loadContent(): Promise<void> {
    try {
      const blocks = await this.blockHelper.getBlocksOfCourse(this.courseId);
      // Blocks that are still there keep their record, and with it what they show.
      this.blocks = blocks.map((block) => this.blocks.find((known) => isSameBlock(known, block)) ?? block);
    } catch (error) {
      // The page is complete without its blocks.
      this.logger.warn('The blocks of the course could not be loaded', error);
    }
    this.dataLoaded = true;
  }
}

function isSameBlock(a: CoreBlockRecord, b: CoreBlockRecord): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
