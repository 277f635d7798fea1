export type CoreTextStyle = 'b' | 'i' | 'u' | 'strike' | 'p' | 'h1' | 'h2' | 'h3' | 'ul' | 'ol';

export type CoreTextStyles = Record<CoreTextStyle, boolean>;

export interface CoreTextFormat {
  icon: string;
  label: string;
  /** Of the browser's own editing. Without one, it makes blocks of `style`. */
  command?: string;
  style?: CoreTextStyle;
  /** Tells buttons with the same icon apart. */
  digit?: string;
}

export const FORMATS: CoreTextFormat[] = [
  { icon: 'fa-bold', label: 'core.editor.bold', command: 'bold', style: 'b' },
  { icon: 'fa-italic', label: 'core.editor.italic', command: 'italic', style: 'i' },
  { icon: 'fa-underline', label: 'core.editor.underline', command: 'underline', style: 'u' },
  { icon: 'fa-strikethrough', label: 'core.editor.strike', command: 'strikeThrough', style: 'strike' },
  { icon: 'fa-paragraph', label: 'core.editor.p', style: 'p' },
  { icon: 'fa-header', label: 'core.editor.h1', style: 'h1', digit: '1' },
  { icon: 'fa-header', label: 'core.editor.h2', style: 'h2', digit: '2' },
  { icon: 'fa-header', label: 'core.editor.h3', style: 'h3', digit: '3' },
  { icon: 'fa-list-ul', label: 'core.editor.unorderedlist', command: 'insertUnorderedList', style: 'ul' },
  { icon: 'fa-list-ol', label: 'core.editor.orderedlist', command: 'insertOrderedList', style: 'ol' },
  { icon: 'fa-eraser', label: 'core.editor.clear', command: 'removeFormat' },
];
/** The elements that stand for each style. */
export const STYLED: Record<CoreTextStyle, string> = {
  b: 'b, strong',
  i: 'i, em',
  u: 'u',
  strike: 's, strike, del',
  p: 'p',
  h1: 'h1',
  h2: 'h2',
  h3: 'h3',
  ul: 'ul',
  ol: 'ol',
};
export const STYLES = Object.keys(STYLED) as CoreTextStyle[];
