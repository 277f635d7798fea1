/** A box of content that the server places on a page. */
export interface CoreBlockRecord {
  /** Type of the block. */
  name: string;
  visible: boolean;
  /** Missing where the application places the block itself. */
  instanceid?: number;
  /** What the server has rendered for it. */
  contents?: { title?: string; content?: string; footer?: string };
  /** How the site has set the block up. Each type has settings of its own. */
  config?: object;
}

/** In answers: a plugin of the site asks by its id for what a block shows. */
export type CoreBlockAnswer = CoreBlockRecord & { instanceid: number };

declare module '@classes/server' {
  interface ServerFunctions {
    core_block_get_course_blocks: { params: { courseid: number }; answer: { blocks: CoreBlockAnswer[] } };
  }
}
