import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';

import type { CoreGradesServerRow, CoreGradesValueName } from '../server';
import { CoreGradesProvider } from './grades';

export interface CoreGradesCourseRecord {
  courseid: number;
  /** Ready to be shown. */
  grade: string;
  /** Site text. */
  courseFullName: string;
}

export interface CoreGradesColumnRecord {
  /** "gradeitem", the column of the names, or one of the values. */
  name: 'gradeitem' | CoreGradesValueName;
  colspan: number;
  /** There is no room for it on a narrow page. */
  hiddenPhone: boolean;
}

/** A row has its values by the names of their columns. */
export interface CoreGradesRowRecord extends Partial<Record<CoreGradesValueName, string | number | null>> {
  id: number;
  /** "category" opens a category; everything else is a grade. */
  itemtype: string;
  rowclass: string;
  /** Site text. */
  gradeitem: string;
  icon?: string;
  image?: string;
  link?: string;
  /** Columns that the name takes. */
  colspan: number;
  /** Rows that the strip along a category takes. */
  rowspan?: number;
}

export interface CoreGradesTableRecord {
  columns: CoreGradesColumnRecord[];
  rows: CoreGradesRowRecord[];
}

export interface CoreGradesItemRecord extends Partial<Record<CoreGradesValueName, string>> {
  /** Site text. */
  itemname: string;
  link: string;
  icon: string;
  image: string;
}

/** A phone has room for two columns. Names alone would say nothing, so another value stands in for a grade. */
function chooseForPhones(columns: CoreGradesValueName[]): CoreGradesValueName[] {
  const grades = columns.filter((name) => name === 'grade' || name === 'percentage');

  return grades.length ? grades : [columns.find((name) => name === 'lettergrade' || name === 'rank') ?? columns[0]];
}

/** Turns the grades of a site into what screens show. */
@Injectable({ providedIn: 'root' })
export class CoreGradesHelperProvider {
  private readonly grades = inject(CoreGradesProvider);
  private readonly modules = inject(CoreCourseModuleDelegate);

  async loadCoursesGradeEntries(siteId?: string, preSets?: CoreSiteWSPreSets): Promise<CoreGradesCourseRecord[]> {
    const entries = await this.grades.fetchCoursesGrades(siteId, preSets);

    return entries.map(({ courseid, grade, coursefullname }) => ({ courseid, grade, courseFullName: coursefullname }));
  }

  /**
   * Along each category runs a strip, which takes the first cell of its rows. The deeper a row lies, the fewer columns are
   * left for its name, so that its values stand below their headings.
   */
  async loadCourseGradesTable(
    courseId: number,
    userId: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<CoreGradesTableRecord> {
    const { columns, rows } = await this.grades.fetchCourseGradesTable(courseId, userId, siteId, preSets);
    const stripsOf = ({ itemtype, depth }: CoreGradesServerRow): number => depth + (itemtype === 'category' ? 1 : 0);
    const width = Math.max(0, ...rows.map(stripsOf)) + 1;

    const shown = chooseForPhones(columns);

    return {
      columns: [
        { name: 'gradeitem', colspan: width, hiddenPhone: false },
        ...columns.map((name) => ({ name, colspan: 1, hiddenPhone: !shown.includes(name) })),
      ],
      rows: rows.map((row, index) => {
        const { id, itemtype, itemmodule, name, link, depth } = row;
        const isCategory = itemtype === 'category';
        const next = rows.findIndex((other, position) => position > index && other.depth <= depth);

        return {
          id,
          itemtype,
          link,
          rowclass: `core-grades-${itemtype}`,
          gradeitem: name,
          image: /^(mod|manual)$/.test(itemtype) ? this.modules.getIconSrcForType(itemmodule ?? '') : undefined,
          colspan: width - stripsOf(row),
          rowspan: isCategory ? (next < 0 ? rows.length : next) - index : undefined,
          // A missing cell would move the ones behind it below other headings.
          ...(isCategory ? {} : Object.fromEntries(columns.map((column) => [column, row.values?.[column] ?? '']))),
        };
      }),
    };
  }

  /** Nothing when the user's grades in the course hold no such item. */
  async loadGradeItem(
    courseId: number,
    gradeId: number | string,
    userId: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<CoreGradesItemRecord | undefined> {
    const { columns, rows } = await this.loadCourseGradesTable(courseId, userId, siteId, preSets);
    const row = rows.find((candidate) => isGrade(candidate, gradeId));

    return (
      row && {
        itemname: row.gradeitem,
        link: row.link ?? '',
        icon: row.icon ?? '',
        image: row.image ?? '',
        ...Object.fromEntries(
          columns.flatMap(({ name }) => (name === 'gradeitem' ? [] : [[name, String(row[name] ?? '')]])),
        ),
      }
    );
  }
}

/** Whether a row is the grade item of that id. A category may have the same one. */
export function isGrade({ id, itemtype }: CoreGradesRowRecord, gradeId: number | string | undefined): boolean {
  return itemtype !== 'category' && String(id) === String(gradeId);
}

/**
 * Whether a text needs the site's filters. Most values are numbers: a table has thousands of them, and in a text from the
 * right they still read from the left.
 */
export function hasMarkup(text: string | number): boolean {
  return /[<&$[{\\]/.test(String(text));
}
