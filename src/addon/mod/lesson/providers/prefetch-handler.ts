/*
 * Downloads a lesson for use without a connection and collects the texts and files that belong to
 * it. AddonModLessonProvider does the fetching, and readContent gathers from its result. Where the
 * site wants a password, askPassword has to succeed before the second request, because download is
 * given no password itself.
 */
import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, CoreError } from '@classes/errors';
import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModLessonProvider } from './lesson';

/** Takes lessons along, with all that is needed to take them without a connection. */
@Injectable({ providedIn: 'root' })
export class AddonModLessonPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModLesson';
  readonly modName = 'lesson';
  readonly component = AddonModLessonProvider.COMPONENT;

  private readonly lessons = inject(AddonModLessonProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly translate = inject(CoreTranslateProvider);

  protected override async readContent(
    { instance }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets, single }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { access, contents } = await this.lessons.download(instance!, siteId, preSets).catch(async (error) => {
      if (error?.errorcode !== 'passwordneeded') {
        throw error;
      }
      await this.askPassword(instance!, siteId, single);

      // This try stands outside the catch, so an error in it, even passwordneeded once more, ends
      // the download and nobody is asked twice.
      return this.lessons.download(instance!, siteId, preSets);
    });
    const { mediafile } = access.lesson;

    // The pages of each version in contents are taken. A page with two answers gives 1 + 3 + 1 + 2
    // entries: its contents, four responses and two answer texts. Responses that a page lacks stay
    // in the list as undefined.
    return {
      texts: contents.flatMap(({ pages }) =>
        pages.flatMap(({ contents: text, answers, right, wrong }) => [
          text,
          ...[...answers, right, wrong].map((outcome) => outcome?.response),
          ...answers.map((answer) => answer.text),
        ]),
      ),
      files: mediafile && [mediafile],
    };
  }

  /** Whoever downloads a whole section is not stopped by each lesson. The end of the download names those that are missing. */
  private async askPassword(lessonId: number, siteId: string, isAlone?: boolean): Promise<void> {
    if (!isAlone) {
      throw new CoreError(this.translate.instant('addon.mod_lesson.passwordneeded'));
    }
    const { data } = await this.navigator.openModal('AddonModLessonPasswordModalPage');
    // Only undefined counts as cancelled. An empty password goes on to enter like any other.
    if (data === undefined) {
      throw new CoreCanceledError();
    }
    if (!(await this.lessons.enter(lessonId, data, siteId))) {
      throw new CoreError(this.translate.instant('addon.mod_lesson.wrongpassword'));
    }
  }
}
