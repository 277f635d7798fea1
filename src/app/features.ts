import { AddonBadgesModule } from '@addon/badges/badges.module';
import { AddonBlockActivityModulesModule } from '@addon/block/activitymodules/activitymodules.module';
import { AddonBlockCourseListModule } from '@addon/block/courselist/courselist.module';
import { AddonBlockHtmlModule } from '@addon/block/html/html.module';
import { AddonBlockMyOverviewModule } from '@addon/block/myoverview/myoverview.module';
import { AddonBlockRecentlyAccessedCoursesModule } from '@addon/block/recentlyaccessedcourses/recentlyaccessedcourses.module';
import { AddonBlockRecentlyAccessedItemsModule } from '@addon/block/recentlyaccesseditems/recentlyaccesseditems.module';
import { AddonBlockSiteMainMenuModule } from '@addon/block/sitemainmenu/sitemainmenu.module';
import { AddonBlockStarredCoursesModule } from '@addon/block/starredcourses/starredcourses.module';
import { AddonBlockTimelineModule } from '@addon/block/timeline/timeline.module';
import { AddonBlogModule } from '@addon/blog/blog.module';
import { CoreBlockModule } from '@core/block/block.module';
import { CoreSiteHomeModule } from '@core/sitehome/sitehome.module';
import { AddonCompetencyModule } from '@addon/competency/competency.module';
import { AddonCourseCompletionModule } from '@addon/coursecompletion/coursecompletion.module';
import { AddonMessagesModule } from '@addon/messages/messages.module';
import { AddonCalendarModule } from '@addon/calendar/calendar.module';
import { AddonFilesModule } from '@addon/files/files.module';
import { AddonModAssignModule } from '@addon/mod/assign/assign.module';
import { AddonModChatModule } from '@addon/mod/chat/chat.module';
import { AddonModChoiceModule } from '@addon/mod/choice/choice.module';
import { AddonModDataModule } from '@addon/mod/data/data.module';
import { AddonModForumModule } from '@addon/mod/forum/forum.module';
import { AddonModLabelModule } from '@addon/mod/label/label.module';
import { AddonModLessonModule } from '@addon/mod/lesson/lesson.module';
import { AddonModPageModule } from '@addon/mod/page/page.module';
import { AddonModQuizModule } from '@addon/mod/quiz/quiz.module';
import { AddonNotesModule } from '@addon/notes/notes.module';
import { AddonMessageOutputModule } from '@addon/messageoutput/messageoutput.module';
import { AddonNotificationsModule } from '@addon/notifications/notifications.module';
import { AddonQbehaviourModule } from '@addon/qbehaviour/qbehaviour.module';
import { AddonQtypeModule } from '@addon/qtype/qtype.module';
import { AddonStorageManagerModule } from '@addon/storagemanager/storagemanager.module';
import { AddonUserProfileFieldModule } from '@addon/userprofilefield/userprofilefield.module';
import { AddonModBookModule } from '@addon/mod/book/book.module';
import { AddonModFeedbackModule } from '@addon/mod/feedback/feedback.module';
import { AddonModFolderModule } from '@addon/mod/folder/folder.module';
import { AddonModGlossaryModule } from '@addon/mod/glossary/glossary.module';
import { AddonModImscpModule } from '@addon/mod/imscp/imscp.module';
import { AddonModScormModule } from '@addon/mod/scorm/scorm.module';
import { AddonModLtiModule } from '@addon/mod/lti/lti.module';
import { AddonModResourceModule } from '@addon/mod/resource/resource.module';
import { AddonModSurveyModule } from '@addon/mod/survey/survey.module';
import { AddonModUrlModule } from '@addon/mod/url/url.module';
import { AddonModWikiModule } from '@addon/mod/wiki/wiki.module';
import { AddonModWorkshopModule } from '@addon/mod/workshop/workshop.module';
import { CoreCommentsModule } from '@core/comments/comments.module';
import { CoreContentLinksModule } from '@core/contentlinks/contentlinks.module';
import { CoreCoursesModule } from '@core/courses/courses.module';
import { CoreCourseModule } from '@core/course/course.module';
import { CoreEmulatorModule } from '@core/emulator/emulator.module';
import { CoreFileUploaderModule } from '@core/fileuploader/fileuploader.module';
import { CoreFilterModule } from '@core/filter/filter.module';
import { CoreGradesModule } from '@core/grades/grades.module';
import { CoreH5PModule } from '@core/h5p/h5p.module';
import { CoreLoginModule } from '@core/login/login.module';
import { CoreMainMenuModule } from '@core/mainmenu/mainmenu.module';
import { CorePushNotificationsModule } from '@core/pushnotifications/pushnotifications.module';
import { CoreRatingModule } from '@core/rating/rating.module';
import { CoreSettingsModule } from '@core/settings/settings.module';
import { CoreSharedFilesModule } from '@core/sharedfiles/sharedfiles.module';
import { CoreSitePluginsModule } from '@core/siteplugins/siteplugins.module';
import { CoreTagModule } from '@core/tag/tag.module';
import { CoreUserModule } from '@core/user/user.module';
import { CoreViewerModule } from '@core/viewer/viewer.module';
import type { CoreFeature } from '@providers/features';

/** Every feature of the application, a line each. Without its line and its folder a feature is gone. */
export const FEATURES: CoreFeature[] = [
  AddonBadgesModule,
  AddonBlockActivityModulesModule,
  AddonBlockCourseListModule,
  AddonBlockHtmlModule,
  AddonBlockMyOverviewModule,
  AddonBlockRecentlyAccessedCoursesModule,
  AddonBlockRecentlyAccessedItemsModule,
  AddonBlockSiteMainMenuModule,
  AddonBlockStarredCoursesModule,
  AddonBlockTimelineModule,
  AddonBlogModule,
  AddonCompetencyModule,
  AddonCourseCompletionModule,
  CoreBlockModule,
  CoreSiteHomeModule,
  CoreCommentsModule,
  CoreContentLinksModule,
  CoreCoursesModule,
  CoreEmulatorModule,
  CoreCourseModule,
  CoreFileUploaderModule,
  CoreFilterModule,
  CoreGradesModule,
  CoreH5PModule,
  CoreLoginModule,
  CoreMainMenuModule,
  CorePushNotificationsModule,
  AddonMessagesModule,
  AddonCalendarModule,
  AddonFilesModule,
  AddonModAssignModule,
  AddonModChatModule,
  AddonModChoiceModule,
  AddonModDataModule,
  AddonModForumModule,
  AddonModLabelModule,
  AddonModBookModule,
  AddonModFeedbackModule,
  AddonModFolderModule,
  AddonModGlossaryModule,
  AddonModImscpModule,
  AddonModScormModule,
  AddonModLtiModule,
  AddonModResourceModule,
  AddonModSurveyModule,
  AddonModUrlModule,
  AddonModLessonModule,
  AddonModWikiModule,
  AddonModWorkshopModule,
  AddonModPageModule,
  AddonModQuizModule,
  AddonNotesModule,
  AddonMessageOutputModule,
  AddonNotificationsModule,
  AddonQbehaviourModule,
  AddonQtypeModule,
  AddonStorageManagerModule,
  AddonUserProfileFieldModule,
  CoreRatingModule,
  CoreSettingsModule,
  CoreSharedFilesModule,
  CoreSitePluginsModule,
  CoreTagModule,
  CoreUserModule,
  CoreViewerModule,
];
