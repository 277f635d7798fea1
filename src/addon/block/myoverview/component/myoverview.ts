/*
 * Sorts the user's courses into groups and shows the chosen group, narrowed by the text in the
 * search box. `showCourses` builds all groups anew when the courses, the order or the block
 * change, and ends in `filterCourses`, which alone sets `filteredCourses`. A change of group or
 * text needs only that last step. Group and order are kept in the app's settings, for each site on
 * its own, and read before the base class starts.
 */
import { Component, type OnChanges, type SimpleChanges, ViewChild, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockCoursesBaseComponent } from '@core/block/classes/courses-base-component';
import { CoreBlockDownloadCoursesComponent } from '@core/block/components/download-courses/download-courses';
import { CoreCoursesComponentsModule } from '.@core/courses/components/components.module';
import { CoreCoursesFilterComponent } from '@core/courses/components/filter/filter';
import {
  type CoreCoursesGroup,
  type CoreCoursesPrefetchData,
  type CoreCoursesSort,
  newPrefetchData,
} from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreConfigProvider } from '@providers/config';

import type { AddonBlockMyOverviewConfig } from '../server';

/**
 * `hidden`: the site doesn't want the group. `disabled`: it holds no course at the moment.
 */
type FilterState = 'hidden' | 'disabled' | 'show';

/** From this number of courses on, looking for one by its name saves time. */
const MANY_COURSES = 6;
const SETTING_FILTER = 'AddonBlockMyOverviewFilter';
const SETTING_SORT = 'AddonBlockMyOverviewSort';
/** The first two can always be chosen, the others while they hold a course. */
const GROUPS: CoreCoursesGroup[] = ['all', 'allincludinghidden', 'inprogress', 'future', 'past', 'favourite', 'hidden'];

/** The user's courses: one card each, by group, sorted, and narrowed by typing. */
@Component({
  selector: 'addon-block-myoverview',
  imports: [
    CoreBlockDownloadCoursesComponent,
    CoreComponentsModule,
    CoreCoursesComponentsModule,
    CorePipesModule,
    FormsModule,
  ],
  templateUrl: 'myoverview.html',
})
export class AddonBlockMyOverviewComponent extends CoreBlockCoursesBaseComponent implements OnChanges {
  @ViewChild(CoreCoursesFilterComponent) private searchbar?: CoreCoursesFilterComponent;

  /** The courses of each group, in order, and the text that narrows the chosen one. */
  courses: { groups: Record<string, CoreCourseRecord[]>; filter: string } = { groups: {}, filter: '' };
  filteredCourses: CoreCourseRecord[] = [];
  /**
   * One of `GROUPS`, or `custom-` and the position of a group of the site's own, from `custom-0`
   * on.
   */
  selectedFilter = 'all';
  showFilters: Record<string, FilterState> = {};
  customFilter: { name: string; courseids: number[] }[] = [];
  showSelectorFilter = false;
  showFilter = false;
  showSortFilter = false;
  sort: CoreCoursesSort = 'fullname';
  /** By the values of the filter. */
  prefetchCoursesData: Record<string, CoreCoursesPrefetchData> = {};

  private readonly config = inject(CoreConfigProvider);

  override async ngOnInit(): Promise<void> {
    // Has to come first, so that the courses appear at once in the kept group and order. `siteId`
    // must be known by now, as the names of the settings contain it.
    await this.readChoices();
    super.ngOnInit();
  }

  ngOnChanges({ block }: SimpleChanges): void {
    // Until the courses are loaded there is nothing to sort into groups.
    if (block && this.loaded) {
      this.showCourses();
    }
  }

  prefetchCourses(): void {
    // Downloads just the courses in view, so a text in the search box narrows the download as
    // well.
    void this.coursesHelper.prefetchCourses(this.filteredCourses, this.prefetchCoursesData[this.selectedFilter]);
  }

  /** Asked at every check of the page, so it only looks at what is there. */
  showFilterSwitchButton(): boolean {
    return this.showFilter || this.userCourses.length >= MANY_COURSES;
  }

