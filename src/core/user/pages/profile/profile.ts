/*
 * Shows one user and keeps the record, the handlers' controls and the picture up to date.
 * `ngOnInit` starts the loader; its `onShown` subscribes to the delegate's handlers and, once per
 * page, reports the view, whose error code tells whether the user is deleted or not enrolled.
 * `PROFILE_REFRESHED` goes both ways: the page sends it after its own refresh and takes contact
 * data from it when another page does. The fields are initialised from top to bottom and several
 * read earlier ones, so their order matters.
 */
import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import type { Subscription } from 'rxjs';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFileUploaderHelperProvider } from '@core/fileuploader/providers/helper';
import { injectPageNav } from '@directives/page-nav';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

import { CoreUserAvatarComponent } from '../../components/user-avatar/user-avatar';
import { CoreUserHelperProvider } from '../../providers/helper';
import { CoreUserProvider } from '../../providers/user';
import {
  CoreUserDelegate,
  type CoreUserProfileEntry,
  type CoreUserProfileHandlerData,
} from '../../providers/user-delegate';
import type { CoreUserRecord } from '../../server';

/**
 * Ties the page's name to its parameters, so that both `push` and `CoreNavParams` can be checked
 * against them.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreUserProfilePage: { userId: number; courseId?: number };
  }
}

/** One user, alone or as a participant of a course, with what features let one do from there. */
@Component({
  selector: 'page-core-user-profile',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserAvatarComponent,
    IonButton,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'profile.html',
  styleUrl: 'profile.scss',
})
export class CoreUserProfilePage implements OnInit, OnDestroy {
  private readonly params = inject(CoreNavParams<'CoreUserProfilePage'>);
  private readonly sites = inject(CoreSitesProvider);
  private readonly site = this.sites.getCurrentSite()!;
  /**
   * Without a course `Number` gives NaN, which becomes undefined.
   */
  private readonly openedFrom = Number(this.params.get('courseId')) || undefined;
  readonly userId = Number(this.params.get('userId'));
  /** Nobody is enrolled in the site home: from there it is the profile for the whole site. */
  readonly courseId = this.openedFrom === this.site.getSiteHomeId() ? undefined : this.openedFrom;

  isDeleted = false;
  /**
   * Assumed until `reportView` hears otherwise, so that the page needn't wait for the site's
   * answer.
   */
  isEnrolled = true;
  communicationHandlers: CoreUserProfileHandlerData[] = [];
  newPageHandlers: CoreUserProfileHandlerData[] = [];
  actionHandlers: CoreUserProfileHandlerData[] = [];
  /**
   * True until the first complete set of handlers. A later refresh doesn't set it again, on which
   * the check in `followHandlers` relies.
   */
  isLoadingHandlers = true;

