import type { CoreSiteConfigRecord, CoreSiteInfoRecord } from './server';

const INFO_TEXTS = [
  'filekey',
  'firstname',
  'fullname',
  'lang',
  'lastname',
  'release',
  'sitename',
  'username',
  'userpictureurl',
  'version',
];
const INFO_NUMBERS = ['siteid', 'userhomepage', 'userid', 'userquota', 'usermaxuploadfilesize'];
const CONFIG_TEXTS = [
  'tool_mobile_apppolicy',
  'tool_mobile_custommenuitems',
  'tool_mobile_disabledfeatures',
  'sitepolicy',
];

/** In characters, of one value and of all. They are read at every start, also those of accounts that nobody opens. */
const LONGEST = 200000;
const LONGEST_ANSWER = 1000000;

/**
 * What a site says about an account, or has said when the account was stored. It is read wherever accounts are listed or
 * opened, so values of another type are left out: one of them would lock the user out of all accounts.
 *
 * @param siteUrl Where the account was added. The site can't pass itself off as another one.
 */
export function readSiteInfo(answer: unknown, siteUrl: string): CoreSiteInfoRecord | undefined {
  const record = plainValues(answer, INFO_TEXTS, INFO_NUMBERS);

  return (
    record &&
    ({
      ...record,
      siteurl: siteUrl,
      functions: namedRecords(record['functions']),
      advancedfeatures: namedRecords(record['advancedfeatures']),
      fileareas: Array.isArray(record['fileareas']) ? record['fileareas'].map(String) : undefined,
    } as CoreSiteInfoRecord)
  );
}

export function readSiteConfig(answer: unknown): CoreSiteConfigRecord | undefined {
  return plainValues(answer, CONFIG_TEXTS);
}

function plainValues(answer: unknown, texts: string[], numbers: string[] = []): Record<string, unknown> | undefined {
  if (!answer || typeof answer !== 'object' || Array.isArray(answer)) {
    return undefined;
  }
  const record = withinLimits(answer);
  for (const name of [...texts, ...numbers]) {
    const value = record[name];
    const isPlain = typeof value === 'string' || typeof value === 'number';
    if (isPlain && (texts.includes(name) || Number.isFinite(Number(value)))) {
      record[name] = texts.includes(name) ? String(value) : Number(value);
    } else {
      delete record[name];
    }
  }

  return record;
}

function withinLimits(answer: object): Record<string, unknown> {
  let room = LONGEST_ANSWER;

  return Object.fromEntries(
    Object.entries(answer).filter(([name, value]) => {
      const length = name.length + (JSON.stringify(value)?.length ?? 0);
      const fits = length <= LONGEST && length <= room;
      room -= fits ? length : 0;

      return fits;
    }),
  );
}

function namedRecords(list: unknown): { name: string }[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry?.name === 'string') : [];
}
