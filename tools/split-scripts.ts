/*
 * Takes the built scripts apart, statement by statement. With that the first load has 209 kB and not 243, and the start takes
 * 2.1 to 2.2 times as long as that of an empty application, and not 2.5 to 2.6 times (`npm run bench`).
 *
 * The application works without it. Should a new version of the build tools not agree with it, let `join-scripts.ts` take
 * `steps.map((names) => withImports(names, outputs))` in place of what `splitScripts` gives, and raise the two budgets in
 * `check-size.ts`. A script in which something is unknown stays whole by itself, with a warning.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { Linter } from 'eslint';
import type * as ES from 'estree';

type Ranged = { range: [number, number] };

/** A statement, or one of the variables that it declares. */
interface Part {
  script: Script;
  code: string;
  start: number;
  end: number;
  /** The names of its script that it mentions. */
  uses: Set<string>;
  /** What has to stay in the same file, since only a variable's own file may assign to it. */
  inseparable: Set<Part>;
  step: number;
}

interface Script {
  name: string;
  step: number;
  /** It says something that isn't known here, and stays as it is. */
  isWhole?: boolean;
  parts: Part[];
  fixed: Part[];
  declares: Map<string, Part[]>;
  imports: Map<string, { from: string; name: string }>;
  /** In the order in which they run. */
  runsBefore: string[];
  exports: Map<string, string>;
}