  private readonly courses = inject(CoreCoursesProvider);
  private readonly delegate = inject(CoreUserDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly getNav = injectPageNav();
  private readonly helper = inject(CoreUserHelperProvider);
  private readonly mimetypes = inject(CoreMimetypeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderHelperProvider);
  private readonly users = inject(CoreUserProvider);

  /**
   * Worked out once, when the page is created, and it needs `site` and `users` to be set by then.
   * In a course it is false even for one's own profile.
   */
  readonly canChangeProfilePicture =
    !this.courseId &&
    this.userId === this.site.getUserId() &&
    this.site.canUploadFiles() &&
    this.site.wsAvailable('core_user_update_picture') &&
    !this.users.isUpdatePictureDisabledInSite(this.site);

  /** Nothing for a user whom the site doesn't know any more. */
  readonly profile = new CoreLoader<CoreUserRecord | undefined>({
    // A rejection that carries an error is passed on. One without leaves the record that was there
    // before, or undefined on the first load, so the page ends up without an error.
    fetch: ({ siteId, preSets }) =>
      // The name is enough to lead to what is stored, such as messages.
      this.users
        .getProfileOrName(this.userId, this.courseId, siteId, preSets)
        .catch((error) => (error ? Promise.reject(error) : this.user)),
    invalidate: (siteId) =>
      Promise.all([
        this.users.invalidateUserCache(this.userId, siteId),
        this.courses.invalidateUserNavigationOptions(siteId),
        this.courses.invalidateUserAdministrationOptions(siteId),
      ]),
    // Without a record there is nothing to hang handlers on, and no view is reported.
    onShown: (user) => user && this.followHandlers(user),
    errorMessage: 'core.user.errorloaduser',
  });

  /**
   * `onShown` may come again after a refresh; this keeps the view from being reported twice.
   */
  private isReported = false;
  private handlers?: Subscription;
  /**
   * Listens within the page's own site. The page's own event arrives here too, where it copies the
   * fields of the record onto themselves.
   */
  private readonly observer = this.events.on(
    CoreUserProvider.PROFILE_REFRESHED,
    ({ userId, user }) => {
      if (this.user && user && userId === this.userId) {
        // Just these three are taken over, since the sender's record may lack what this page has,
        // such as roles. A field that is missing in the event becomes undefined here too: a record
        // with the city "Oslo" and no country leaves "Oslo" as the address.
        const { email, city, country } = user;
        Object.assign(this.user, { email, city, country });
      }
    },
    this.site.getId(),
  );

  get user(): CoreUserRecord | undefined {
    return this.profile.value;
  }

  /**
   * The street is left empty on purpose of the format: city and country are enough here, and the
   * details page has the whole address.
   */
  get address(): string {
    return this.helper.formatAddress('', this.user?.city, this.user?.country);
  }

  get roles(): string {
    return this.helper.formatRoleList(this.user?.roles);
  }

  ngOnInit(): void {
    void this.profile.load();
  }

  ngOnDestroy(): void {
    this.handlers?.unsubscribe();
    this.observer.off();
  }

  /** @param refresher Of a user who waits for it, and is told when it fails. */
  async refreshUser(refresher?: { complete(): void }): Promise<void> {
    await (refresher ? this.profile.refresh() : this.profile.reload(true));
    const { courseId, userId, user } = this;
    // Sent after loading, so that listeners get the new record. It holds undefined if the site no
    // longer knows the user.
    this.events.trigger(CoreUserProvider.PROFILE_REFRESHED, { courseId, userId, user }, this.site.getId());
    refresher?.complete();
  }

  async changeProfilePicture(): Promise<void> {
    const siteId = this.site.getId();
    try {
      // The upload yields an item id, which `changeProfilePicture` below exchanges for the address
      // of the new picture.
      const { itemid } = await this.uploader.selectAndUploadFile(
        -1,
        this.translate.instant('core.user.newpicture'),
        this.mimetypes.getGroupMimeInfo('image', 'mimetypes'),
        siteId,
      );
      // Covers the sending alone. The inner `finally` closes it on failure too, before the outer
      // `catch` shows the error.
      const sending = this.domUtils.showModalLoading('core.sending', true);
      try {
        const picture = await this.users.changeProfilePicture(itemid, this.userId, siteId);
        // Avatars of the same user listen for this and swap the address at once, without loading
        // the user again.
        this.events.trigger(CoreUserProvider.PROFILE_PICTURE_UPDATED, { userId: this.userId, picture }, siteId);
      } finally {
        sending.dismiss();
      }
      // The picture has been changed by now, so a failure here is passed over and the refresh
      // still runs.
      await this.sites.updateSiteInfo(siteId).catch(() => undefined);
      await this.refreshUser();
    } catch (error) {
      // A rejection without a value ends the change without a message.
      if (error) {
        this.domUtils.showErrorModal(error);
      }
    }
  }

  openUserDetails(): void {
    // `courseId` is undefined when the user came from the site home, so the details are for the
    // whole site as well.
    void this.getNav()?.push('CoreUserAboutPage', { userId: this.userId, courseId: this.courseId });
  }

  /**
   * Needs a loaded user. The handlers come from `followHandlers`, which runs once there is one.
   */
  handlerClicked(event: Event, handler: CoreUserProfileHandlerData): void {
    handler.action(event, this.getNav()!, this.user!, this.courseId);
  }

  /** Whatever hangs on the profile is on its way while the profile is shown. */
  private followHandlers(user: CoreUserRecord): void {
    // Ends the subscription for the previous record, so that its late entries can't replace those
    // of the new one.
    this.handlers?.unsubscribe();
    this.handlers = this.delegate.getProfileHandlersFor(user, this.courseId).subscribe((entries) => {
      // On the first load, partial entries are shown as they come: one handler, then three. On a
      // refresh `isLoadingHandlers` is already false, so a partial set of one is skipped and the
      // three stay until the new set is complete.
      const areLoaded = this.delegate.areHandlersLoaded(user.id);
      // The controls that stand there stay until the new ones are complete.
      if (areLoaded || this.isLoadingHandlers) {
        this.showHandlers(entries);
        this.isLoadingHandlers = !areLoaded;
      }
    });
    if (!this.isReported) {
      this.isReported = true;
      // Not awaited, so a slow site doesn't hold up the page. `reportView` catches its own errors,
      // so no rejection is left unhandled.
      void this.reportView(user);
    }
  }

  /**
   * Sorts the entries into three lists in the order in which they came. A type that is neither
   * communication nor action counts as a new page, so an unknown one still shows up.
   */
  private showHandlers(entries: CoreUserProfileEntry[]): void {
    const { TYPE_ACTION, TYPE_COMMUNICATION } = CoreUserDelegate;
    const dataOf = (isWanted: (type: string) => boolean): CoreUserProfileHandlerData[] =>
      entries.filter(({ type }) => isWanted(type)).map(({ data }) => data);

    this.communicationHandlers = dataOf((type) => type === TYPE_COMMUNICATION);
    this.actionHandlers = dataOf((type) => type === TYPE_ACTION);
    this.newPageHandlers = dataOf((type) => type !== TYPE_COMMUNICATION && type !== TYPE_ACTION);
  }

  /**
   * Logging the view doubles as a check of the user. When it succeeds, both flags stay as they
   * are.
   */
  private async reportView({ fullname }: CoreUserRecord): Promise<void> {
    try {
      await this.users.logView(this.userId, this.courseId, fullname, this.site.getId());
    } catch (error) {
      // "notenrolledprofile" gives not deleted and not enrolled, "userdeleted" gives deleted and
      // enrolled. Other failures, such as a lost connection, set neither against the user; an
      // empty rejection is read as an object without a code.
      const { errorcode } = (error ?? {}) as { errorcode?: string };
      this.isDeleted = errorcode === 'userdeleted';
      this.isEnrolled = errorcode !== 'notenrolledprofile';
    }
  }
}
