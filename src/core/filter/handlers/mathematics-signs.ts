/** What formulas begin with. */
export const SIGNS = /\\\(|\\\[|\$\$/;