const IMPORT = /\bimport\s*\{([^}]*)\}\s*from\s*["']\.\/([\w-]+\.js)["'];?/g;
const MENTIONED = /["'`]\.\/([\w-]+\.js)["'`]/g;
const LATER = /\bimport\(\s*["'`]\.\/([^"'`]+\.js)["'`]\s*\)/g;

/**
 * Takes out of the scripts of each step what only a later one needs. The build keeps a source file whole, with everything
 * that any screen uses of it, so that the start would carry half of the framework's rare parts.
 *
 * @param steps The scripts that each step of the start loads. What several load belongs to the first.
 * @param entries The scripts that the page names.
 * @returns The same steps, with the parts that have moved there.
 */
export function splitScripts(www: string, all: string[], steps: Set<string>[], entries: string[]): Set<string>[] {
  const codes = new Map(all.map((name) => [name, readFileSync(join(www, name), 'utf8')]));
  const scripts = new Map<string, Script>();
  steps.forEach((names, step) =>
    names.forEach((name) => scripts.has(name) || scripts.set(name, read(name, codes.get(name)!, step))),
  );
  const asked = new Set(entries);
  codes.forEach((code, name) => {
    // Of what a whole script names in any other way than usual, everything stays.
    const named = scripts.get(name)?.isWhole ? code.replace(IMPORT, '').matchAll(MENTIONED) : code.matchAll(LATER);
    [...named].forEach(([, other]) => asked.add(other));
  });

  const resolve = (from: string, exported: string): { script: Script; name: string } => {
    const script = scripts.get(from)!;
    if (script.isWhole) {
      return { script, name: exported };
    }
    const name = script.exports.get(exported)!;
    const imported = script.imports.get(name);

    return imported ? resolve(imported.from, imported.name) : { script, name };
  };
  const need = (parts: Part[], step: number): void => {
    const wanted = [...parts];
    for (let part = wanted.pop(); part; part = wanted.pop()) {
      if (part.step <= step) {
        continue;
      }
      part.step = step;
      wanted.push(...part.inseparable);
      for (const used of part.uses) {
        const { script, name } = find(part.script, used);
        wanted.push(...(script.declares.get(name) ?? []));
      }
    }
  };
  const find = (script: Script, name: string): { script: Script; name: string } => {
    const imported = script.imports.get(name);

    return imported ? resolve(imported.from, imported.name) : { script, name };
  };
  const needFound = ({ script, name }: { script: Script; name: string }, step: number): void =>
    need(script.declares.get(name) ?? [], step);
  steps.forEach((_, step) => {
    for (const script of scripts.values()) {
      if (script.step === step) {
        need(script.fixed, step);
        if (asked.has(script.name)) {
          [...script.exports.values()].forEach((local) => needFound(find(script, local), step));
        }
        if (script.isWhole) {
          for (const [, names, from] of codes.get(script.name)!.matchAll(IMPORT)) {
            if (scripts.has(from)) {
              readNames(names).forEach(([exported]) => needFound(resolve(from, exported), step));
            }
          }
        }
      }
    }
  });

  const fileOf = (script: Script, step: number): string =>
    step === script.step ? script.name : script.name.replace('.js', `_${step}.js`);
  const importOf = ({ script, name }: { script: Script; name: string }, as: string): string =>
    script.isWhole
      ? `import{${name} as ${as}}from"./${script.name}";`
      : `import{$${name} as ${as}}from"./${fileOf(script, script.declares.get(name)![0].step)}";`;
  const result = steps.map(() => new Set<string>());

  for (const script of scripts.values()) {
    if (script.isWhole) {
      result[script.step].add(script.name);
      continue;
    }
    for (const step of new Set([script.step, ...script.parts.map((part) => part.step)])) {
      const parts = script.parts.filter((part) => part.step === step);
      const own = new Set([...script.declares].filter(([, [part]]) => part.step === step).map(([name]) => name));
      const isOriginal = step === script.step;
      const isAsked = isOriginal && asked.has(script.name);
      const used = new Set(parts.flatMap((part) => [...part.uses]).concat(isAsked ? [...script.exports.values()] : []));
      const code = [
        ...(isOriginal ? script.runsBefore.map((name) => `import"./${name}";`) : []),
        ...[...used].filter((name) => !own.has(name)).map((name) => importOf(find(script, name), name)),
        ...parts.map((part) => part.code),
        `export{${[
          ...[...own].map((name) => `${name} as $${name}`),
          ...(isAsked ? [...script.exports].map(([exported, name]) => `${name} as ${exported}`) : []),
        ].join()}};`,
      ];
      const file = fileOf(script, step);
      writeFileSync(join(www, file), code.join('\n'));
      result[step]?.add(file);
    }
  }

  for (const [name, code] of codes) {
    const isWhole = scripts.get(name)?.isWhole;
    if (isWhole || !scripts.has(name)) {
      const before = (from: string): string => (isWhole ? `import"./${from}";` : '');
      writeFileSync(
        join(www, name),
        code.replace(IMPORT, (all, names: string, from: string) =>
          scripts.has(from)
            ? before(from) +
              readNames(names)
                .map(([exported, local = exported]) => importOf(resolve(from, exported), local))
                .join('')
            : all,
        ),
      );
    }
  }

  return result;
}

/** What an import names, each with its name in the file if that is another one. */
function readNames(names: string): string[][] {
  return names.split(',').map((entry) => entry.trim().split(/\s+as\s+/));
}

function read(name: string, code: string, step: number): Script {
  const begin = (): Script => ({
    name,
    step,
    parts: [],
    fixed: [],
    declares: new Map(),
    imports: new Map(),
    runsBefore: [],
    exports: new Map(),
  });
  const script = begin();
  try {
    takeApart(script, code);

    return script;
  } catch (error) {
    console.warn(`tools/split-scripts.ts leaves a script whole: ${(error as Error).message}`);

    return { ...begin(), isWhole: true };
  }
}

function takeApart(script: Script, code: string): void {
  const { name } = script;
  const linter = new Linter();
  const [fault] = linter.verify(code, { linterOptions: { noInlineConfig: true } });
  if (fault) {
    throw new Error(`${name}: ${fault.message}`);
  }
  const { ast: program, scopeManager } = linter.getSourceCode();
  const add = (node: object, isFixed: boolean, before = '', after = ''): void => {
    const [start, end] = (node as Ranged).range;
    const text = before + code.slice(start, end) + after;
    const part = {
      script,
      code: text,
      start,
      end,
      uses: new Set<string>(),
      inseparable: new Set<Part>(),
      step: Infinity,
    };
    script.parts.push(part);
    if (isFixed) {
      script.fixed.push(part);
    }
  };

  for (const node of program.body) {
    switch (node.type) {
      case 'ImportDeclaration': {
        const from = String(node.source.value).replace('./', '');
        script.runsBefore.push(from);
        for (const specifier of node.specifiers) {
          if (specifier.type !== 'ImportSpecifier') {
            throw new Error(`${name} imports all of ${from}`);
          }
          script.imports.set(specifier.local.name, { from, name: (specifier.imported as ES.Identifier).name });
        }
        break;
      }
      case 'ExportNamedDeclaration':
        if (node.source || node.declaration) {
          throw new Error(`${name} exports in a way that is not known`);
        }
        node.specifiers.forEach(({ local, exported }) =>
          script.exports.set((exported as ES.Identifier).name, (local as ES.Identifier).name),
        );
        break;
      case 'VariableDeclaration':
        node.declarations.forEach((declared) =>
          add(declared, declared.id.type !== 'Identifier' || !isPlain(declared.init), `${node.kind} `, ';'),
        );
        break;
      case 'ExportAllDeclaration':
      case 'ExportDefaultDeclaration':
        throw new Error(`${name} exports in a way that is not known`);
      case 'FunctionDeclaration':
      case 'ClassDeclaration':
        add(node, false);
        break;
      case 'EmptyStatement':
        break;
      default:
        add(node, true);
    }
  }

  const partAt = ([start]: [number, number]): Part | undefined =>
    script.parts.find((part) => part.start <= start && start < part.end);
  const scope = scopeManager.globalScope!.childScopes[0];
  for (const variable of scope.variables) {
    const declaring = variable.identifiers.map(({ range }) => partAt(range!)).filter((part) => !!part);
    if (declaring.length) {
      script.declares.set(variable.name, declaring);
    }
    for (const { identifier, ...reference } of variable.references.map((found) => ({
      identifier: found.identifier,
      isWrite: found.isWrite(),
    }))) {
      const part = partAt(identifier.range!);
      part?.uses.add(variable.name);
      if (part && reference.isWrite) {
        declaring.forEach((other) => {
          other.inseparable.add(part);
          part.inseparable.add(other);
        });
      }
    }
  }
}

/** Whether it makes a value and nothing else, so that it doesn't matter when. */
function isPlain(node: ES.Node | null | undefined): boolean {
  switch (node?.type) {
    case undefined:
    case 'ArrowFunctionExpression':
    // The build drops a class that nobody uses, whatever its fields are set to.
    case 'ClassExpression':
    case 'FunctionExpression':
    case 'Identifier':
    case 'Literal':
      return true;
    case 'ArrayExpression':
      return node.elements.every(isPlain);
    case 'ObjectExpression':
      return node.properties.every((property) => property.type === 'Property' && isPlain(property.value));
    case 'TemplateLiteral':
      return node.expressions.every(isPlain);
    case 'UnaryExpression':
      return isPlain(node.argument);
    case 'BinaryExpression':
    case 'LogicalExpression':
      return isPlain(node.left) && isPlain(node.right);
    case 'ConditionalExpression':
      return isPlain(node.test) && isPlain(node.consequent) && isPlain(node.alternate);
    case 'NewExpression':
      return node.callee.type === 'Identifier' && node.arguments.every(isPlain);
    case 'CallExpression':
      return makesClass(node) && node.arguments.every(isPlain);
    default:
      return false;
  }
}

/** The build wraps classes into functions that return them. */
function makesClass({ callee }: ES.SimpleCallExpression): boolean {
  if (
    (callee.type !== 'ArrowFunctionExpression' && callee.type !== 'FunctionExpression') ||
    callee.body.type !== 'BlockStatement'
  ) {
    return false;
  }
  const { body } = callee.body;
  const last = body.at(-1);
  const made =
    last?.type === 'ReturnStatement' && last.argument?.type === 'Identifier' ? last.argument.name : undefined;

  return body.some(
    (node) => (node.type === 'ClassDeclaration' || node.type === 'FunctionDeclaration') && node.id.name === made,
  );
}
