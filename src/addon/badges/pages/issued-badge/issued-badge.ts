/*
 * Shows one badge of a user as groups of labelled facts. Three loaders fetch the badge, its
 * recipient and, where there is one, the course. Each of them calls `describe` when it has
 * something to show, and that method rebuilds all groups from what the loaders hold at that
 * moment. So they may finish in any order, but nothing is built before the badge is there. Facts
 * without content and groups without facts are dropped as the last step.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreUserProvider } from '@core/user/providers/user';
import type { CoreUserRecord } from '@core/user/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';
import { toWebAddress } from '@providers/utils/url';

import { AddonBadgesPictureComponent } from '../../components/picture/picture';
import { isExpired } from '../../expired';
import { AddonBadgesProvider } from '../../providers/badges';
import type { AddonBadgesIssuedBadgeRecord } from '../../server';

/**
 * Declaration merging adds this page to the shared interface. Only the hash is required, since the
 * class has a fallback for the other two.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    AddonBadgesIssuedBadgePage: { courseId?: number; userId?: number; badgeHash: string };
  }
}

/** Something that is known of a badge. Without a value it is left out. */
interface Fact {
  /** A translation key. */
  label: string;
  /**
   * A fact has either this or `date`. `describe` drops it when neither holds anything.
   */
  value?: string;
  /** In seconds. */
  date?: number;
  /** What the value leads to. */
  href?: string;
  /** Stands below its label. */
  isLong?: boolean;
  /** The value is a site text of the course. */
  isMarkup?: boolean;
  /** A translation key: what is wrong with the value. */
  warning?: string;
}

interface Group {
  /** A translation key. */
  title: string;
  facts: Fact[];
}

