import { decodeEntities, escapeMarkup } from '@providers/utils/html';

import { filterXss } from './html-filter';
import { COPYRIGHT_SEMANTICS, METADATA_SEMANTICS } from './semantics';
import type { CoreH5PDependencyMap, CoreH5PField, CoreH5PLibraryRecord, CoreH5POption } from './types';

/** What the validator needs to know of the libraries on the device. */
export interface CoreH5PLibrarySource {
  /** By its name and version, as contents write them. Rejects when it isn't installed. */
  load(library: string): Promise<CoreH5PLibraryRecord>;
  /** Adds everything that a library needs to the map, and gives the next weight. */
  addDependencies(dependencies: CoreH5PDependencyMap, library: CoreH5PLibraryRecord, weight: number): Promise<number>;
}

type Values = Record<string, any>;

/** A path that the editor of the packages has left, into the folder of another content. */
const ELSEWHERE = /^(?:\.\.\/){1,2}(?:.*content\/)?(?:\d+|editor)\/(.+)$/;
const SUB_CONTENT_ID = /^\{?[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}\}?$/;
const NUMBER = /^\s*[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?\s*$/i;
const COLOUR = /\s*(#[a-f\d]{6}|rgba?\([\d, ]+\))\s*/.source;
const LENGTH = / *[\d.]+(em|px|%)/.source;
const STYLES: Record<string, string> = {
  size: `font-size:${LENGTH} *;?`,
  family: 'font-family:[-a-z\\d," ]+;?',
  color: `color:${COLOUR};?`,
  background: `background-color:${COLOUR};?`,
  spacing: `letter-spacing:${LENGTH} *;?`,
  height: `line-height:${LENGTH}? *;?`,
};
const ALIGNMENT = 'text-align: *(center|left|right);?';
/** Elements that come along with others. */
const COMPANIONS: [string[], string[]][] = [
  [['table'], ['tr', 'td', 'th', 'colgroup', 'thead', 'tbody', 'tfoot']],
  [['b'], ['strong']],
  [['i'], ['em']],
  [['ul', 'ol'], ['li']],
  [['del', 'strike'], ['s']],
];
/** By how much a step may be missed because numbers have no exact form, as a part of it. */
const TOLERANCE = 1e-9;

/**
 * Brings the parameters of a content into the form that its libraries describe: what they don't know goes, and no text
 * holds anything that runs. On its way it finds out which libraries the content needs, and in what order.
 *
 * One is good for one content: the order depends on all that it has seen. Values are changed in place. It rejects when
 * the libraries can't play the content.
 */
export class CoreH5PContentValidator {
  private readonly kinds: Record<string, (value: any, field: CoreH5PField) => unknown> = {
    text: (value, field) => this.validateText(value, field),
    number: (value, field) => this.validateNumber(value, field),
    boolean: (value) => value === true || value === 1 || value === '1' || value === 'true',
    list: (value, field) => this.validateList(value, field),
    group: (value, field) => this.validateGroup(value, field),
    // Editors leave an empty record where no file was chosen.
    file: (value, field) => (value?.path ? this.validateFilelike(value, field) : null),
    image: (value, field) => (value?.path ? this.validateFilelike(value, field, ['width', 'height']) : null),
    video: (value, field) => this.validateSources(value, field, ['width', 'height', 'codecs', 'quality', 'bitrate']),
    audio: (value, field) => this.validateSources(value, field),
    select: (value, field) => this.validateSelect(value, field),
    library: (value, field) => this.validateLibrary(value, field),
  };
  private readonly dependencies: CoreH5PDependencyMap = new Map();
  private readonly libraries = new Map<string, CoreH5PLibraryRecord>();
  private readonly styles = new Map<CoreH5PField, RegExp[]>();
  private nextWeight = 1;

  constructor(private readonly source: CoreH5PLibrarySource) {}

  /** What the content needs, as far as it has been validated. */
  getDependencies(): CoreH5PDependencyMap {
    return this.dependencies;
  }

  /** Also for a whole content: its main library, with the parameters. */
  async validateLibrary(value: Values, field: Partial<CoreH5PField> = {}): Promise<Values | undefined> {
    if (!value.library) {
      return undefined;
    }
    const library = this.libraries.get(value.library) ?? (await this.source.load(value.library));
    this.libraries.set(value.library, library);

    // What stands inside is loaded first.
    value.params = await this.validateFields(value.params, { fields: library.semantics });
    if (value.metadata) {
      value.metadata = await this.validateMetadata(value.metadata);
    }
    keepOnly(value, ['library', 'params', 'subContentId', 'metadata', ...(field.extraAttributes ?? [])]);
    if (value.subContentId && !SUB_CONTENT_ID.test(value.subContentId)) {
      delete value.subContentId;
    }
    if (!this.dependencies.has(`preloaded-${library.machineName}`)) {
      await this.addon(library);
    }

    return value;
  }

  /** Adds a library that the content doesn't name, behind all that it has. */
  async addon(library: CoreH5PLibraryRecord): Promise<void> {
    const entry = { library, type: 'preloaded' as const, weight: 0 };
    // Known before its own dependencies, which may lead back to it.
    this.dependencies.set(`preloaded-${library.machineName}`, entry);
    entry.weight = await this.source.addDependencies(this.dependencies, library, this.nextWeight);
    this.nextWeight = entry.weight + 1;
  }

  /** The argument stays as it is. */
  async validateMetadata(metadata: Values = {}): Promise<Values> {
    return (await this.validateFields({ license: 'U', ...structuredClone(metadata) }, METADATA_SEMANTICS)) as Values;
  }

  private validate(value: unknown, field: CoreH5PField): unknown {
    // Kinds that nobody knows end the validation.
    return this.kinds[field.type](value, field);
  }

  private validateGroup(group: unknown, field: CoreH5PField): unknown {
    const [only, ...more] = field.fields!;

    // Such a group is stored as the value of its one field.
    return only && !more.length && !field.isSubContent ? this.validate(group, only) : this.validateFields(group, field);
  }

  private async validateFields(
    group: unknown,
    { fields, optional, isSubContent }: Pick<CoreH5PField, 'fields' | 'optional' | 'isSubContent'>,
  ): Promise<unknown> {
    if (!isRecord(group)) {
      return group;
    }
    for (const name of Object.keys(group)) {
      if (isSubContent && name === 'subContentId') {
        continue;
      }
      const field = fields!.find((candidate) => candidate.name === name);
      if (field && optional) {
        field.optional = true;
      }
      const value = field ? await this.validate(group[name], field) : null;
      if (value === null) {
        delete group[name];
      } else {
        group[name] = value;
      }
    }

    return group;
  }

  private async validateList(list: unknown, { field, max }: CoreH5PField): Promise<unknown[] | null> {
    if (list === null || (typeof list === 'string' && list)) {
      throw new TypeError('This is no list');
    }
    const entries = isRecord(list)
      ? Object.keys(list)
          .filter((name) => /^\s*[+-]?\d/.test(name))
          .map((name) => list[name])
      : [...(Array.isArray(list) ? list : [])];
    const validated: unknown[] = [];
    for (const entry of max === undefined ? entries : entries.slice(0, Number(max))) {
      const value = await this.validate(entry, field!);
      if (value !== null) {
        validated.push(value ?? null);
      }
    }

    return validated.length ? validated : null;
  }

  private validateText(text: unknown, field: CoreH5PField): string {
    const { tags, maxLength } = field;
    if (typeof text !== 'string') {
      return '';
    }
    // Cut behind the filter, a text could end in the middle of a tag, which would swallow what follows.
    const written = maxLength === undefined ? text : text.slice(0, Number(maxLength));

    return tags ? filterXss(written, allowedTags(tags), this.stylesOf(field)) : escapeOnce(written);
  }

  private stylesOf(field: CoreH5PField): RegExp[] {
    let styles = this.styles.get(field);
    if (!styles) {
      const { font } = field;
      const names = Object.keys(STYLES).filter((name) => font?.[name as keyof typeof font]);
      styles = [...names.map((name) => STYLES[name]), ALIGNMENT].map((style) => new RegExp(`^(?:${style})$`, 'i'));
      this.styles.set(field, styles);
    }

    return styles;
  }

  private validateNumber(value: unknown, { min, max, step, decimals }: CoreH5PField): number | string {
    let number: number | string = toNumber(value);
    if (min !== undefined && number < Number(min)) {
      number = min;
    } else if (max !== undefined && number > Number(max)) {
      number = max;
    }
    if (Number(step)) {
      const rest = (Number(number) - Number(min ?? 0)) % Number(step);
      const part = Math.abs(rest / Number(step));
      if (Math.min(part, 1 - part) > TOLERANCE) {
        number = Number(number) - rest;
      }
    }

    return decimals === undefined ? number : Number(number).toFixed(Number(decimals));
  }

  private validateSelect(select: unknown, { options = [], optional, multiple }: CoreH5PField): unknown {
    const values = valuesOf(options);
    const known = new Set(values.map(String));
    const isGood = (value: unknown): boolean => !options.length || !!optional || known.has(String(value));

    if (multiple) {
      return (Array.isArray(select) ? select : [select]).filter(isGood).map((value) => escapeOnce(String(value)));
    }
    const value = Array.isArray(select) ? select[0] : select;

    return escapeOnce(String((isGood(value) ? value : values[0]) ?? ''));
  }

  private async validateSources(sources: unknown, field: CoreH5PField, keys: string[] = []): Promise<unknown> {
    for (const source of Object.values(sources ?? {})) {
      await this.validateFilelike(source, field, keys);
    }

    return sources;
  }

  private async validateFilelike(
    file: Values,
    { extraAttributes = [] }: CoreH5PField,
    keys: string[] = [],
  ): Promise<Values> {
    if (typeof file?.path !== 'string') {
      throw new TypeError('This is no file');
    }
    file.path = escapeOnce(file.path.replace(ELSEWHERE, '$1').replace(/#tmp$/, ''));
    keepOnly(file, ['path', 'mime', 'copyright', ...keys, ...extraAttributes]);
    for (const name of ['mime', 'codecs']) {
      if (file[name]) {
        file[name] = escapeOnce(String(file[name]));
      }
    }
    for (const name of ['width', 'height', 'bitrate']) {
      if (name in file) {
        file[name] = parseInt(file[name], 10);
      }
    }
    if ('quality' in file) {
      const { level, label } = file.quality ?? {};
      if (level === undefined || label === undefined) {
        delete file.quality;
      } else {
        file.quality = { level: parseInt(level), label: escapeOnce(String(label)) };
      }
    }
    if (file.copyright !== undefined) {
      file.copyright = await this.validateFields(file.copyright, COPYRIGHT_SEMANTICS);
    }

    return file;
  }
}

/** The same plain text in markup. Packages hold texts that have been through this before. */
function escapeOnce(text: string): string {
  return escapeMarkup(decodeEntities(text));
}

function allowedTags(tags: string[]): string[] {
  const more = COMPANIONS.filter(([some]) => some.some((tag) => tags.includes(tag))).flatMap(([, others]) => others);

  return ['div', 'span', 'p', 'br', ...tags, ...more];
}

function valuesOf(options: CoreH5POption[]): unknown[] {
  return options.flatMap((option) => (option.type === 'optgroup' ? valuesOf(option.options!) : option.value || []));
}

function toNumber(value: unknown): number {
  return typeof value === 'string' && !NUMBER.test(value) ? 0 : Number(value) || 0;
}

function keepOnly(record: Values, names: string[]): void {
  Object.keys(record)
    .filter((name) => !names.includes(name))
    .forEach((name) => delete record[name]);
}

function isRecord(value: unknown): value is Values {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
