// @vitest-environment jsdom
import { ElementRef, type Injector, type Type } from '@angular/core';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';

import { AddonBadgesProvider } from '@addon/badges/providers/badges';
import { AddonBlockRecentlyAccessedItemsProvider } from '@addon/block/recentlyaccesseditems/providers/recentlyaccesseditems';
import { AddonBlockTimelineProvider } from '@addon/block/timeline/providers/timeline';
import { addEntry } from '@addon/blog/practice';
import { AddonBlogProvider } from '@addon/blog/providers/blog';
import { toFormData } from '@addon/calendar/classes/form';
import { AddonCalendarDayPage } from '@addon/calendar/pages/day/day';
import { AddonCalendarProvider } from '@addon/calendar/providers/calendar';
import { AddonCalendarHelperProvider } from '@addon/calendar/providers/helper';
import { saveEvent } from '@addon/calendar/testing/save-event';
import { AddonCompetencyProvider } from '@addon/competency/providers/competency';
import { AddonCourseCompletionProvider } from '@addon/coursecompletion/providers/coursecompletion';
import { AddonFilesListPage } from '@addon/files/pages/list/list';
import { AddonFilesProvider } from '@addon/files/providers/files';
import { AddonFilesOfflineProvider } from '@addon/files/providers/offline';
import { AddonMessagesDiscussionPage } from '@addon/messages/pages/discussion/discussion';
import { AddonMessagesProvider } from '@addon/messages/providers/messages';
import { AddonMessagesOfflineProvider, toWork } from '@addon/messages/providers/offline';
import { AddonModAssignGrading } from '@addon/mod/assign/components/submission/grading';
import { AddonModAssignSubmissionComponent } from '@addon/mod/assign/components/submission/submission';
import { AddonModAssignSubmissionListPage } from '@addon/mod/assign/pages/submission-list/submission-list';
import { AddonModAssignProvider } from '@addon/mod/assign/providers/assign';
import { AddonModAssignOfflineProvider } from '@addon/mod/assign/providers/offline';
import { AddonModChatProvider } from '@addon/mod/chat/providers/chat';
import { AddonModChoiceIndexComponent } from '@addon/mod/choice/components/index/index';
import { AddonModChoiceOfflineProvider } from '@addon/mod/choice/providers/offline';
import { AddonModChoiceProvider } from '@addon/mod/choice/providers/choice';
import { AddonModDataIndexComponent } from '@addon/mod/data/components/index/index';
import { AddonModDataOfflineProvider, type AddonModDataWork } from '@addon/mod/data/providers/offline';
import { AddonModFeedbackIndexComponent } from '@addon/mod/feedback/components/index/index';
import { AddonModFeedbackFormPage } from '@addon/mod/feedback/pages/form/form';
import { AddonModFeedbackOfflineProvider } from '@addon/mod/feedback/providers/offline';
import { AddonModFeedbackProvider } from '@addon/mod/feedback/providers/feedback';
import { AddonModDataPrefetchHandler } from '@addon/mod/data/providers/prefetch-handler';
import { AddonModForumIndexComponent } from '@addon/mod/forum/components/index/index';
import { AddonModForumDiscussionPage } from '@addon/mod/forum/pages/discussion/discussion';
import { AddonModForumOfflineProvider } from '@addon/mod/forum/providers/offline';
import { AddonModForumPrefetchHandler } from '@addon/mod/forum/providers/prefetch-handler';
import { AddonModGlossaryIndexComponent } from '@addon/mod/glossary/components/index/index';
import { AddonModGlossaryProvider } from '@addon/mod/glossary/providers/glossary';
import { AddonModGlossaryOfflineProvider } from '@addon/mod/glossary/providers/offline';
import { AddonModGlossaryPrefetchHandler } from '@addon/mod/glossary/providers/prefetch-handler';
import { AddonModLessonProvider } from '@addon/mod/lesson/providers/lesson';
import { AddonModPageProvider } from '@addon/mod/page/providers/page';
import { AddonModQuizIndexComponent } from '@addon/mod/quiz/components/index/index';
import { attemptsAt } from '@addon/mod/quiz/practice/quizzes';
import { AddonModQuizOfflineProvider } from '@addon/mod/quiz/providers/offline';
import { AddonModQuizProvider } from '@addon/mod/quiz/providers/quiz';
import { AddonModScormHelperProvider } from '@addon/mod/scorm/providers/helper';
import { AddonModSurveyIndexComponent } from '@addon/mod/survey/components/index/index';
import { AddonModSurveyOfflineProvider } from '@addon/mod/survey/providers/offline';
import { AddonModSurveyProvider } from '@addon/mod/survey/providers/survey';
import { AddonModWikiIndexComponent } from '@addon/mod/wiki/components/index/index';
import { AddonModWikiEditPage } from '@addon/mod/wiki/pages/edit/edit';
import { AddonModWikiOfflineProvider } from '@addon/mod/wiki/providers/offline';
import { AddonModWikiProvider } from '@addon/mod/wiki/providers/wiki';
import { AddonModWorkshopIndexComponent } from '@addon/mod/workshop/components/index/index';
import { AddonModWorkshopSubmissionPage } from '@addon/mod/workshop/pages/submission/submission';
import { AddonModWorkshopOfflineProvider } from '@addon/mod/workshop/providers/offline';
import { AddonModWorkshopPrefetchHandler } from '@addon/mod/workshop/providers/prefetch-handler';
import { AddonModWorkshopProvider } from '@addon/mod/workshop/providers/workshop';
import { AddonNotesListComponent } from '@addon/notes/components/list/list';
import { AddonNotesOfflineProvider } from '@addon/notes/providers/offline';
import { AddonNotificationsProvider } from '@addon/notifications/providers/notifications';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreBlockHelperProvider } from '@core/block/providers/helper';
import { CoreCommentsCommentsComponent } from '@core/comments/components/comments/comments';
import { CoreCommentsViewerPage } from '@core/comments/pages/viewer/viewer';
import { CoreCommentsProvider, areaOf } from '@core/comments/providers/comments';
import { CoreCommentsOfflineProvider } from '@core/comments/providers/offline';
import type { CoreCourseModuleBasePrefetchHandler } from '@core/course/classes/module-prefetch-handler';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCoursesDashboardProvider } from '@core/courses/providers/dashboard';
import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import { CoreGradesHelperProvider } from '@core/grades/providers/helper';
import { CoreSiteHomeProvider } from '@core/sitehome/providers/sitehome';
import { CoreTagProvider } from '@core/tag/providers/tag';
import { CoreUserProvider } from '@core/user/providers/user';
import { Clipboard, Device } from '@platform/plugins';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreGroupsProvider } from '@providers/groups';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import type { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineQueue, PATIENCE } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../testing/services';
import { FEATURES } from './features';

