import { join } from 'node:path';

import {
  NgtscProgram,
  OptimizeFor,
  createCompilerHost,
  defaultGatherDiagnostics,
  formatDiagnostics,
  readConfiguration,
} from '@angular/compiler-cli';
import { TmplAstElement, TmplAstRecursiveVisitor, tmplAstVisitAll } from '@angular/compiler';
import ts from 'typescript';

import { checkAccounts } from './check-accounts';
import { findExamples, writeExamples } from './examples';
import { ROOT } from './files';

/** Checks types and templates of the application, and what else the compiled program shows. */
function checkApplication(): string[] {
  const { rootNames, options, errors } = readConfiguration(join(ROOT, 'tsconfig.app.json'), {
    noEmit: true,
    _enableTemplateTypeChecker: true,
  });
  const program = new NgtscProgram(
    [...rootNames, ...findExamples().map((path) => join(ROOT, path))],
    options,
    createCompilerHost({ options }),
  );
  const faults = errors.length ? errors : defaultGatherDiagnostics(program);
  if (faults.length) {
    return [formatDiagnostics(faults)];
  }

  return [...findUnheard(program), ...checkAccounts(program.compiler.getCurrentProgram())];
}

/**
 * Any name passes for an event of the browser, also that of a directive which the component doesn't import. Then nobody
 * ever triggers it, and a form, for one, loads the page again.
 */
function findUnheard({ compiler }: NgtscProgram): string[] {
  const checker = compiler.getTemplateTypeChecker();
  const problems: string[] = [];

  for (const file of compiler.getCurrentProgram().getSourceFiles()) {
    if (file.isDeclarationFile || !file.text.includes('@Component(')) {
      continue;
    }
    for (const component of file.statements.filter(ts.isClassDeclaration)) {
      const visitor = new (class extends TmplAstRecursiveVisitor {
        override visitElement(element: TmplAstElement): void {
          const directives = checker.getDirectivesOfNode(component, element) ?? [];
          for (const { name, sourceSpan } of element.outputs) {
            if (
              /^[a-z]+[A-Z]/.test(name) &&
              !element.name.includes('-') &&
              !directives.some(({ outputs }) => outputs.hasBindingPropertyName(name))
            ) {
              problems.push(`${sourceSpan.start} nothing triggers "${name}" here: the component lacks its directive`);
            }
          }
          super.visitElement(element);
        }
      })();
      tmplAstVisitAll(visitor, checker.getTemplate(component, OptimizeFor.WholeProgram) ?? []);
    }
  }

  return problems;
}

if (import.meta.filename === process.argv[1]) {
  // The other checks of `npm run lint` read the examples at the same time, so it has written them before.
  const problems = process.argv.includes('--examples-written') ? [] : writeExamples();
  problems.push(...checkApplication());
  problems.forEach((problem) => console.error(problem));
  process.exit(problems.length ? 1 : 0);
}
