import { type ComponentRef, Injectable, type Type, type ViewContainerRef, inject } from '@angular/core';

import { CoreFeaturesProvider } from '@providers/features';

import type { CoreTemplateService } from '../template-services';

/** What templates that arrive at run time may use. */
export interface CoreTemplateParts {
  /** Components, directives and pipes, also in lists. Templates find them by their selectors. */
  parts?: readonly unknown[];
  /** Members of the compiled component. */
  services?: Record<string, CoreTemplateService>;
}

export interface CoreCompiledTemplate {
  type: Type<CoreCompiledInstance>;
  services: Record<string, CoreTemplateService>;
  script?: (this: CoreCompiledInstance) => unknown;
}

/** The members of a compiled component are those that its data, its services and its script give it. */
export type CoreCompiledInstance = Record<string, unknown>;

/** Lets templates use parts of a feature. */
export interface CoreTemplateOffer {
  /** The elements, attributes, pipes and services. What a template or its script names is loaded before. */
  names: string[];
  load(): Promise<CoreTemplateParts>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCompileProvider: CoreTemplateOffer;
  }
}

const MOST_KNOWN = 20;

/** Makes components of templates that arrive while the application runs. The compiler comes with the first of them. */
@Injectable({ providedIn: 'root' })
export class CoreCompileProvider {
  private readonly offers = inject(CoreFeaturesProvider).makeHandlers('CoreCompileProvider');

  /** The latest first. A list turns its pages with one template, and a course may hold fifty plugins with the same. */
  private readonly known: { identity: unknown[]; compiled: Promise<CoreCompiledTemplate> }[] = [];

  /** @param extraImports More components, directives and pipes, also in lists. */
  async compile(text: string, script = '', extraImports: readonly unknown[] = []): Promise<CoreCompiledTemplate> {
    const identity = [text, script, ...extraImports.flat(Infinity)];
    const index = this.known.findIndex(
      ({ identity: other }) =>
        other.length === identity.length && other.every((part, place) => part === identity[place]),
    );
    const [entry] =
      index < 0 ? [{ identity, compiled: this.compileNew(text, script, extraImports) }] : this.known.splice(index, 1);
    this.known.unshift(entry);
    this.known.length = Math.min(this.known.length, MOST_KNOWN);

    return entry.compiled.catch((error) => {
      // A part of it may come with the next connection.
      this.known.splice(this.known.indexOf(entry), this.known.includes(entry) ? 1 : 0);
      throw error;
    });
  }

  private async compileNew(
    text: string,
    script: string,
    extraImports: readonly unknown[],
  ): Promise<CoreCompiledTemplate> {
    const words = new Set(`${text} ${script}`.match(/[\w-]+/g));
    const named = this.offers.filter(({ names }) => names.some((name) => words.has(name)));
    const [{ compileTemplate, makeFunction, partsOf }, { SHARED_PARTS }, ...offered] = await Promise.all([
      import('../compiler'),
      import('../shared-parts'),
      ...named.map(({ load }) => load()),
    ]);
    const tables = [SHARED_PARTS, ...offered];

    return {
      type: compileTemplate(text, partsOf([tables.map((table) => table.parts ?? []), extraImports])),
      services: Object.assign({}, ...tables.map((table) => table.services)),
      script: script ? makeFunction([], script, 'site-script.js') : undefined,
    };
  }

  /** The instance has its services, and nothing of the template has been worked out yet. */
  create({ type, services }: CoreCompiledTemplate, container: ViewContainerRef): ComponentRef<CoreCompiledInstance> {
    const component = container.createComponent(type);
    for (const [name, make] of Object.entries(services)) {
      component.instance[name] = make(component.injector);
    }

    return component;
  }

  /**
   * Whether code of a site may run. Without encryption anybody on the same network can replace it, unless the site is on
   * this device.
   */
  trustsCodeOf(siteUrl: string | undefined): boolean {
    return /^https:|^http:\/\/(localhost|127\.0\.0\.1|\[::1\])(:\d+)?(\/|$)/i.test(siteUrl ?? '');
  }
}