const COURSE = 2;
/** Mina herself. */
const USER = 2;
/** Only a call that was given up makes a site count as silent. */
const expectNoWaiting = (services: Injector): void =>
  expect(services.get(CoreSitesProvider).getCurrentSite()!.isSilent).toBe(false);

type Read = (
  services: Injector,
  page: { id: number; instance: number },
  siteId: string,
  preSets: CoreSiteWSPreSets,
) => Promise<unknown>;

/** What screens read. A provider that reads something new gets its line here. */
const READS: Record<string, Read> = {
  'a blog, with authors, comments and tags': async (services, _, siteId, preSets) => {
    const { items } = await services.get(AddonBlogProvider).getEntries({}, 0, 10, siteId, preSets);
    const { userid, id, tags } = items[0];
    const area = ['user', userid, AddonBlogProvider.COMPONENT, id, 'format_blog'] as const;
    const { collectionid, id: tagId } = tags![0];
    await Promise.all([
      services.get(CoreCommentsProvider).countItemComments(...area, siteId, preSets),
      services.get(CoreCommentsProvider).getComments(areaOf(...area), 0, 20, siteId, preSets),
      services.get(CoreTagProvider).getTagCollections(siteId, preSets),
      services.get(CoreTagProvider).getTagCloud(0, undefined, undefined, '', siteId, preSets),
      services.get(CoreTagProvider).getTagIndexPerArea(tagId, '', collectionid, 0, 0, 0, true, 0, 20, siteId, preSets),
    ]);
  },
  'badges, competencies and completion': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(AddonBadgesProvider).getIssuedBadges(COURSE, USER, siteId, preSets),
      services.get(AddonCompetencyProvider).getLearningPlans(USER, siteId, preSets),
      services.get(AddonCompetencyProvider).getCourseCompetencies(COURSE, USER, siteId, preSets),
      services.get(AddonCourseCompletionProvider).getCompletion(COURSE, USER, siteId, preSets),
    ]),
  'private files': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(AddonFilesProvider).getFiles({ area: 'private', path: '/' }, siteId, preSets),
      services.get(AddonFilesProvider).getPrivateFilesInfo(siteId, preSets),
    ]),
  'the courses of the user': (services, _, siteId, preSets) =>
    services.get(CoreCoursesHelperProvider).getUserCourses('all', 'fullname', siteId, preSets),
  'a conversation': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(AddonMessagesProvider).getConversation({ userid: USER }, siteId, preSets),
      services.get(AddonMessagesProvider).getMessages({ userid: USER }, 0, siteId, preSets),
    ]),
  'the conversations of the user': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(AddonMessagesProvider).getCounts(siteId, preSets),
      services.get(AddonMessagesProvider).getConversations('group', 0, 20, siteId, preSets),
    ]),
  'a course': (services, _, siteId, preSets) => services.get(CoreCoursesProvider).getCourse(COURSE, siteId, preSets),
  categories: (services, _, siteId, preSets) =>
    services.get(CoreCoursesProvider).getCategories(0, true, siteId, preSets),
  'a search': (services, _, siteId, preSets) => services.get(CoreCoursesProvider).search('cell', 0, siteId, preSets),
  'ways to enrol': (services, _, siteId, preSets) =>
    services.get(CoreCoursesProvider).getCourseEnrolmentMethods(COURSE, siteId, preSets),
  'what the user may do in a course': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(CoreCoursesProvider).getUserNavigationOptions([COURSE], siteId, preSets),
      services.get(CoreCoursesProvider).getUserAdministrationOptions([COURSE], siteId, preSets),
    ]),
  'the contents of a course, with completion': (services, _, siteId, preSets) =>
    services.get(CoreCourseProvider).getSections(COURSE, false, false, siteId, preSets),
  'a module, with its files': (services, { id }, siteId, preSets) =>
    services.get(CoreCourseProvider).getModule(id, COURSE, siteId, preSets),
  'the module of an activity': (services, { instance }, siteId, preSets) =>
    services.get(CoreCourseProvider).getModuleBasicInfoByInstance(instance, 'page', siteId, preSets),
  'a page': (services, { id }, siteId, preSets) => services.get(AddonModPageProvider).getPage(id, siteId, preSets),
  'an assignment, with what the user has handed in': async (services, _, siteId, preSets) => {
    const [{ id }] = server.world.getModules('assign', [COURSE]);
    const assignments = services.get(AddonModAssignProvider);
    const assign = await assignments.getAssignment(COURSE, id, siteId, preSets);

    return assignments.getSubmissionStatus(assign.id, 0, siteId, preSets);
  },
  'the groups of a course': (services, _, siteId, preSets) =>
    services.get(CoreGroupsProvider).getUserGroupsInCourse(COURSE, siteId, preSets),
  'the groups of an activity': (services, { id }, siteId, preSets) =>
    services.get(CoreGroupsProvider).getActivityGroupInfo(id, siteId, preSets),
  'the people of a course': (services, _, siteId, preSets) =>
    services.get(CoreUserProvider).getParticipants(COURSE, 0, 20, '', siteId, preSets),
  'a profile': async (services, _, siteId, preSets) => {
    const site = await services.get(CoreSitesProvider).getSite(siteId);

    return services.get(CoreUserProvider).getProfile(site.getUserId(), COURSE, false, siteId, preSets);
  },
  blocks: (services, _, siteId, preSets) =>
    Promise.all([
      services.get(CoreBlockHelperProvider).getBlocksOfCourse(COURSE, siteId, preSets),
      services.get(CoreCoursesDashboardProvider).getDashboardBlocks(siteId, preSets),
    ]),
  'the site home': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(CoreSiteHomeProvider).getItems(siteId, preSets),
      services.get(CoreSiteHomeProvider).getMenuSection(siteId, preSets),
    ]),
  'a user': (services, _, siteId, preSets) =>
    services.get(CoreUserProvider).getProfile(USER, COURSE, false, siteId, preSets),
  'the participants of a course': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(CoreUserProvider).getParticipants(COURSE, 0, 50, '', siteId, preSets),
      services.get(CoreUserProvider).getParticipants(COURSE, 0, 50, 'mina', siteId, preSets),
    ]),
  grades: (services, _, siteId, preSets) =>
    Promise.all([
      services.get(CoreGradesHelperProvider).loadCoursesGradeEntries(siteId, preSets),
      services.get(CoreGradesHelperProvider).loadCourseGradesTable(COURSE, USER, siteId, preSets),
    ]),
  'the calendar': async (services, _, siteId, preSets) => {
    const now = Date.now() / 1000;
    const { events } = await services
      .get(AddonCalendarHelperProvider)
      .readPeriod(now - 86400, now + 864000, siteId, preSets);
    await services.get(AddonCalendarProvider).getEvent(events[0].id, siteId, preSets);
    await services.get(AddonCalendarProvider).getAccess(siteId, preSets);
  },
  'recent items': (services, _, siteId, preSets) =>
    services.get(AddonBlockRecentlyAccessedItemsProvider).getRecentItems(siteId, preSets),
  notifications: (services, _, siteId, preSets) =>
    Promise.all([
      services.get(AddonNotificationsProvider).getNotifications(0, 20, siteId, preSets),
      services.get(AddonNotificationsProvider).getUnreadNotificationsCount(siteId, preSets),
      services.get(AddonNotificationsProvider).getNotificationPreferences(siteId, preSets),
    ]),
  'activities in which people write': async (services, _, siteId, preSets) => {
    const idOf = (modname: string): number => server.world.getModules(modname)[0].id;
    const glossaries = services.get(AddonModGlossaryProvider);
    const wikis = services.get(AddonModWikiProvider);
    const [glossary, wiki] = await Promise.all([
      glossaries.getGlossary(idOf('glossary'), siteId, preSets),
      wikis.getWiki(idOf('wiki'), siteId, preSets),
      services.get(AddonModChatProvider).getChat(idOf('chat'), siteId, preSets),
      services.get(AddonModChoiceProvider).getChoice(idOf('choice'), siteId, preSets),
      services.get(AddonModFeedbackProvider).getFeedback(idOf('feedback'), siteId, preSets),
      services.get(AddonModLessonProvider).getAccess(server.world.getModules('lesson')[0].instance, siteId, preSets),
      services.get(AddonModScormHelperProvider).getDescription(idOf('scorm'), siteId, preSets),
      services.get(AddonModSurveyProvider).getSurvey(idOf('survey'), siteId, preSets),
    ]);
    const [{ groupid, userid }] = wiki.subwikis;
    const [{ entries }, pages] = await Promise.all([
      glossaries.getEntries(glossary.glossary, 'letter', '', 0, 50, siteId, preSets),
      wikis.getPages({ wikiid: wiki.id, groupid, userid }, siteId, preSets),
    ]);
    await glossaries.getEntry(entries[0].id, siteId, preSets);
    await wikis.getPageContents(pages[0].id!, siteId, preSets);
  },
  'a workshop': async (services, _, siteId, preSets) => {
    const workshops = services.get(AddonModWorkshopProvider);
    const { id } = server.world.getModules('workshop').find(({ name }) => name === 'Endings')!;
    const { workshop, submission } = await workshops.getWorkshop(id, siteId, preSets);
    await workshops.getSubmissions(workshop.id, 'published', { from: 0, count: 20 }, siteId, preSets);
    const [{ id: assessmentId }] = await workshops.getReviewerAssessments(workshop.id, siteId, preSets);
    await workshops.getAssessment(assessmentId, siteId, preSets);
    await workshops.getSubmission(submission!.id!, siteId, preSets);
  },
  'what is due': (services, _, siteId, preSets) =>
    Promise.all([
      services.get(AddonBlockTimelineProvider).getEvents(undefined, undefined, siteId, preSets),
      services.get(AddonBlockTimelineProvider).getEventsByCourses([COURSE], siteId, preSets),
    ]),
};

