import {
  type ComponentRef,
  Directive,
  ElementRef,
  Input,
  type OnChanges,
  type OnDestroy,
  type OnInit,
  ViewContainerRef,
  inject,
} from '@angular/core';

import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { CoreUserProvider } from '../../providers/user';
import { CoreUserPictureComponent } from './user-picture';

/**
 * The fields that the avatar reads. The record may be a user, or be about a user: a post, a comment or a grade has an
 * id of its own, and the user's id in `userid`.
 */
export interface CoreUserAvatarRecord {
  id?: number | string;
  userid?: number | string;
  fullname?: string;
  userfullname?: string;
  profileimageurl?: string;
  profileimageurlsmall?: string;
  userpictureurl?: string;
  /** What the site says of it, or the last access in seconds. */
  isonline?: boolean | null;
  lastaccess?: number;
}

/** How long after the last access, in seconds, somebody counts as online. */
const ONLINE = 300;

/** Shows a user's picture in its element, before what else stands there. A tap opens the user's profile. */
@Directive({ selector: '[core-user-avatar]', host: { class: 'core-user-avatar' } })
export class CoreUserAvatarComponent implements OnInit, OnChanges, OnDestroy {
  @Input() user?: CoreUserAvatarRecord | null;
  /** These three take the place of what the record says. */
  @Input() profileUrl?: string | null;
  @Input() fullname?: string | null;
  @Input() userId?: number | string | null;
  /** Opens the profile as that of a participant of the course. */
  @Input() courseId?: number | string | null;
  @Input({ transform: flagOn }) linkProfile: Flag = true;
  /** Marks users who are online. */
  @Input({ transform: flag }) checkOnline: Flag = false;
  /** Address of a small picture on top. */
  @Input() extraIcon?: string | null;

  private readonly container = inject(ViewContainerRef);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly observer = inject(CoreEventsProvider).on(
    CoreUserProvider.PROFILE_PICTURE_UPDATED,
    ({ userId, picture }) => {
      if (userId === this.shownUserId) {
        this.picture?.setInput('address', picture);
      }
    },
    this.siteId,
  );
  private picture?: ComponentRef<CoreUserPictureComponent>;

  private get shownUserId(): number {
    // A record of somebody whom the viewer may not know has 0, and an id of its own.
    return Number(this.userId || (this.user?.userid ?? this.user?.id)) || 0;
  }

  ngOnInit(): void {
    this.picture = this.container.createComponent(CoreUserPictureComponent);
    this.element.prepend(this.picture.location.nativeElement);
    this.picture.setInput('siteId', this.siteId);
    this.picture.setInput('isInRow', isInControl(this.element));
    this.show();
  }

  ngOnChanges(): void {
    this.show();
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  private show(): void {
    const { user, courseId, linkProfile, extraIcon } = this;
    const inputs: Partial<CoreUserPictureComponent> = {
      address: this.profileUrl || user?.profileimageurl || user?.userpictureurl || user?.profileimageurlsmall || '',
      name: this.fullname || user?.fullname || user?.userfullname || '',
      userId: linkProfile ? this.shownUserId : 0,
      courseId: Number(courseId) || undefined,
      isOnline: !!this.checkOnline && isOnline(user, this.time.timestamp()),
      extraIcon: extraIcon ?? '',
    };
    Object.entries(inputs).forEach(([name, value]) => this.picture?.setInput(name, value));
  }
}

function isOnline(user: CoreUserAvatarRecord | null | undefined, now: number): boolean {
  return user?.isonline ?? (user?.lastaccess ?? 0) > now - ONLINE;
}

/** Whether the element is part of a row or button, which the keyboard reaches as a whole. */
function isInControl(element: HTMLElement): boolean {
  const item = element.closest<HTMLIonItemElement>('ion-item');

  return !!element.closest('a, button') || !!item?.button || !!item?.href;
}
