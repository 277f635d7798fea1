/** What the site answers about an uploaded file. */
export interface CoreFileUploadResult {
  /** The area that holds the file until a function of the site takes it. */
  itemid: number;
  /** The site gives the file another name when its own is taken. */
  filename: string;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** Opens an area for files to be sent, with copies of files that lie on the site already. */
    core_files_create_draft_area: { params: { fileurls?: string[] }; answer: { itemid: number } };
  }
}