let server: PracticeSite;

beforeAll(async () => {
  const written = [
    'assign',
    'chat',
    'choice',
    'data',
    'feedback',
    'forum',
    'glossary',
    'lesson',
    'quiz',
    'scorm',
    'survey',
    'wiki',
    'workshop',
  ];
  server = await PracticeSite.start({ content: ['addon/messages', ...written.map((name) => `addon/mod/${name}`)] });
  server.world.addModule(COURSE, 1, { modname: 'assign', name: 'A', data: {} });
  addEntry(server.world, 'lea', { subject: 'B', tagNames: ['T'] });
});
afterAll(() => server.stop());
afterEach(() => server.faults.clear());

it.each(Object.entries(READS))(
  '%s can be had at once from what is stored, while the site is silent',
  async (_, read) => {
    const services = createServices();
    const sites = services.get(CoreSitesProvider);
    const { siteUrl, token, privateToken } = await sites.getUserToken(server.url, 'mina', 'practice');
    const siteId = await sites.newSite(siteUrl, token, privateToken);
    const page = server.world.addModule(COURSE, 1, {
      modname: 'page',
      name: 'P',
      groupmode: 1,
      data: { content: '' },
    });
    await read(services, page, siteId, {});

    await sites.getCurrentSite()!.invalidateWsCache();
    server.faults.set('*', { kind: 'stall' });
    await read(services, page, siteId, { onNewer: () => undefined });
    expectNoWaiting(services);
  },
);

