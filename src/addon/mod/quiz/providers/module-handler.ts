import { CoreCourseModuleBaseHandler } from '@core/course/classes/module-handler';

export class AddonModQuizModuleHandler extends CoreCourseModuleBaseHandler {
  readonly name = 'AddonModQuiz';
  readonly modName = 'quiz';
  readonly page = 'AddonModQuizIndexPage';

  override getMainComponent() {
    return import('../components/index/index').then((m) => m.AddonModQuizIndexComponent);
  }
}
