import type { CoreAnswerFilter } from '@classes/site';

import type { CoreCourseModuleRecord } from '../server';

type Values = Record<string, any>;

/** The activity's own id is called after its type. These are called otherwise. */
const OTHER_NAMES: Record<string, string> = { data: 'databaseid' };

/**
 * Finds the answers of a site that belong to modules, and to nothing else. A request names the module (`cmid`) or the
 * activity (`quizid`). What is asked for by the id of a part, such as an attempt, says in the answer whose it is.
 */
export function answersOf(modules: CoreCourseModuleRecord[]): CoreAnswerFilter {
  const ids = new Set(modules.map(({ id }) => id));
  const activities = new Set(modules.map(({ modname, instance }) => `${modname}:${instance}`));
  const types = new Set(modules.map(({ modname }) => modname));

  return (name, request, answer) => {
    const type = /^mod_([^_]+)_/.exec(name)?.[1];
    if (type && !types.has(type)) {
      return false;
    }
    for (const values of withInner(answer ?? request)) {
      const cmid = Number(values['cmid'] ?? (values['contextlevel'] === 'module' && values['instanceid']));
      const activity = type && Number(values[OTHER_NAMES[type] ?? `${type}id`] ?? values[type]?.id ?? values[type]);
      if (cmid || activity) {
        return ids.has(cmid) || activities.has(`${type}:${activity}`);
      }
    }

    return type && !answer ? undefined : false;
  };
}

/** A record, and those that stand in it. */
function withInner(values: unknown): Values[] {
  return isRecord(values) ? [values, ...Object.values(values).filter(isRecord)] : [];
}

function isRecord(value: unknown): value is Values {
  return !!value && typeof value === 'object' && !Array.isArray(value);
}