/** What opens from a list that holds it already, though nobody has opened it before. */
const LISTED: Record<string, (services: Injector, siteId: string) => Promise<(preSets: CoreSiteWSPreSets) => unknown>> =
  {
    'an event': async (services, siteId) => {
      const calendar = services.get(AddonCalendarProvider);
      const now = Date.now() / 1000;
      const { events } = await calendar.getEvents(now, now + 864000, siteId);

      return (preSets) => calendar.getEvent(events[0].id, siteId, preSets);
    },
    'a conversation, with what its page needs to write there': async (services, siteId) => {
      const messages = services.get(AddonMessagesProvider);
      const { conversations } = await messages.getConversations('individual', 0, 20, siteId);

      return (preSets) => messages.getConversation({ userid: conversations[0].otherUser!.id }, siteId, preSets);
    },
  };

it.each(Object.entries(LISTED))('%s opens at once from its list, while the site is silent', async (_, list) => {
  const services = createServices();
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(server.url, 'mina', 'practice');
  const open = await list(services, await sites.newSite(siteUrl, token));

  server.faults.set('*', { kind: 'stall' });
  expect(await open({ onNewer: () => undefined })).toBeTruthy();
  expectNoWaiting(services);
});

type Loader = CoreLoader<any, any, any>;

interface Place {
  course: number;
  id: number;
  instance: number;
  data: any;
}

