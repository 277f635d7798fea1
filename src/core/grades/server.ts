/** The values that a site may give for a grade, in the order in which it gives them. */
export type CoreGradesValueName =
  | 'weight'
  | 'grade'
  | 'range'
  | 'percentage'
  | 'lettergrade'
  | 'rank'
  | 'average'
  | 'feedback'
  | 'contributiontocoursetotal';

/** A line of a course's grades. */
export interface CoreGradesServerRow {
  /** Of the category or of the grade item: each kind counts on its own. */
  id: number;
  /** "category" opens a category; everything else is a grade, such as "mod", "manual", "total" or "coursetotal". */
  itemtype: string;
  /** In how many categories it lies. A category ends with the next row that lies in no more of them than itself. */
  depth: number;
  /** Site text. */
  name: string;
  /** Type of the activity that is graded. */
  itemmodule?: string;
  /** Address of what is graded. */
  link?: string;
  /** Markup, by the columns. */
  values?: Partial<Record<CoreGradesValueName, string | number | null>>;
}

export interface CoreGradesServerTable {
  columns: CoreGradesValueName[];
  rows: CoreGradesServerRow[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The courses in which the user is graded. `coursefullname` is site text. */
    core_grades_get_course_grades: {
      params: Record<string, never>;
      answer: { grades: { courseid: number; coursefullname: string; grade: string }[] };
    };
    /** Only those who grade see the grades of others. */
    core_grades_get_table: { params: { courseid: number; userid: number }; answer: CoreGradesServerTable };
  }
}
