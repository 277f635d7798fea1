import type { CoreH5PField, CoreH5POption } from './types';

/** What every content says about itself and about its pictures. Its libraries don't have to describe it. */

const CREATIVE_COMMONS = ['CC BY', 'CC BY-SA', 'CC BY-ND', 'CC BY-NC', 'CC BY-NC-SA', 'CC BY-NC-ND'];

/**
 * 'U' stands first because an unknown license falls back to the first option. `licenseVersion` is
 * optional, which lets unlisted values pass.
 */
export const METADATA_SEMANTICS: CoreH5PField = {
  name: 'metadata',
  type: 'group',
  fields: [
    text('title'),
    select('license', 'U', ...CREATIVE_COMMONS, 'CC0 1.0', 'CC PDM', 'GNU GPL', 'PD', 'ODC PDDL', 'C'),
    { ...select('licenseVersion', '4.0', '3.0', '2.5', '2.0', '1.0'), optional: true },
    year('yearFrom'),
    year('yearTo'),
    text('source'),
    list('authors', text('name'), select('role', 'Author', 'Editor', 'Licensee', 'Originator')),
    text('licenseExtras'),
    list('changes', text('date'), text('author'), text('log')),
    text('authorComments'),
    text('contentType'),
    text('defaultLanguage'),
  ],
};

/**
 * `version` has no options, so the validator accepts whatever value it holds.
 */
export const COPYRIGHT_SEMANTICS: CoreH5PField = {
  name: 'copyright',
  type: 'group',
  fields: [
    text('title'),
    text('author'),
    text('year'),
    text('source'),
    select('license', 'U', ...CREATIVE_COMMONS, 'GNU GPL', 'PD', 'C'),
    select('version'),
  ],
};

function text(name: string): CoreH5PField {
  return { name, type: 'text' };
}

/**
 * A bound replaces the value as written here: 12000 becomes the string '9999'.
 */
function year(name: string): CoreH5PField {
  return { name, type: 'number', min: '-9999', max: '9999', optional: true };
}

function select(name: string, ...values: string[]): CoreH5PField {
  return { name, type: 'select', options: values.map((value): CoreH5POption => ({ value })) };
}

function list(name: string, ...fields: CoreH5PField[]): CoreH5PField {
  return { name, type: 'list', field: { name, type: 'group', fields } };
}