interface Write<S> {
  /** Mina, unless somebody else has to do it. */
  user?: string;
  place: [modname: string, name: string];
  screen: Type<S>;
  params?(place: Place): object;
  inputs?(place: Place): object;
  /** What was done before. */
  prepare?(services: Injector, place: Place, siteId: string): Promise<unknown>;
  save(services: Injector, place: Place, siteId: string): Promise<unknown>;
  /** What the user sees of it, and what that is from the first moment on. */
  see(screen: S): unknown;
  seen: unknown;
  /** Where it isn't `content`. */
  loader?(screen: S): Loader;
}

/** @param params Of the page that is opened. */
async function signInAt(user: string, params?: object): Promise<{ services: Injector; siteId: string }> {
  const page = new CorePageVisibility();
  page.setShown(true);
  const services = createServices([
    { provide: Clipboard, useValue: {} },
    { provide: Device, useValue: {} },
    { provide: ElementRef, useValue: { nativeElement: document.body } },
    { provide: AddonModAssignGrading, useValue: { show: vi.fn() } },
    { provide: CoreNavParams, useValue: new CoreNavParams(params as never) },
    { provide: CorePageVisibility, useValue: page },
    { provide: CoreNavController, useValue: { remove: vi.fn(), push: vi.fn(), getPrevious: () => undefined } },
  ]);
  services.get(CoreFeaturesProvider).add(FEATURES);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token, privateToken } = await sites.getUserToken(server.url, user, 'practice');

  return { services, siteId: await sites.newSite(siteUrl, token, privateToken) };
}

function open(services: Injector, type: Type<any>, place: Place, inputs?: object): any {
  const screen = inServices(services, () => new type());
  Object.assign(screen, {
    module: { id: place.id, instance: place.instance },
    moduleId: place.id,
    courseId: place.course,
    splitView: { isOn: () => false },
    ...inputs,
  });
  screen.ngOnInit?.();
  screen.ngOnChanges?.({ itemId: true });

  return screen;
}

const write = <S>(row: Write<S>): Write<any> => row;

const entryWork = ({ id, instance, data }: Place, work: Partial<AddonModDataWork>): AddonModDataWork => ({
  databaseid: instance,
  cmid: id,
  action: 'add',
  entryid: 0,
  groupid: 0,
  name: 'Trees',
  values: { [`f_${data.fields[0].id}`]: 'Sequoia' },
  files: [],
  ...work,
});
const entriesOf = ({ content }: AddonModDataIndexComponent) =>
  content.value!.entries.map(({ contents }) => Object.values(contents)[0]?.content);

/** Those on one entry of a glossary. */
const commentsAt = ({ id, data }: Place, entry: number) => ({
  contextLevel: 'module',
  instanceId: id,
  componentName: 'mod_glossary',
  itemId: data.entries[entry].id as number,
  area: 'glossary_entry',
});
const comment = (
  services: Injector,
  { contextLevel, instanceId, componentName, itemId, area }: ReturnType<typeof commentsAt>,
  siteId: string,
) =>
  services
    .get(CoreCommentsOfflineProvider)
    .save({ ...areaOf(contextLevel, instanceId, componentName, itemId, area), content: 'Fog?' }, {}, siteId);

