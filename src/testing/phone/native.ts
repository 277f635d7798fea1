/** Answers a call of the page's. `keep` leaves it open for further answers. */
export type Reply = (value?: unknown, keep?: boolean) => unknown;

/**
 * The native side of a plugin, by its calls. What a call returns is the answer, what it throws the failure. One that
 * answers by itself, now or later, returns `reply`.
 */
export type NativePlugin = Record<string, (args: any[], reply: Reply) => unknown>;

/** A failure as plugins report it: mostly a number. */
export class NativeError {
  constructor(readonly value: unknown) {}
}

export function fail(value: unknown): never {
  throw new NativeError(value);
}
