import { Component, ElementRef, Input, type OnDestroy, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreTagComponentsModule } from '.@core/tag/components/components.module';
import { CoreTagProvider } from '@core/tag/providers/tag';
import type { CoreTagRecord } from '@core/tag/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';

import { AddonModBookProvider } from '../../providers/book';
import type { AddonModBookRecord } from '../../server';

/** A chapter with its text. */
interface Chapter {
  id: number;
  content: string;
}

interface Book {
  record: AddonModBookRecord;
  /** Nothing in a book without chapters. */
  chapter?: Chapter;
}

/** A book, open at one chapter. */
@Component({
  selector: 'addon-mod-book-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreTagComponentsModule,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModBookIndexComponent
  extends CoreCourseResourceIndexBaseComponent<AddonModBookRecord>
  implements OnDestroy
{
  /** The chapter to open the book at. */
  @Input() initialChapterId?: number;

  readonly component = AddonModBookProvider.COMPONENT;

  currentChapter = 0;
  /** 0 where there is none. */
  previousChapter = 0;
  nextChapter = 0;
  chapterContent = '';
  /** Of the chapter. */
  tags: CoreTagRecord[] = [];
  /** Another chapter is on its way. */
  isTurning = false;

  readonly tagsEnabled = inject(CoreTagProvider).areTagsAvailableInSite();

  private readonly books = inject(AddonModBookProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly navigator = inject(CoreNavigatorProvider);
  private turns = 0;

  readonly content = new CoreLoader<Book>({
    fetch: async ({ siteId, preSets }) => {
      const record = await this.books.getBook(this.module.id, siteId, preSets);
      const wanted = this.currentChapter || Number(this.initialChapterId);
      const known =
        record.chapters.find(({ id }) => id === wanted) ?? record.chapters.find(({ hidden }) => !+(hidden ?? 0));
      const { id } = known ?? record.chapters[0] ?? {};

      return { record, chapter: id ? await this.readChapter(record, id, preSets) : undefined };
    },
    invalidate: (siteId) => this.books.invalidateBook(this.module.id, siteId),
    onShown: (book) => {
      this.description = book.record.intro || this.description;
      this.show(book);
      this.dataRetrieved.emit(book.record);
    },
    errorMessage: 'core.course.erroropenmodule',
  });

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    this.turns++;
  }

  /** The last tap counts. Until its chapter has come, and when it doesn't come, everything stays at the old one. */
  async changeChapter(id: number): Promise<void> {
    const turn = ++this.turns;
    const { record } = this.content.value!;
    const place = record.chapters.findIndex((chapter) => chapter.id === id);
    const others =
      id === this.previousChapter ? record.chapters.slice(0, place).reverse() : record.chapters.slice(place + 1);
    this.isTurning = true;
    try {
      const chapter = await this.readFirst(record, [id, ...others.map((other) => other.id)]);
      if (turn === this.turns) {
        this.content.changeAnswer((book) => {
          book.chapter = chapter;
          this.show(book);
        });
        if (chapter.id !== id) {
          void this.content.reload(true);
        }
        await this.element.closest('ion-content')?.scrollToTop();
      }
    } catch (error) {
      if (turn === this.turns) {
        this.domUtils.showErrorModalDefault(error, 'addon.mod_book.errorchapter', true);
      }
    } finally {
      this.isTurning = turn !== this.turns;
    }
  }

  async showToc(_event?: Event): Promise<void> {
    const { data } = await this.navigator.openModal(
      'AddonModBookTocPage',
      {
        moduleId: this.module.id,
        chapters: this.content.value!.record.chapters,
        selected: this.currentChapter,
        courseId: this.courseId,
      },
      SIDE_MODAL,
    );
    if (data) {
      await this.changeChapter(Number(data));
    }
  }

  private readChapter(record: AddonModBookRecord, id: number, preSets: CoreSiteWSPreSets): Promise<Chapter> {
    return this.readFirst(record, [id], preSets);
  }

  /** The site may have removed some since the book was opened. */
  private async readFirst(record: AddonModBookRecord, ids: number[], preSets = this.content.preSets): Promise<Chapter> {
    for (const id of ids) {
      const content = await this.books.getChapterContent(record, id, this.siteId, preSets);
      if (content !== undefined) {
        return { id, content };
      }
    }
    throw new CoreError(this.translate.instant('addon.mod_book.errorchapter'));
  }

  private show({ record: { chapters }, chapter }: Book): void {
    const place = chapters.findIndex(({ id }) => id === chapter?.id);
    this.currentChapter = chapter?.id ?? 0;
    this.chapterContent = chapter?.content ?? '';
    this.tags = chapters[place]?.tags ?? [];
    this.previousChapter = chapters[place - 1]?.id ?? 0;
    this.nextChapter = (place >= 0 && chapters[place + 1]?.id) || 0;
  }
}