/** What users write, and the screen behind the form. A feature that writes something new gets its line here. */
const WRITES: Record<string, Write<any>> = {
  'a new entry of a database': write({
    place: ['data', 'Two of your own first'],
    screen: AddonModDataIndexComponent,
    save: (services, place, siteId) => services.get(AddonModDataOfflineProvider).save(entryWork(place, {}), {}, siteId),
    see: (screen) => entriesOf(screen).filter((text) => text === 'Sequoia').length,
    seen: 1,
  }),
  'a submission to an assignment': write({
    place: ['assign', 'Until noon'],
    screen: AddonModAssignSubmissionComponent,
    save: (services, { instance: assignid, course: courseid }, siteId) =>
      services
        .get(AddonModAssignOfflineProvider)
        .sendSubmission({ assignid, courseid, timemodified: 0, submitted: true, accepted: true }, siteId, {
          onlinetext: 'Fog',
        }),
    see: ({ isSubmittedHere, shown }) => isSubmittedHere || shown!.isSubmittedForGrading,
    seen: true,
  }),
  'a message': write({
    place: ['assign', 'Reading diary'],
    screen: AddonMessagesDiscussionPage,
    params: () => ({ userId: server.world.getUser('omar')!.id }),
    save: (services, _, siteId) =>
      services
        .get(AddonMessagesOfflineProvider)
        .save(toWork({ userid: server.world.getUser('omar')!.id }, 'Fog?', undefined, 'fog'), {}, siteId),
    see: ({ list }) => list.messages.filter(({ text }) => text.includes('Fog?')).length,
    seen: 1,
  }),
  'a note': write({
    user: 'ada',
    place: ['assign', 'Essay outline'],
    screen: AddonNotesListComponent,
    save: (services, { course: courseid }, siteId) =>
      services
        .get(AddonNotesOfflineProvider)
        .save({ courseid, userid: USER, publishstate: 'course', text: 'Likes fog' }, {}, siteId),
    see: ({ content, unsent }) =>
      [...content.value!.notes.map((note) => note.content), ...unsent.pending.map(({ work }) => work.text)].filter(
        (text) => text === 'Likes fog',
      ).length,
    seen: 1,
  }),
  'a comment': write({
    place: ['glossary', 'Words about cells'],
    screen: CoreCommentsViewerPage,
    params: (place) => commentsAt(place, 0),
    loader: ({ list }) => list,
    save: (services, place, siteId) => comment(services, commentsAt(place, 0), siteId),
    see: ({ list, unsent }) =>
      [...list.items, ...unsent.pending.map(({ work }) => work)].filter(({ content }) => content.includes('Fog?'))
        .length,
    seen: 1,
  }),
  'the number of comments': write({
    place: ['glossary', 'Words about cells'],
    screen: CoreCommentsCommentsComponent,
    inputs: (place) => {
      const { contextLevel, instanceId, componentName: component, itemId, area } = commentsAt(place, 1);

      return { contextLevel, instanceId, component, itemId, area };
    },
    loader: (screen) => screen['asked'],
    save: (services, place, siteId) => comment(services, commentsAt(place, 1), siteId),
    see: ({ commentsCount }) => commentsCount,
    seen: 1,
  }),
  'a private file': write({
    place: ['assign', 'Reading diary'],
    screen: AddonFilesListPage,
    params: () => ({ root: 'my' }),
    loader: ({ listing }) => listing,
    save: async (services, _, siteId) => {
      const file = await services.get(CoreFileProvider).writeFile('tmp/Fog.txt', 'Fog');

      return services.get(AddonFilesOfflineProvider).save({ filename: 'Fog.txt' }, { files: [file] }, siteId);
    },
    see: ({ listing }) =>
      [...listing.value!.files, ...listing.value!.waiting.map(({ work }) => work)].filter(
        ({ filename }) => filename === 'Fog.txt',
      ).length,
    seen: 1,
  }),
  'a new event': write({
    place: ['assign', 'Reading diary'],
    screen: AddonCalendarDayPage,
    params: () => ({ year: 2030, month: 5, day: 31 }),
    save: (services, _, siteId) => {
      const data = toFormData({ timestart: new Date(2030, 4, 31, 12).getTime() / 1000 });

      return saveEvent(services, undefined, { ...data, name: 'Trip', eventtype: 'user' }, siteId);
    },
    see: ({ content }) => content.value!.events.filter(({ name }) => name === 'Trip').length,
    seen: 1,
  }),
  'a reply in a forum': write({
    place: ['forum', 'Questions about week 3'],
    screen: AddonModForumDiscussionPage,
    params: ({ data, id, instance, course }) => ({
      discussionId: data.discussions[0].id,
      forumId: instance,
      cmId: id,
      courseId: course,
    }),
    save: (services, { instance: forumid, data }, siteId) => {
      const { id: discussionid, posts } = data.discussions[0];
      const reply = { kind: 'reply' as const, forumid, discussionid, parent: posts[0].id, isprivatereply: false };

      return services
        .get(AddonModForumOfflineProvider)
        .save({ ...reply, subject: 'Re', message: 'I agree, and so on' }, {}, siteId);
    },
    see: (screen) => screen.getAllPosts().filter(({ message }) => message.includes('and so on')).length,
    seen: 1,
  }),
  'a new entry of a glossary': write({
    place: ['glossary', 'Words about cells'],
    screen: AddonModGlossaryIndexComponent,
    save: (services, { id: cmid, instance: glossaryid }, siteId) => {
      const links = { haslinks: false, usedynalink: false, casesensitive: false, fullmatch: false };
      const entry = { concept: 'Aaa', definition: 'First', categories: [], aliases: '', ...links };

      return services.get(AddonModGlossaryOfflineProvider).save({ glossaryid, cmid, ...entry }, {}, siteId);
    },
    see: ({ entries, offlineEntries }) =>
      [...entries, ...offlineEntries.map(({ work }) => work)].filter(({ concept }) => concept === 'Aaa').length,
    seen: 1,
  }),
  'a new page of a wiki': write({
    place: ['wiki', 'Handbook'],
    screen: AddonModWikiIndexComponent,
    save: (services, { id: cmid, instance: wikiid }, siteId) =>
      services
        .get(AddonModWikiOfflineProvider)
        .save({ cmid, wikiid, groupid: 0, userid: 0, title: 'Fog', content: 'Fog' }, {}, siteId),
    see: ({ content }) => content.value!.pages.filter(({ title }) => title === 'Fog').length,
    seen: 1,
  }),
  'the answer to a choice, which counts once': write({
    place: ['choice', 'Who speaks first?'],
    screen: AddonModChoiceIndexComponent,
    save: (services, { id: cmid, data }, siteId) =>
      services
        .get(AddonModChoiceOfflineProvider)
        .save({ cmid, options: [data.options[0].id], texts: ['I do'], name: '' }, {}, siteId),
    see: ({ options, selectedOption, canEdit }) => [
      options.findIndex(({ id }) => id === selectedOption.id),
      canEdit && 'open',
    ],
    seen: [0, false],
  }),
  'a response to a feedback, which takes one': write({
    place: ['feedback', 'Looking back at the lab week'],
    screen: AddonModFeedbackIndexComponent,
    save: (services, { id: cmid, data }, siteId) =>
      services.get(AddonModFeedbackOfflineProvider).save(
        {
          cmid,
          name: '',
          attempt: 0,
          answers: { [data.items[0].id]: 1, [data.items[2].id]: 3 },
          page: 0,
          finish: true,
          captcha: '',
        },
        {},
        siteId,
      ),
    see: ({ access }) => access?.cansubmit,
    seen: false,
  }),
  'an attempt that was handed in': write({
    place: ['quiz', 'Quiz: membranes'],
    screen: AddonModQuizIndexComponent,
    prepare: (services, { instance }, siteId) => services.get(AddonModQuizProvider).startAttempt(instance, {}, siteId),
    save: async (services, { instance: quizid, course: courseid }, siteId) => {
      const work = { quizid, courseid, name: 'Quiz', page: 0, answers: {}, finish: true };
      const attemptid = attemptsAt(server.world).at(-1)!.id;
      const item = await services.get(AddonModQuizOfflineProvider).keep({ ...work, attemptid }, {}, siteId);

      return services.get(CoreOfflineQueue).sendItem(item, PATIENCE);
    },
    see: ({ content }) => content.value!.nextStep === 'addon.mod_quiz.continueattemptquiz',
    seen: false,
  }),
  'the answers to a survey': write({
    place: ['survey', 'كيف تجد هذا المقرر؟'],
    screen: AddonModSurveyIndexComponent,
    save: (services, { id: cmid }, siteId) =>
      services.get(AddonModSurveyOfflineProvider).save({ cmid, name: 'S', answers: { q11: 2, q12: 2 } }, {}, siteId),
    see: ({ survey, hasOffline }) => hasOffline || survey!.surveydone,
    seen: true,
  }),
  'a submission to a workshop': write({
    place: ['workshop', 'Page one'],
    screen: AddonModWorkshopSubmissionPage,
    params: ({ id, instance, course }) => ({ module: { id, instance }, courseId: course }),
    save: (services, { id: cmid, instance: workshopid }, siteId) =>
      services
        .get(AddonModWorkshopOfflineProvider)
        .save({ kind: 'submission', workshopid, cmid, title: 'Fog', content: 'Fog', hasfiles: false }, {}, siteId),
    see: ({ submission }) => submission?.title,
    seen: 'Fog',
  }),
};