  switchFilter(): void {
    this.showFilter = !this.showFilter;
    // Cleared on opening and on closing, so that no text goes on narrowing the list while its box
    // is out of sight.
    this.courses.filter = '';
    this.filterCourses();
  }

  switchFilterClosed(): void {
    // The search box is only there while it is displayed, hence the `?.`.
    this.searchbar?.focus();
  }

  switchSort(sort: CoreCoursesSort): void {
    this.sort = sort;
    this.keep(SETTING_SORT, sort);
    this.showCourses();
  }

  selectedChanged(): void {
    this.keep(SETTING_FILTER, this.selectedFilter);
    this.filterCourses();
  }

  /** @param event Of the search box; without it the box is closed. */
  filterChanged(event?: Event): void {
    if (event) {
      this.courses.filter = (event.target as HTMLInputElement).value;
      this.filterCourses();
    } else {
      this.switchFilter();
    }
  }

  protected override showCourses(): void {
    const { hiddengroups = [], groups = [] }: AddonBlockMyOverviewConfig = this.block?.config ?? {};
    const sorted = this.coursesHelper.sortCourses(this.userCourses, this.sort);
    // Starts empty, so that groups which the site has removed don't linger.
    this.courses.groups = {};

    GROUPS.forEach((group, index) => {
      const courses = this.coursesHelper.filterByGroup(sorted, group);
      this.courses.groups[group] = courses;
      // What the site hides stays hidden even when it holds courses. The check of the index spares
      // `all` and `allincludinghidden`, which can be chosen even when empty.
      this.showFilters[group] = hiddengroups.includes(group)
        ? 'hidden'
        : index > 1 && !courses.length
          ? 'disabled'
          : 'show';
    });
    groups.forEach(({ courseids }, index) => {
      // Taken from `all`, so the courses are in the chosen order, and ids of courses that aren't
      // in `all` are passed over.
      this.courses.groups[`custom-${index}`] = this.courses.groups['all'].filter(({ id }) => courseids.includes(id));
    });
    this.customFilter = groups;
    this.showFilters['custom'] = groups.length ? 'show' : 'hidden';
    // `??=` keeps the data that is already there, so that a download under way doesn't lose its
    // state when the groups are built again.
    Object.keys(this.courses.groups).forEach((value) => (this.prefetchCoursesData[value] ??= newPrefetchData()));
    this.showSelectorFilter = this.userCourses.length > 0;
    this.showSortFilter = this.userCourses.length > 1;

    // A kept `custom-3` has no courses entry once the site has only two groups. Custom groups have
    // no state under their own names, so a missing one counts as `show`. If the choice no longer
    // holds, the first group on offer takes its place; this isn't kept, so the setting still has
    // the user's own choice.
    if (!this.courses.groups[this.selectedFilter] || (this.showFilters[this.selectedFilter] ?? 'show') !== 'show') {
      this.selectedFilter = GROUPS.find((group) => this.showFilters[group] === 'show') ?? 'all';
    }
    this.filterCourses();
  }

  /** The text narrows the chosen group's courses, which stay in their order. */
  private filterCourses(): void {
    this.filteredCourses = this.coursesHelper.filterByText(
      this.courses.groups[this.selectedFilter] ?? [],
      this.courses.filter,
    );
  }

  private async readChoices(): Promise<void> {
    try {
      const [filter, sort] = await Promise.all([
        this.config.get(this.settingName(SETTING_FILTER), this.selectedFilter),
        this.config.get(this.settingName(SETTING_SORT), this.sort),
      ]);
      // Any text will do here, since `showCourses` replaces a group that it doesn't know.
      this.selectedFilter = String(filter);
      // A kept value other than `lastaccess` gives the order by name.
      this.sort = sort === 'lastaccess' ? sort : 'fullname';
    } catch {
      // The usual order serves as well.
    }
  }

  private keep(setting: string, value: string): void {
    // Nobody waits for this. If it fails, the choice still holds for as long as the block is open.
    this.config.set(this.settingName(setting), value).catch(() => undefined);
  }

  private settingName(setting: string): string {
    return `${setting}:${this.siteId}`;
  }
}
