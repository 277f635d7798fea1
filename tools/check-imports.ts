/*
 * Finds the imports of the application's sources with a regular expression and returns a sentence
 * for each breach of the architecture, or an empty list. Imports are resolved to paths within the
 * project, and those paths alone decide the layer and the feature. While going through the files,
 * checkImports() judges single imports and collects two graphs, one of files and one of features.
 * Circles can be looked for only when these are complete, so that comes last.
 */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, posix } from 'node:path';

import { ROOT, filesBelow } from './files';

/** From the ground up. A layer may import from those below it and from itself. */
const LAYERS: [layer: string, pattern: RegExp][] = [
  ['classes', /^src\/(classes\/|core\/constants\.ts|configconstants\.ts)/],
  ['platform', /^src\/platform\//],
  ['providers', /^src\/providers\//],
  ['screen parts', /^src\/(directives|pipes|components)\//],
  ['core features', /^src\/core\//],
  ['add-on features', /^src\/addon\//],
  ['application', /^src\/(app\/|main\.ts)/],
  ['gallery', /^src\/gallery\//],
];
const ALIASES: [prefix: string, folder: string][] = [
  ['@configconstants', 'src/configconstants'],
  ...['app', 'classes', 'platform', 'providers', 'directives', 'pipes', 'components', 'core', 'addon'].map(
    (name): [string, string] => [`@${name}/`, `src/${name}/`],
  ),
  ['@site/', 'site/'],
  // Only the compiler reads what is imported this way.
  ['.@', 'src/'],
];
/**
 * Gives the folder of a feature: src/addon/mod/quiz/a.ts yields src/addon/mod/quiz. A file
 * directly in src/core, such as constants.ts, belongs to no feature, since a slash must follow the
 * name.
 */
const FEATURE = /^src\/(core|addon\/(?:mod|block)|addon)\/[^/.]+(?=\/)/;
/** Add-ons that build on others, by their folders. Between all others stand delegates, so that each can be taken out. */
const BUILDS_ON: Record<string, string[]> = {
  'src/addon/messages': ['src/addon/messageoutput'],
  'src/addon/notifications': ['src/addon/messageoutput'],
};
/** The lists of screen parts that a layer or a feature offers. */
const LIST = /\/(components|directives|pipes)\.module$/;

/** Types are gone before the application runs, so importing them ties nothing together. */
const IMPORT =
  /(?:^|\n)\s*(import|export)\s+(?!type\b)([^'"();]*?\sfrom\s+)?['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]/g;

export function checkImports(): string[] {
  const files = filesBelow('src').filter(
    (path) => path.endsWith('.ts') && !/\.test\.ts$|\/(e2e|practice|testing)\/|\/practice\.ts$/.test(path),
  );
  const graph = new Map<string, string[]>();
  const problems: string[] = [];
  const features = new Map<string, Set<string>>();

  for (const file of files) {
    const text = readFileSync(join(ROOT, file), 'utf8');
    const targets: string[] = [];

    // Either from or lazy is set, depending on which half of the pattern matched. An import for
    // its side effects alone has no names.
    for (const [, , names, from, lazy] of text.matchAll(IMPORT)) {
      const target = resolve(file, from ?? lazy);
      // Packages don't resolve to a path in the project and are left out.
      if (!target) {
        continue;
      }
      if (LIST.test(from ?? '') && from.startsWith('@')) {
        problems.push(
          `${file} brings every part of a list along: import it from ".${from}", and single parts from theirs`,
        );
      }
      // What is loaded later can't make a circle at start.
      if (from && !from.startsWith('.@') && !onlyTypes(names)) {
        targets.push(target);
      }
      if (/^site\/|\/(practice|e2e|testing)\/|\/practice$/.test(target)) {
        problems.push(`${file} must not import "${target}", which is not part of the application`);
      }
      const [feature, other] = [file, target].map((path) => FEATURE.exec(path)?.[0]);
      if (feature && other && feature !== other) {
        // Lazy imports and those with inline types count here and for the layers, though not for
        // circles of files.
        features.set(feature, (features.get(feature) ?? new Set()).add(other));
        if ([feature, other].every((name) => name.startsWith('src/addon/')) && !BUILDS_ON[feature]?.includes(other)) {
          problems.push(`${file} must not import ${target} unless BUILDS_ON in tools/check-imports.ts declares it`);
        }
      }
      // A higher index means a higher layer: src/core (4) importing from src/addon (5) is
      // reported, the reverse isn't. A target outside the layers has -1 and passes.
      if (layerOf(target) > layerOf(file)) {
        problems.push(
          `${file} (${LAYERS[layerOf(file)][0]}) must not import ${target} (${LAYERS[layerOf(target)][0]})`,
        );
      }
    }
    graph.set(file, targets);
  }

  for (const [feature, others] of features) {
    for (const other of others) {
      // Both directions are in the map, so comparing the names reports a pair once.
      if (feature < other && features.get(other)?.has(feature)) {
        problems.push(`These features import one another: ${feature} and ${other}`);
      }
    }
  }

  return [...problems, ...findCircles(graph)];
}

function onlyTypes(names: string | undefined): boolean {
  const list = /{([^}]*)}/.exec(names ?? '')?.[1];

  // True for "{ type A, type B }", but false for "{ type A, b }" and for "C, { type A }", where a
  // value comes along.
  return (
    !!list &&
    !/^\s*[\w*]/.test(names!) &&
    list
      .split(',')
      .filter((name) => name.trim())
      .every((name) => /^\s*type\s/.test(name))
  );
}

function resolve(file: string, specifier: string): string | undefined {
  const alias = ALIASES.find(
    ([prefix]) => specifier === prefix || (/[/@]$/.test(prefix) && specifier.startsWith(prefix)),
  );
  const path = alias
    ? alias[1] + specifier.slice(alias[0].length)
    : specifier.startsWith('.')
      ? posix.join(dirname(file), specifier)
      : undefined;

  // The order matters: a folder exists under the bare path too, so its index.ts must be tried
  // before. The bare path serves imports that name their extension.
  return path && [`${path}.ts`, `${path}/index.ts`, path].find((candidate) => existsSync(join(ROOT, candidate)));
}

function layerOf(file: string): number {
  // The first match wins, which puts src/core/constants.ts into the lowest layer instead of the
  // core features.
  return LAYERS.findIndex(([, pattern]) => pattern.test(file));
}

function findCircles(graph: Map<string, string[]>): string[] {
  const done = new Set<string>();
  const circles: string[] = [];

  const visit = (file: string, path: string[]): void => {
    // The path holds the chain that led here. If a leads to b, b to c and c back to b, cutting it
    // at b reports "b > c > b" without a.
    if (path.includes(file)) {
      circles.push(`These files import one another: ${[...path.slice(path.indexOf(file)), file].join(' > ')}`);
    } else if (!done.has(file)) {
      (graph.get(file) ?? []).forEach((target) => visit(target, [...path, file]));
      // Marked after its targets, so it is walked once. Some overlapping circles may therefore go
      // unlisted, but where there are circles, at least one is reported.
      done.add(file);
    }
  };
  [...graph.keys()].forEach((file) => visit(file, []));

  return circles;
}