describe('what was just saved is seen before the site answers, and in no other state until the site has it', () => {
  it.each(Object.entries(WRITES))(
    '%s',
    async (
      _,
      { user = 'mina', place: [modname, name], screen: type, params, inputs, prepare, save, see, seen, loader },
    ) => {
      const place = server.world.getModules(modname).find((module) => module.name === name)!;
      const { services, siteId } = await signInAt(user, params?.(place));
      await prepare?.(services, place, siteId);
      const screen = open(services, type, place, inputs?.(place));
      const content: Loader = loader?.(screen) ?? screen.content;
      await vi.waitFor(() => expect(content.value).toBeDefined());
      expect(see(screen)).not.toEqual(seen);

      const release = server.hold('*');
      await save(services, place, siteId);
      await vi.waitFor(() => expect(see(screen)).toEqual(seen));

      const states: unknown[] = [];
      content.shown.subscribe(() => states.push(see(screen)));
      release();
      const left = () => services.get(CoreOfflineStore).getAll(siteId);
      await vi.waitFor(async () => expect(await left()).toEqual([]));
      await content.reload(true);
      expect(states).not.toEqual([]);
      states.forEach((state) => expect(state).toEqual(seen));
    },
  );
});

interface Opening {
  user?: string;
  place: [modname: string, name: string];
  screen: Type<any>;
  params?(place: Place): object;
  /** What the device has from before. */
  prepare(services: Injector, place: Place, siteId: string): Promise<unknown>;
  /** What the user sees then. */
  see(screen: any): unknown;
  seen: unknown;
}

const firstPageOf = ({ data }: Place): { id: number; title: string } => data.subwikis[0].pages[0];

/** Nobody has opened it since. */
const download =
  (handler: Type<CoreCourseModuleBasePrefetchHandler>): Opening['prepare'] =>
  async (services, { id, course }, siteId) =>
    services
      .get(handler)
      .prefetch(await services.get(CoreCourseProvider).getModule(id, course, siteId), course, true, undefined, siteId);

