/** A file that lies on the site, as the server describes it. */
export interface CoreSiteFile {
  filename?: string;
  fileurl?: string;
  filepath?: string;
  filesize?: number;
  /** In seconds. */
  timemodified?: number;
  mimetype?: string;
  isexternalfile?: boolean | number;
}

/**
 * A file of a form that is being edited. An entry without `name` lies on the site. One with `name` lies on the device:
 * the user chose it during this edit, or, with `offline`, a feature keeps it there until it can be sent.
 */
export interface CoreAttachment extends CoreSiteFile {
  name?: string;
  offline?: boolean;
  /** Path of a file on the device, below the storage root. */
  fullPath?: string;
  /** The list of its form to which it belongs, when there are several. */
  field?: string;
}
