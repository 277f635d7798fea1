/** A version of a library, as packages name it. Other patches of it take its place. */
export interface CoreH5PLibraryVersion {
  machineName: string;
  majorVersion: number;
  minorVersion: number;
}

export type CoreH5PDependencyType = 'preloaded' | 'dynamic' | 'editor';

/** What a library needs, by the way in which it is loaded. */
export interface CoreH5PDependencyLists {
  preloadedDependencies?: CoreH5PLibraryVersion[];
  dynamicDependencies?: CoreH5PLibraryVersion[];
  editorDependencies?: CoreH5PLibraryVersion[];
}

/** The `library.json` of a library in a package. */
export interface CoreH5PPackageLibraryRecord extends CoreH5PLibraryVersion, CoreH5PDependencyLists {
  title?: string;
  patchVersion: number;
  runnable?: number | boolean;
  fullscreen?: number | boolean;
  embedTypes?: string[];
  preloadedJs?: { path: string }[];
  preloadedCss?: { path: string }[];
  dropLibraryCss?: { machineName: string }[];
  addTo?: CoreH5PAddTo;
  semantics?: CoreH5PField[];
  /** Where it lies until it is installed. */
  uploadDirectory?: string;
}

/** The contents that an add-on is for: those in which a text looks like this. */
export interface CoreH5PAddTo {
  content?: { types?: { text?: { regex?: string } }[] };
}

/** A package that has been unpacked. */
export interface CoreH5PPackageRecord {
  /** By name and version. */
  librariesJsonData: Record<string, CoreH5PPackageLibraryRecord>;
  mainJsonData: { mainLibrary: string; preloadedDependencies: CoreH5PLibraryVersion[] };
  contentJsonData: unknown;
}

/** An installed library, as its row says. */
export interface CoreH5PLibraryRow {
  id: number;
  machinename: string;
  title: string;
  majorversion: number;
  minorversion: number;
  patchversion: number;
  runnable: number;
  fullscreen: number;
  embedtypes: string;
  preloadedjs: string;
  preloadedcss: string;
  droplibrarycss: string;
  semantics: string;
  addto: string | null;
  /** Name of the folder that holds this patch. */
  foldername: string;
}

/** An installed library with what it needs. */
export interface CoreH5PLibraryRecord extends CoreH5PLibraryVersion, CoreH5PDependencyLists {
  libraryId: number;
  title: string;
  patchVersion: number;
  fullscreen: number;
  dropLibraryCss: string;
  semantics: CoreH5PField[];
}

/** An installed library that is added to all contents which look like its own. */
export interface CoreH5PAddonRecord extends CoreH5PLibraryRecord {
  addTo: CoreH5PAddTo;
}

/** A library that a content uses. Those with less weight are loaded first. */
export interface CoreH5PDependencyEntry {
  library: CoreH5PLibraryRecord;
  type: CoreH5PDependencyType;
  weight?: number;
}

/** By type and machine name: a library comes once, whatever the versions that others ask for. */
export type CoreH5PDependencyMap = Map<string, CoreH5PDependencyEntry>;

export interface CoreH5PContentRow {
  id: number;
  jsoncontent: string;
  mainlibraryid: number;
  foldername: string;
  fileurl: string;
  filtered: string | null;
  timecreated: number;
  timemodified: number;
}

/** A library of a stored content, with the files that it brings into the page. */
export interface CoreH5PContentDependencyRecord extends CoreH5PLibraryVersion {
  libraryId: number;
  patchVersion: number;
  preloadedJs: string;
  preloadedCss: string;
  /** Another library of the content has styles that take the place of its own. */
  dropCss: number;
  dependencyType: CoreH5PDependencyType;
  folderName: string;
}

/** What a library says about one of its fields. */
export interface CoreH5PField {
  name: string;
  type: string;
  optional?: boolean;
  fields?: CoreH5PField[];
  isSubContent?: boolean;
  field?: CoreH5PField;
  max?: number | string;
  min?: number | string;
  step?: number | string;
  decimals?: number | string;
  tags?: string[];
  font?: Partial<Record<'size' | 'family' | 'color' | 'background' | 'spacing' | 'height', unknown>>;
  maxLength?: number | string;
  options?: CoreH5POption[];
  multiple?: boolean;
  extraAttributes?: string[];
}

export interface CoreH5POption {
  value?: unknown;
  type?: string;
  options?: CoreH5POption[];
}
