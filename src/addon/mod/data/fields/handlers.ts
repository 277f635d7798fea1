import type { Type } from '@angular/core';

import type { CoreDelegateHandler } from '@providers/delegate';
import { isEmptyMarkup } from '@providers/utils/html';

import type { AddonModDataContentRecord, AddonModDataCriterion, AddonModDataFieldRecord } from '../server';

/** What stands in the controls of a form, by their names: `f_`, the field's id, and what the kind adds. */
export type AddonModDataValues = Record<string, unknown>;
/** What of a content the user enters, besides files. */
export type AddonModDataEntered = Pick<AddonModDataContentRecord, 'content' | 'content1'>;

/** Knows one kind of field. */
export interface AddonModDataFieldHandler extends CoreDelegateHandler {
  /** As the site calls the kind. */
  type: string;
  /** Shows a field in a list, alone, in a form and in a search. */
  getComponent(): Promise<Type<unknown>>;
  /** The field holds a file, in a list that is called like its control. */
  hasFile?: boolean;
  /** What the controls of a form begin with. */
  getValues(field: AddonModDataFieldRecord, entered?: AddonModDataEntered): AddonModDataValues;
  /** The other way, for an entry that the site doesn't have yet. */
  getContent(field: AddonModDataFieldRecord, values: AddonModDataValues): AddonModDataEntered;
  /** Nothing is entered, besides files. */
  isEmpty(entered: AddonModDataEntered): boolean;
  /** What is wrong with what is entered: translation keys by the names of the controls. */
  check?(field: AddonModDataFieldRecord, values: AddonModDataValues): Record<string, string | false>;
  /** What is to be looked for. */
  getSearchData(field: AddonModDataFieldRecord, values: AddonModDataValues): AddonModDataCriterion[];
}

export function controlOf({ id }: Pick<AddonModDataFieldRecord, 'id'>): `f_${number}` {
  return `f_${id}`;
}

/** A kind with one control that holds a text. */
function handler(
  type: string,
  getComponent: AddonModDataFieldHandler['getComponent'],
  own: Partial<AddonModDataFieldHandler> = {},
): AddonModDataFieldHandler {
  return {
    name: `AddonModDataField:${type}`,
    type,
    getComponent,
    getValues: (field, entered) => ({ [controlOf(field)]: entered?.content ?? '' }),
    getContent: (field, values) => ({ content: textAt(values, controlOf(field)) }),
    isEmpty: ({ content }) => !content.trim(),
    getSearchData: (field, values) => criterion(values, controlOf(field)),
    ...own,
  };
}

const CHOICES: Partial<AddonModDataFieldHandler> = {
  getValues: (field, entered) => ({ [controlOf(field)]: linesOf(entered?.content) }),
  getContent: (field, values) => ({ content: ((values[controlOf(field)] as string[] | undefined) ?? []).join('\n') }),
  getSearchData: (field, values) => [
    ...criterion(values, controlOf(field)),
    ...criterion(values, `${controlOf(field)}_allreq`),
  ],
};

/** The kinds that every site has. */
export const FIELD_HANDLERS: AddonModDataFieldHandler[] = [
  handler('checkbox', () => import('./choices').then((m) => m.AddonModDataFieldCheckboxComponent), CHOICES),
  handler('multimenu', () => import('./choices').then((m) => m.AddonModDataFieldMultimenuComponent), CHOICES),
  handler('menu', () => import('./choices').then((m) => m.AddonModDataFieldMenuComponent)),
  handler('radiobutton', () => import('./choices').then((m) => m.AddonModDataFieldRadiobuttonComponent)),
  handler('text', () => import('./texts').then((m) => m.AddonModDataFieldTextComponent)),
  handler('url', () => import('./texts').then((m) => m.AddonModDataFieldUrlComponent)),
  handler('textarea', () => import('./textarea').then((m) => m.AddonModDataFieldTextareaComponent), {
    // Pictures say something too.
    isEmpty: ({ content }) => isEmptyMarkup(content),
  }),
  handler('number', () => import('./number').then((m) => m.AddonModDataFieldNumberComponent), {
    check: (field, values) => ({
      [controlOf(field)]: !isNumber(values, controlOf(field)) && 'addon.mod_data.nonumber',
    }),
  }),
  handler('date', () => import('./date').then((m) => m.AddonModDataFieldDateComponent), {
    // What was written while the field was of another kind can't be shown as a day, and so not be taken out.
    getValues: (field, entered) => ({
      [controlOf(field)]: Number.isNaN(Number(entered?.content)) ? '' : entered!.content,
    }),
    isEmpty: ({ content }) => !Number(content),
    getSearchData: (field, values) => {
      const uses = criterion(values, `${controlOf(field)}_z`);

      return uses.length ? [...criterion(values, controlOf(field)), ...uses] : [];
    },
  }),
  handler('latlong', () => import('./latlong').then((m) => m.AddonModDataFieldLatlongComponent), {
    getValues: (field, entered) => ({
      [`${controlOf(field)}_0`]: entered?.content ?? '',
      [`${controlOf(field)}_1`]: entered?.content1 ?? '',
    }),
    getContent: (field, values) => ({
      content: textAt(values, `${controlOf(field)}_0`),
      content1: textAt(values, `${controlOf(field)}_1`),
    }),
    isEmpty: ({ content, content1 }) => !content && !content1,
    check: (field, values) => {
      const [north, east] = [0, 1].map((part) => `${controlOf(field)}_${part}`);
      const problem = (name: string, other: string, limit: number): string | false =>
        (!isNumber(values, name) && 'addon.mod_data.nonumber') ||
        (!textAt(values, name) && !!textAt(values, other) && 'addon.mod_data.halfposition') ||
        (Math.abs(Number(textAt(values, name))) > limit && 'addon.mod_data.noposition');

      return { [north]: problem(north, east, 90), [east]: problem(east, north, 180) };
    },
  }),
  handler('file', () => import('./files').then((m) => m.AddonModDataFieldFileComponent), {
    hasFile: true,
    getValues: () => ({}),
    getContent: () => ({ content: '' }),
  }),
  handler('picture', () => import('./files').then((m) => m.AddonModDataFieldPictureComponent), {
    hasFile: true,
    getValues: (field, entered) => ({ [`${controlOf(field)}_alttext`]: entered?.content1 ?? '' }),
    getContent: (field, values) => ({ content: '', content1: textAt(values, `${controlOf(field)}_alttext`) }),
  }),
];

/** The lines of a text, without empty ones. */
export function linesOf(text = ''): string[] {
  return text.split(/\r?\n/).filter(Boolean);
}

function textAt(values: AddonModDataValues, name: string): string {
  return String(values[name] ?? '');
}

function isNumber(values: AddonModDataValues, name: string): boolean {
  return /^(-?(\d+(\.\d+)?|\.\d+))?$/.test(textAt(values, name));
}

function criterion(values: AddonModDataValues, name: string): AddonModDataCriterion[] {
  const value = values[name];

  return value && (!Array.isArray(value) || value.length) ? [{ name, value }] : [];
}
