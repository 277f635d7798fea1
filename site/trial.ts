import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * How other sites may write the same answers: without optional fields that have nothing in them, with "" and [] or with
 * null in place of missing ones, or with letters as character codes and 1 for true. `bare` leaves out nearly everything
 * that is optional, so that much is really missing; only look for screens that fail or wait for ever.
 */
export const PRACTICE_HABITS = ['missing', 'empty', 'null', 'codes', 'bare'] as const;
export type PracticeHabit = (typeof PRACTICE_HABITS)[number];

/** What the types say about the answers: `tools/trial.ts` writes it. */
export interface AnswerShapes {
  /** The shape of each function's answer. */
  functions: Record<string, number>;
  shapes: {
    /** That of the entries of a list, or of a record with any names. */
    each?: number;
    fields?: Record<string, { kind: string; optional?: boolean; shape?: number }>;
  }[];
}

export const SHAPES_FILE = join(import.meta.dirname, '../.cache/answers.json');
/** Texts that are markup also when no tag stands in them. Names for programs have neither capitals nor spaces. */
const MARKUP =
  /^((course|module|section|activity|item|category|discussion|forum|parent)?name|title|intro|(course)?summary|description|message|subject|html|label|concept|definition|feedback|fullname)$/;
/**
 * What `bare` leaves: names, addresses of files, and records whose absence says something. Without them a user is gone,
 * nobody has written yet, and a conversation is one of a group.
 */
const KEPT = /name$|^(fileurl|user|conversation|otherUser)$/;
/** Texts as their authors wrote them. The site compares what comes back with them. */
const WRITTEN = /^(source|written)$/;
const FILLINGS: Record<string, unknown> = { list: [], text: '' };

const habit = process.env['PRACTICE_HABIT'] as PracticeHabit | undefined;
const answers: AnswerShapes | undefined =
  habit && existsSync(SHAPES_FILE) ? JSON.parse(readFileSync(SHAPES_FILE, 'utf8')) : undefined;

/** Writes an answer as another site would, when the practice site runs for that. */
export function varyAnswer(name: string, answer: unknown): unknown {
  // Names of people, groups, badges and competencies, titles in content packages, and what notifications are about, are no
  // markup.
  const isPlain =
    habit === 'codes' && /^(core_(badges|competency|group|notifications|site|user)|mod_imscp|tool_mobile)_/.test(name);
  const shape = isPlain ? undefined : answers?.functions[name];

  return shape === undefined ? answer : vary(JSON.parse(JSON.stringify(answer)), shape);
}

function vary(value: any, shape: number | undefined): unknown {
  if (shape === undefined || !value || typeof value !== 'object') {
    return value;
  }
  const { each, fields = {} } = answers!.shapes[shape];
  for (const [name, part] of Object.entries(value)) {
    value[name] = vary(part, fields[name]?.shape ?? each);
  }
  if (Array.isArray(value)) {
    return value;
  }
  // Names of people and of plugins are no markup.
  const isPlain = ['profileimageurl', 'userpictureurl', 'type'].some((name) => name in value);
  for (const [name, { kind, optional }] of Object.entries(fields)) {
    const part = value[name];
    if (habit === 'codes') {
      if (typeof part === 'boolean' && kind === 'flag') {
        value[name] = Number(part);
      } else if (
        typeof part === 'string' &&
        !isPlain &&
        !WRITTEN.test(name) &&
        (/<\w/.test(part) || (MARKUP.test(name) && /[A-Z ]/.test(part)))
      ) {
        value[name] = part.replace(/<[^>]*>|&#?\w+;|e/g, (found) => (found === 'e' ? '&#101;' : found));
      }
    } else if (optional && habit === 'null') {
      value[name] ??= null;
    } else if (optional && habit === 'empty') {
      value[name] ??= FILLINGS[kind];
    } else if (
      optional &&
      ((habit === 'bare' && !KEPT.test(name)) || part === null || part === '' || (Array.isArray(part) && !part.length))
    ) {
      delete value[name];
    }
  }

  return value;
}
