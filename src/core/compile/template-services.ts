import type { Injector, Type } from '@angular/core';

/** Makes what templates and scripts get in place of a service; nothing when there is none where they are shown. */
export type CoreTemplateService = (injector: Injector) => object | undefined;

type Operation = (...values: any[]) => unknown;
type Operations<T> = { [K in keyof T as T[K] extends Operation ? K : never]?: number };

/**
 * Offers some operations of a service and nothing else of it. The numbers say how many arguments an operation takes: one
 * that chooses another account comes last, and stays out of reach.
 */
export function offerService<T extends object>(type: Type<T>, operations: Operations<T>): CoreTemplateService {
  return (injector) => {
    const service = injector.get(type, null);

    return service ? pick(service, operations) : undefined;
  };
}

export function pick<T extends object>(service: T, operations: Operations<T>): object {
  const offered = Object.entries<number | undefined>(operations).map(([name, count]) => [
    name,
    (...values: unknown[]) => (service as Record<string, Operation>)[name](...values.slice(0, count)),
  ]);

  return Object.freeze(Object.fromEntries(offered));
}
