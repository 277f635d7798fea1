import { CompilerFacadeImpl, type EmitterVisitorContext, JitEvaluator, ViewEncapsulation } from '@angular/compiler';
import { type Type, ɵɵsetComponentScope as setComponentScope } from '@angular/core';

import * as INSTRUCTIONS from './instructions';
import { makeFunction } from './page-script';

export { makeFunction };

interface Definition {
  selectors: unknown[][];
}

/** The compiler writes JavaScript, and this runs it. */
class PageEvaluator extends JitEvaluator {
  override evaluateCode(name: string, code: EmitterVisitorContext, values: Record<string, unknown>): unknown {
    return makeFunction(Object.keys(values), `'use strict';${code.toSource()}`, name)(...Object.values(values));
  }
}

const compiler = new CompilerFacadeImpl(new PageEvaluator());

/**
 * Makes a component class of a template. The framework's own way, its `Component` decorator, would bring 70 kB into the
 * first load.
 *
 * @param parts The components, directives and pipes that the template may use.
 */
export function compileTemplate(template: string, parts: Type<unknown>[]): Type<Record<string, unknown>> {
  class RunTimeTemplate {
    static ɵcmp: unknown;
    static ɵfac = (): RunTimeTemplate => new RunTimeTemplate();
  }
  // No way from an instance to its class, which knows the classes of all parts.
  delete (RunTimeTemplate.prototype as { constructor?: unknown }).constructor;

  const name = 'RunTimeTemplate';
  const file = `ng:///${name}.html`;
  RunTimeTemplate.ɵcmp = compiler.compileComponent(INSTRUCTIONS, file, {
    name,
    type: RunTimeTemplate,
    typeSourceSpan: compiler.createParseSourceSpan('Component', name, file),
    selector: 'core-compiled',
    template,
    // Words of a text stand apart where its author has put white space between their elements.
    preserveWhitespaces: true,
    encapsulation: ViewEncapsulation.None as never,
    host: { style: 'display: contents' },
    hasDirectiveDependencies: true,
    isStandalone: true,
    isSignal: false,
    lifecycle: { usesOnChanges: false },
    usesInheritance: false,
    declarations: [],
    inputs: [],
    outputs: [],
    propMetadata: {},
    queries: [],
    viewQueries: [],
    styles: [],
    animations: undefined,
    controlCreate: null,
    exportAs: null,
    hostDirectives: null,
    providers: null,
    viewProviders: null,
  });
  (setComponentScope as (type: unknown, directives: unknown[], pipes: unknown[]) => void)(
    RunTimeTemplate,
    parts.filter((part) => !('ɵpipe' in part)),
    parts.filter((part) => 'ɵpipe' in part),
  );

  return RunTimeTemplate as unknown as Type<Record<string, unknown>>;
}

/** The components, directives and pipes in a list of lists, each once. */
export function partsOf(list: readonly unknown[]): Type<unknown>[] {
  const all = new Set(list.flat(Infinity));

  return Array.from(all).filter((part): part is Type<unknown> => typeof part === 'function' && isUsable(part));
}

/** Base classes have no selector. */
function isUsable(part: object): boolean {
  const { ɵcmp, ɵdir, ɵpipe } = part as { ɵcmp?: Definition; ɵdir?: Definition; ɵpipe?: object };

  return !!ɵpipe || !!(ɵcmp ?? ɵdir)?.selectors.some((selector) => selector.length);
}
