import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import ts from 'typescript';

import { type AnswerShapes, PRACTICE_HABITS, type PracticeHabit, SHAPES_FILE } from '../site/trial';
import { ROOT, filesBelow } from './files';

/**
 * Runs browser tests, or without the name of one the application, with a practice site that writes its answers as other
 * sites do: `npm run trial -- null src/addon/mod/quiz/e2e`.
 */
const [habit, ...options] = process.argv.slice(2);
if (!PRACTICE_HABITS.includes(habit as PracticeHabit)) {
  console.error(`Name a habit: ${PRACTICE_HABITS.join(', ')}. site/trial.ts explains them.`);
  process.exit(1);
}
mkdirSync(dirname(SHAPES_FILE), { recursive: true });
writeFileSync(SHAPES_FILE, JSON.stringify(readShapes()));
process.env['PRACTICE_HABIT'] = habit;
process.argv.splice(2, 1);
await import(options.length ? './e2e' : './start');

/** Reads from the types which fields of the answers are optional. */
function readShapes(): AnswerShapes {
  const { config } = ts.readConfigFile(join(ROOT, 'tsconfig.json'), ts.sys.readFile);
  const files = filesBelow('src').filter((path) => path.endsWith('/server.ts'));
  const program = ts.createProgram({
    rootNames: files.map((path) => join(ROOT, path)),
    options: ts.convertCompilerOptionsFromJson(config.compilerOptions, ROOT).options,
  });
  const checker = program.getTypeChecker();
  const known = new Map<ts.Type, number>();
  const shapes: AnswerShapes['shapes'] = [];

  const shapeOf = (given: ts.Type): number | undefined => {
    const type = checker.getNonNullableType(given);
    const isRecord = (type.isUnion() ? type.types : [type]).every(
      ({ flags }) => flags & (ts.TypeFlags.Object | ts.TypeFlags.Intersection),
    );
    if (!isRecord) {
      return undefined;
    }
    if (!known.has(type)) {
      known.set(type, shapes.push({}) - 1);
      const each = checker.getIndexTypeOfType(type, ts.IndexKind.Number) ?? type.getStringIndexType();
      const properties = checker.isArrayType(type) ? [] : checker.getPropertiesOfType(type);
      shapes[known.get(type)!] = {
        each: each && shapeOf(each),
        fields: Object.fromEntries(properties.map((property) => [property.name, fieldOf(property)])),
      };
    }

    return known.get(type);
  };
  const fieldOf = (property: ts.Symbol) => {
    const given = checker.getTypeOfSymbol(property);
    const type = checker.getNonNullableType(given);
    const parts = type.isUnion() ? type.types : [type];
    const has = (flag: ts.TypeFlags): boolean => parts.some(({ flags }) => flags & flag);
    const isFlag = has(ts.TypeFlags.BooleanLike) && has(ts.TypeFlags.NumberLike);

    return {
      kind: checker.isArrayType(type) ? 'list' : type.flags & ts.TypeFlags.String ? 'text' : isFlag ? 'flag' : '',
      // What may be anything may have a meaning for null.
      optional:
        !!(property.flags & ts.SymbolFlags.Optional) && !(given.flags & (ts.TypeFlags.Any | ts.TypeFlags.Unknown)),
      shape: shapeOf(type),
    };
  };

  const root = program.getSourceFile(join(ROOT, 'src/classes/server.ts'))!;
  const functions = root.statements.find(
    (statement) => ts.isInterfaceDeclaration(statement) && statement.name.text === 'ServerFunctions',
  )!;
  const answers = checker.getPropertiesOfType(checker.getTypeAtLocation(functions)).map((property) => {
    const answer = checker.getTypeOfSymbol(property).getProperty('answer')!;

    return [property.name, shapeOf(checker.getTypeOfSymbol(answer))] as const;
  });

  return {
    functions: Object.fromEntries(answers.filter((entry): entry is [string, number] => entry[1] !== undefined)),
    shapes,
  };
}
