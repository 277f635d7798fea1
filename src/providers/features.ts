import { Injectable, Injector, type Provider, type Type, inject, runInInjectionContext } from '@angular/core';

import { CorePagesProvider } from './nav/pages';
import type { CoreSyncBaseProvider } from './offline/sync-base';
import type { CorePackageResultsTaker } from './packages/packages';

/**
 * The kind of handler that each delegate takes. A delegate adds its own:
 *
 *     declare module '@providers/features' {
 *       interface CoreDelegateHandlers {
 *         CoreBlockDelegate: CoreBlockHandler;
 *       }
 *     }
 */
export interface CoreDelegateHandlers {}

export type CoreSyncLoader = () => Promise<Type<CoreSyncBaseProvider<any, any>>>;

type OneOrMore<T> = T | T[];
type Declared<Handler> = OneOrMore<Handler> | (() => OneOrMore<Handler>);

/**
 * What a feature adds to the application. The record is read at every start, so it only names things; their code is
 * imported when it is needed.
 */
export interface CoreFeature {
  /** Pages by class name. */
  pages?: Parameters<CorePagesProvider['register']>[0];
  /** Handlers by delegate. One that needs services is given as a function, which may `inject` them. */
  handlers?: { [Delegate in keyof CoreDelegateHandlers]?: Declared<CoreDelegateHandlers[Delegate]> };
  /** Offline work, by its component: the service that sends it, whose code is loaded once something waits. */
  offline?: Record<string, CoreSyncLoader>;
  /** By the name of a learning package's `API`: the service that takes what the package says there. */
  packageResults?: Record<string, () => Promise<Type<CorePackageResultsTaker>>>;
  /** Services that replace others. */
  providers?: Provider[];
  /** Runs at every start, before the first screen; it may `inject` services. */
  start?(): void;
}

/**
 * Gives a service whose code is only loaded when it is first needed. It has to be called where `inject` can be, such as
 * in the function that makes a handler.
 */
export function lazyService<T>(load: () => Promise<Type<T>>): () => Promise<T> {
  const injector = inject(Injector);
  let service: Promise<T> | undefined;

  return () =>
    (service ??= load()
      .then((type) => injector.get(type))
      .catch((error) => {
        // The code may be loaded with the next connection.
        service = undefined;
        throw error;
      }));
}

/** Knows what the features have declared. */
@Injectable({ providedIn: 'root' })
export class CoreFeaturesProvider {
  private readonly injector = inject(Injector);
  private readonly pages = inject(CorePagesProvider);
  private readonly features: CoreFeature[] = [];

  add(features: readonly CoreFeature[]): void {
    this.features.push(...features);
    features.forEach(({ pages = {} }) => this.pages.register(pages));
    features.forEach((feature) => runInInjectionContext(this.injector, () => feature.start?.()));
  }

  /** Gives nothing when no feature has this component any more. */
  getSyncLoader(component: string): CoreSyncLoader | undefined {
    return this.features.find(({ offline = {} }) => component in offline)?.offline![component];
  }

  async getPackageResultsTaker(name: string): Promise<CorePackageResultsTaker> {
    const load = this.features.find(({ packageResults = {} }) => name in packageResults)?.packageResults![name];
    if (!load) {
      throw new Error(`Nobody takes the results of "${name}"`);
    }

    return this.injector.get(await load());
  }

  makeHandlers<Delegate extends keyof CoreDelegateHandlers>(delegate: Delegate): CoreDelegateHandlers[Delegate][] {
    return this.features.flatMap(({ handlers = {} }) => {
      const declared: Declared<CoreDelegateHandlers[Delegate]> = handlers[delegate] ?? [];

      return typeof declared === 'function' ? runInInjectionContext(this.injector, declared) : declared;
    });
  }
}