/** Screens that need more than an answer which was read before. */
const OPENINGS: Record<string, Opening> = {
  'the own submission to a workshop, which was only seen in the workshop': {
    place: ['workshop', 'Endings'],
    screen: AddonModWorkshopSubmissionPage,
    params: ({ id, instance, course, data }) => ({
      module: { id, instance },
      courseId: course,
      submissionId: data.submissions.find(({ user }: any) => user === server.world.getUser('mina')!.id).id,
    }),
    prepare: (services, { id }, siteId) => services.get(AddonModWorkshopProvider).getWorkshop(id, siteId),
    see: ({ submission }) => !!submission?.title,
    seen: true,
  },
  'a page of a wiki with unsent changes': {
    place: ['wiki', 'Handbook'],
    screen: AddonModWikiEditPage,
    params: (place) => {
      const { id, instance: wikiId, course: courseId } = place;

      return { module: { id }, courseId, wikiId, subwikiId: 1, groupId: 0, userId: 0, pageId: firstPageOf(place).id };
    },
    prepare: async (services, place, siteId) => {
      const { id: pageid, title } = firstPageOf(place);
      server.faults.set('*', { kind: 'stall' });
      await services
        .get(AddonModWikiOfflineProvider)
        .keep(
          { cmid: place.id, wikiid: place.instance, groupid: 0, userid: 0, pageid, title, content: 'Fog' },
          {},
          siteId,
        );
    },
    see: ({ form }) => form.isOpen && form.value.content,
    seen: 'Fog',
  },
  'a feedback that was begun': {
    place: ['feedback', 'Looking back at the lab week'],
    screen: AddonModFeedbackFormPage,
    params: ({ id, course: courseId }) => ({ module: { id }, courseId }),
    prepare: (services, { id }, siteId) => services.get(AddonModFeedbackProvider).getFeedback(id, siteId),
    see: ({ items }) => items.length > 0,
    seen: true,
  },
  'the list of submissions': {
    user: 'ada',
    place: ['assign', 'Essay outline'],
    screen: AddonModAssignSubmissionListPage,
    params: ({ id: moduleId, course: courseId }) => ({ moduleId, courseId }),
    prepare: async (services, { id, instance, course }, siteId) => {
      await services.get(AddonModAssignProvider).getAssignment(course, id, siteId);
      await services.get(CoreGroupsProvider).getActivityGroupInfo(id, siteId);
      await services.get(AddonModAssignProvider).getSubmissions(instance, siteId);
    },
    see: ({ entries }) => entries.length > 0,
    seen: true,
  },
  'a downloaded forum': {
    place: ['forum', 'Questions about week 3'],
    screen: AddonModForumIndexComponent,
    prepare: download(AddonModForumPrefetchHandler),
    see: ({ discussions }) => discussions.length > 0,
    seen: true,
  },
  'a downloaded glossary': {
    place: ['glossary', 'Words about cells'],
    screen: AddonModGlossaryIndexComponent,
    prepare: download(AddonModGlossaryPrefetchHandler),
    see: ({ entries }) => entries.length > 0,
    seen: true,
  },
  'a downloaded database': {
    place: ['data', 'Herbarium'],
    screen: AddonModDataIndexComponent,
    prepare: download(AddonModDataPrefetchHandler),
    see: ({ isEmpty }) => isEmpty,
    seen: false,
  },
  'the published texts of a downloaded workshop': {
    place: ['workshop', 'Endings'],
    screen: AddonModWorkshopIndexComponent,
    prepare: download(AddonModWorkshopPrefetchHandler),
    see: ({ published }) => published.items.length > 0,
    seen: true,
  },
};

it.each(Object.entries(OPENINGS))(
  '%s opens soon while the site is silent, and sooner once that is known',
  async (_, { user = 'mina', place: [modname, name], screen: type, params, prepare, see, seen }) => {
    const place = server.world.getModules(modname).find((module) => module.name === name)!;
    const { services, siteId } = await signInAt(user, params?.(place));
    await prepare(services, place, siteId);
    await services.get(CoreSitesProvider).getCurrentSite()!.invalidateWsCache();
    server.faults.set('*', { kind: 'stall' });
    const screen = open(services, type, place);
    await vi.waitFor(() => expect(see(screen)).toEqual(seen));

    vi.spyOn(services.get(CoreSitesProvider).getCurrentSite()!, 'isSilent', 'get').mockReturnValue(true);
    // This time passes with the work of the test, and not while a busy machine does something else.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const late = vi.fn();
    setTimeout(late, PATIENCE - 500);
    const again = open(services, type, place);
    await vi
      .waitFor(() => expect(see(again)).toEqual(seen), { interval: 1, timeout: 20000 })
      .finally(() => vi.useRealTimers());
    expect(late).not.toHaveBeenCalled();
  },
);
