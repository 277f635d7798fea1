import { Component, type ElementRef, ViewChild } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '@components/components.module';
import { newPrefetchData, CoreBlockCoursesBaseComponent, type CoreBlockPrefetchData } from '@core/block/classes/courses-base-component';
import { CoreBlockDownloadCoursesComponent } from '@core/block/components/download-courses/download-courses';
import { CoreCoursesComponentsModule } from '@core/courses/components/components.module';
import type { CoreCoursesGroup, CoreCoursesSort } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '@pipes/pipes.module';
import { CoreConfigProvider } from '@providers/config';
import { inject } from '@angular/core';

type FilterState = 'hidden' | 'disabled' | 'show';

/** From this number of courses on, looking for one by its name saves time. */
const MANY_COURSES = 6;
const SETTING_FILTER = 'AddonBlockMyOverviewFilter';
const SETTING_SORT = 'AddonBlockMyOverviewSort';
const GROUPS: CoreCoursesGroup[] = ['allincludinghidden', 'all', 'inprogress', 'future', 'past', 'favourite', 'hidden'];

/** The user's courses: one card each, by group, sorted, and narrowed by typing. */
@Component({
  selector: 'addon-block-myoverview',
  imports: [CoreBlockDownloadCoursesComponent, CoreComponentsModule, CoreCoursesComponentsModule, CorePipesModule, FormsModule],
  templateUrl: 'myoverview.html',
})
export class AddonBlockMyOverviewComponent extends CoreBlockCoursesBaseComponent {
  @ViewChild('searchbar') private searchbar?: ElementRef<HTMLInputElement>;

  courses: { all: CoreCourseRecord[]; filter: string } = { all: [], filter: '' };
  filteredCourses: CoreCourseRecord[] = [];
  selectedFilter = 'all';
  showFilters: Record<string, FilterState> = Object.fromEntries([...GROUPS, 'custom'].map((group) => [group, 'show']));
  customFilter: { name: string; courseIds: number[] }[] = [];
  showSelectorFilter = false;
  showFilter = false;
  showSortFilter = false;
  sort: CoreCoursesSort = 'fullname';
  prefetchCoursesData: Record<string, CoreBlockPrefetchData> = Object.fromEntries(
    GROUPS.map((group) => [group, newPrefetchData()]),
  );

  private readonly config = inject(CoreConfigProvider);
  private readonly choicesRead = this.readChoices();

  prefetchCourses(): void {
    void this.prefetch(this.filteredCourses, this.prefetchCoursesData[this.selectedFilter]);
  }

  /** Asked at every check of the page, so it only looks at what is there. */
  showFilterSwitchButton(): boolean {
    return this.showFilter || this.courses.all.length >= MANY_COURSES;
  }

  switchFilter(): void {
    this.showFilter = !this.showFilter;
    this.courses.filter = '';
    this.update();
  }

  switchFilterClosed(): void {
    this.searchbar?.nativeElement.focus();
  }

  switchSort(sort: CoreCoursesSort): void {
    this.sort = sort;
    this.keep(SETTING_SORT, sort);
    this.update();
  }

  selectedChanged(): void {
    this.keep(SETTING_FILTER, this.selectedFilter);
    this.update();
  }

  filterChanged(event?: Event): void {
    this.courses.filter = event ? (event.target as HTMLInputElement).value : '';
    this.update();
  }

  protected override async fetchContent(): Promise<void> {
    const [all] = await Promise.all([this.coursesHelper.getUserCourses('allincludinghidden'), this.choicesRead]);
    this.courses.all = all;
    this.showSelectorFilter = all.length > 0;
    this.showSortFilter = all.length > 1;

    for (const group of ['inprogress', 'future', 'past', 'favourite', 'hidden'] as const) {
      this.showFilters[group] = this.coursesHelper.filterByGroup(all, group).length ? 'show' : 'disabled';
    }
    if (this.showFilters[this.selectedFilter] === 'disabled') {
      this.selectedFilter = 'all';
    }
    this.update();
  }

  /** The text narrows the chosen group's courses, which stay in their order. */
  private update(): void {
    const custom = /^custom-(\d+)$/.exec(this.selectedFilter);
    const group = custom
      ? this.courses.all.filter(({ id }) => this.customFilter[Number(custom[1])]?.courseIds.includes(id))
      : this.coursesHelper.filterByGroup(this.courses.all, this.selectedFilter as CoreCoursesGroup);
    const sorted = this.coursesHelper.sortCourses(group, this.sort);

    this.filteredCourses = this.showFilter ? this.coursesHelper.filterByText(sorted, this.courses.filter) : sorted;
  }

  private async readChoices(): Promise<void> {
    try {
      const [filter, sort] = await Promise.all([
        this.config.get(this.settingName(SETTING_FILTER), this.selectedFilter),
        this.config.get(this.settingName(SETTING_SORT), this.sort),
      ]);
      this.selectedFilter = GROUPS.includes(filter as CoreCoursesGroup) ? filter : 'all';
      this.sort = sort === 'lastaccess' ? sort : 'fullname';
    } catch {
      // The usual order serves as well.
    }
  }

  private keep(setting: string, value: string): void {
    this.config.set(this.settingName(setting), value).catch(() => undefined);
  }

  private settingName(setting: string): string {
    return `${setting}:${this.siteId}`;
  }
}
