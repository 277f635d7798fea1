/*
 * Turns entries into form values and back. Controls are named after the field id, and partsOf is
 * the one place that knows which controls a field has, so valuesOf and checkValues agree on them.
 * When saving, checkValues must come first: it refuses or returns the new contents with their old
 * files, and takeFiles then replaces the files that were sent anew.
 */
import type { CoreSiteFile } from '@classes/attachment';
import { type PracticeContext, PracticeError } from '@site/practice';

import type { AddonModDataContentRecord, AddonModDataFieldRecord } from '../server';
import { type PracticeDataPlace, type PracticeEntry, dataOf, maySeeEntry } from './databases';

type Values = Record<string, unknown>;
/** Draft areas by the names of the controls. */
type Areas = Record<string, number | undefined>;

const DAY = 86400;

function partsOf({ id, type }: AddonModDataFieldRecord): string[] {
  const name = `f_${id}`;

  // The position says where a control is stored: first content, then content1. So field 12 as a
  // place has f_12_0 and f_12_1, while the empty name of a picture keeps its text in second
  // position. A file has no text controls.
  return (
    ({ latlong: [`${name}_0`, `${name}_1`], picture: ['', `${name}_alttext`], file: [] } as Record<string, string[]>)[
      type
    ] ?? [name]
  );
}

function hasFile({ type }: AddonModDataFieldRecord): boolean {
  return type === 'picture' || type === 'file';
}

/** An entry as a form sends it, and its files. */
export function valuesOf(
  { contents }: PracticeEntry,
  fields: AddonModDataFieldRecord[],
): { values: Values; files: Record<string, CoreSiteFile[]> } {
  const values: Values = {};
  for (const field of fields) {
    const { content = '', content1 = '' } = contents[field.id] ?? {};
    partsOf(field).forEach((name, index) => {
      if (name) {
        // Several choices go out as a list. The filter is needed because splitting an empty
        // content gives one empty choice.
        values[name] = /^(checkbox|multimenu)$/.test(field.type)
          ? content.split('\n').filter(Boolean)
          : [content, content1][index];
      }
    });
  }

  const files = fields.filter(hasFile).map(({ id }) => [`f_${id}`, contents[id]?.files ?? []]);

  return { values, files: Object.fromEntries(files) };
}

/** What the entry holds from now on, besides its files. Refuses what doesn't fit, and says it of each field. */
export function checkValues(
  recordid: number,
  values: Values,
  areas: Areas,
  place: PracticeDataPlace,
  { site, user, world }: PracticeContext,
  old?: PracticeEntry,
): Record<number, AddonModDataContentRecord> {
  const problems: Record<string, string> = {};
  const contents: Record<number, AddonModDataContentRecord> = {};
  // Goes through all fields before it throws, so the form can mark each problem at once.
  for (const field of dataOf(place).fields) {
    const known = old?.contents[field.id];
    const [content = '', content1] = partsOf(field).map((name) => toText(values[name]));
    const name = `f_${field.id}`;
    const [first = name] = partsOf(field).filter(Boolean);
    const area = areas[name];
    // Somebody may have chosen a file before the field has become one for texts.
    const drafts = area && hasFile(field) && site.drafts.list(user, area);
    // Drafts that were sent count even when empty: somebody who took the file away has none,
    // whatever was stored before. Only a field that wasn't sent falls back on its old files.
    const isMissing = hasFile(field) ? !(drafts || known?.files || []).length : !content && !content1;
    const problem = problemWith(field, content, content1, known);
    if (isMissing && field.required) {
      problems[hasFile(field) ? name : first] = `"${field.name}" is needed.`;
    } else if (problem) {
      problems[first] = problem;
    } else if (drafts) {
      // A limit of 0 or none means that of the world.
      const limit = field.maxbytes || world.maxUploadSize;
      const isFit = drafts.every(
        ({ mimetype, content: bytes }) =>
          bytes.length <= limit && (field.type === 'file' || mimetype.startsWith('image/')),
      );
      if (drafts.length > 1 || !isFit) {
        problems[name] = field.type === 'file' ? 'One file, and not such a large one.' : 'One picture goes here.';
      }
    }
    // The old files stay until takeFiles puts others in their place.
    contents[field.id] = { fieldid: field.id, recordid, content, content1, files: known?.files };
  }
  // The first problem becomes the message and the others go along by control.
  const [text] = Object.values(problems);
  if (text) {
    throw new PracticeError('invalidentry', text, true, { fields: problems });
  }

  return contents;
}

/** Puts what was sent where only those find it who may read the entry. A field that isn't named keeps its file. */
export function takeFiles(
  entry: PracticeEntry,
  areas: Areas,
  place: PracticeDataPlace,
  context: PracticeContext,
): void {
  for (const field of dataOf(place).fields.filter(hasFile)) {
    const area = areas[`f_${field.id}`];
    if (area) {
      // The check is handed over as a function and asks for the user who wants the file, not the
      // one who sent it.
      const files: CoreSiteFile[] = context.site.drafts.publish(
        context.user,
        area,
        `mod_data/${entry.id}/f_${field.id}`,
        { cmid: place.module.id, allowed: (user) => maySeeEntry(entry, place, { ...context, user }) },
      );
      entry.contents[field.id].files = files;
    }
  }
}

/**
 * Choices are joined by line breaks, the form in which they are stored; null and undefined become
 * an empty text.
 */
function toText(value: unknown): string {
  return Array.isArray(value) ? value.join('\n') : String(value ?? '').trim();
}

function problemWith(
  { type, options = '' }: AddonModDataFieldRecord,
  content: string,
  content1: string | undefined,
  known?: AddonModDataContentRecord,
): string | undefined {
  // Takes '12', '-3.5' and '.5', but not '5.', '1e3' or an empty text. The limit holds in both
  // directions.
  const isNumber = (text = '', limit = Infinity): boolean =>
    /^-?\d*\.?\d+$/.test(text) && Math.abs(Number(text)) <= limit;
  // What was offered once may stay.
  const offered = new Set([...options.split('\n'), ...(known?.content.split('\n') ?? [])]);
  // Empty is no problem here; whether the field is required is up to checkValues.
  if (!content && !content1) {
    return undefined;
  }
  switch (type) {
    case 'number':
      return isNumber(content) ? undefined : 'This must be a number.';
    case 'date':
      // The remainder after whole days may be 0 or 1: 86400 and 86401 pass, 86402 doesn't.
      return isNumber(content) && [0, 1].includes(Number(content) % DAY) ? undefined : 'This is no day.';
    case 'latlong':
      // One half alone is refused, since an empty text is no number.
      return isNumber(content, 90) && isNumber(content1, 180) ? undefined : 'There is no such place.';
    case 'checkbox':
    case 'menu':
    case 'multimenu':
    case 'radiobutton':
      return content.split('\n').every((choice) => offered.has(choice)) ? undefined : 'This is not offered here.';
    default:
      return undefined;
  }
}