/** All that is known of one badge of a user. */
@Component({
  selector: 'page-addon-badges-issued-badge',
  imports: [
    AddonBadgesPictureComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'issued-badge.html',
  styleUrl: 'issued-badge.scss',
})
export class AddonBadgesIssuedBadgePage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonBadgesIssuedBadgePage'>);
  /**
   * A link without a course hands over NaN, and `||` makes it 0 as well. From here on, 0 stands
   * for no course.
   */
  readonly courseId = Number(this.params.get('courseId')) || 0;
  /**
   * A missing user, 0 and NaN all lead to the user who is signed in.
   */
  readonly userId = Number(this.params.get('userId')) || inject(CoreSitesProvider).getCurrentSiteUserId();
  readonly badgeHash = this.params.get('badgeHash');

  private readonly badges = inject(AddonBadgesProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly users = inject(CoreUserProvider);

  /**
   * The main loader: the page has nothing to describe without its value.
   */
  readonly content = new CoreLoader<AddonBadgesIssuedBadgeRecord>({
    fetch: ({ siteId, preSets }) =>
      this.badges.getIssuedBadge(this.courseId, this.userId, this.badgeHash, siteId, preSets),
    // No hash is passed: this takes in all badges of the user in this course, so the list that the
    // badge came from is renewed as well.
    invalidate: (siteId) => this.badges.invalidateIssuedBadges(this.courseId, this.userId, siteId),
    // At this time the badge changes without new data: `isExpired` turns true and the warning has
    // to appear.
    changesAt: ({ dateexpire }) => [dateexpire],
    onShown: () => this.describe(),
    errorMessage: 'addon.badges.errorload',
  });
  // The badge doesn't wait for these two, and shows without them.
  private readonly recipient = new CoreLoader<CoreUserRecord>({
    // Course 0 is passed as undefined, so that the profile isn't asked for in a course with the id
    // 0.
    fetch: ({ siteId, preSets }) =>
      this.users.getProfile(this.userId, this.courseId || undefined, true, siteId, preSets),
    onShown: () => this.describe(),
    errorMessage: 'addon.badges.errorload',
  });
  /**
   * Loaded only within a course. Otherwise it stays without a value, and the fact that names the
   * course is left out.
   */
  private readonly origin = new CoreLoader<CoreCourseRecord>({
    fetch: ({ siteId, preSets }) => this.courses.getCourse(this.courseId, siteId, preSets),
    onShown: () => this.describe(),
    errorMessage: 'addon.badges.errorload',
  });

  isExpired = false;
  groups: Group[] = [];

  /**
   * Reads through to the loader, so it is undefined until the badge has arrived.
   */
  get badge(): AddonBadgesIssuedBadgeRecord | undefined {
    return this.content.value;
  }

  ngOnInit(): void {
    // None of these is awaited. They run side by side, and a slow or failed profile doesn't hold
    // up the badge.
    void this.content.load();
    void this.recipient.load();
    if (this.courseId) {
      void this.origin.load();
    }
  }

  /**
   * Runs again whenever one of the loaders shows something. It makes the groups anew instead of
   * adding to them, so repeated runs can't double a fact.
   */
  private describe(): void {
    const { badge } = this;
    // The recipient or the course may come first. Their values stay in their loaders, and the run
    // that follows the badge picks them up.
    if (!badge) {
      return;
    }
    const { endorsement } = badge;
    // Has to come before the groups, because the warning beside the expiry date reads it.
    this.isExpired = isExpired(badge, this.timeUtils.timestamp());
    const groups: Group[] = [
      { title: 'recipientdetails', facts: [{ label: 'core.name', value: this.recipient.value?.fullname }] },
      {
        title: 'issuerdetails',
        facts: [
          { label: 'addon.badges.issuername', value: badge.issuername },
          mail('addon.badges.contact', badge.issuercontact),
        ],
      },
      {
        title: 'badgedetails',
        facts: [
          { label: 'core.name', value: badge.name },
          { label: 'addon.badges.version', value: badge.version },
          { label: 'addon.badges.language', value: badge.language },
          { label: 'core.description', value: badge.description, isLong: true },
          { label: 'addon.badges.imageauthorname', value: badge.imageauthorname },
          mail('addon.badges.imageauthoremail', badge.imageauthoremail),
          address('addon.badges.imageauthorurl', badge.imageauthorurl),
          { label: 'addon.badges.imagecaption', value: badge.imagecaption },
          { label: 'core.course', value: this.origin.value?.fullname, isMarkup: true },
        ],
      },
      {
        title: 'issuancedetails',
        facts: [
          { label: 'addon.badges.dateawarded', date: badge.dateissued },
          {
            label: 'addon.badges.expirydate',
            date: badge.dateexpire,
            warning: this.isExpired ? 'addon.badges.warnexpired' : undefined,
          },
        ],
      },
      {
        title: 'bendorsement',
        facts: endorsement
          ? [
              { label: 'addon.badges.issuername', value: endorsement.issuername },
              mail('addon.badges.issueremail', endorsement.issueremail),
              address('addon.badges.issuerurl', endorsement.issuerurl),
              { label: 'addon.badges.dateawarded', date: endorsement.dateissued },
              address('addon.badges.claimid', endorsement.claimid),
              { label: 'addon.badges.claimcomment', value: endorsement.claimcomment, isLong: true },
            ]
          : [],
      },
    ];
    // Group titles get their prefix here, while the labels above are whole keys already. A badge
    // with `dateissued` 1700000000 and no `dateexpire` keeps one of its two issuance facts.
    // Without an endorsement the last group has 0 facts and goes, and so does the first one until
    // the recipient's name is there. A date of 0 counts as missing.
    this.groups = groups
      .map(({ title, facts }) => ({
        title: `addon.badges.${title}`,
        facts: facts.filter(({ value, date }) => value || date),
      }))
      .filter(({ facts }) => facts.length);
  }
}

/**
 * `href` is filled in even without a value. Such a fact must pass through the filter in
 * `describe`, which goes by `value` and drops it before it is shown.
 */
function mail(label: string, value?: string): Fact {
  return { label, value, href: `mailto:${value}` };
}

/**
 * The text stays as the site gave it, and only the link goes through `toWebAddress`. As with
 * `mail`, a fact without a value is dropped later.
 */
function address(label: string, value?: string): Fact {
  return { label, value, href: toWebAddress(value ?? '') };
}
