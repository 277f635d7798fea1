import type { CoreSiteTableSchema } from '@providers/sites';

/** One row for each package that is stored. */
export const CONTENT_TABLE: CoreSiteTableSchema = {
  name: 'h5p_content',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    // The parameters, as the package has them.
    { name: 'jsoncontent', type: 'TEXT' },
    { name: 'mainlibraryid', type: 'INTEGER' },
    // Each version of a package has a folder of its own.
    { name: 'foldername', type: 'TEXT' },
    // As the file pool knows it.
    { name: 'fileurl', type: 'TEXT', unique: true },
    // The parameters that are played; nothing when they have to be validated again.
    { name: 'filtered', type: 'TEXT' },
    // In milliseconds.
    { name: 'timecreated', type: 'INTEGER' },
    { name: 'timemodified', type: 'INTEGER' },
  ],
};

/** One row for each version of a library, whatever its patch. */
export const LIBRARIES_TABLE: CoreSiteTableSchema = {
  name: 'h5p_libraries',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'machinename', type: 'TEXT' },
    { name: 'title', type: 'TEXT' },
    { name: 'majorversion', type: 'INTEGER' },
    { name: 'minorversion', type: 'INTEGER' },
    { name: 'patchversion', type: 'INTEGER' },
    { name: 'runnable', type: 'INTEGER' },
    { name: 'fullscreen', type: 'INTEGER' },
    // Lists with ", " between their entries.
    { name: 'embedtypes', type: 'TEXT' },
    { name: 'preloadedjs', type: 'TEXT' },
    { name: 'preloadedcss', type: 'TEXT' },
    { name: 'droplibrarycss', type: 'TEXT' },
    { name: 'semantics', type: 'TEXT' },
    { name: 'addto', type: 'TEXT' },
    // Each patch has a folder of its own.
    { name: 'foldername', type: 'TEXT' },
  ],
  uniqueKeys: [['machinename', 'majorversion', 'minorversion']],
};

/** What libraries need. */
export const LIBRARY_DEPENDENCIES_TABLE: CoreSiteTableSchema = {
  name: 'h5p_library_dependencies',
  columns: [
    { name: 'libraryid', type: 'INTEGER' },
    { name: 'requiredlibraryid', type: 'INTEGER' },
    { name: 'dependencytype', type: 'TEXT' },
  ],
  primaryKeys: ['libraryid', 'requiredlibraryid', 'dependencytype'],
};

/** What contents need, once their parameters are validated. */
export const CONTENTS_LIBRARIES_TABLE: CoreSiteTableSchema = {
  name: 'h5p_contents_libraries',
  columns: [
    { name: 'h5pid', type: 'INTEGER' },
    { name: 'libraryid', type: 'INTEGER' },
    { name: 'dependencytype', type: 'TEXT' },
    { name: 'dropcss', type: 'INTEGER' },
    { name: 'weight', type: 'INTEGER' },
  ],
  primaryKeys: ['h5pid', 'libraryid', 'dependencytype'],
  indexes: [['libraryid']],
};
