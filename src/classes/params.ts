/** Arguments that begin with a record of parameters, which may be left out where none is needed. */
export type CoreParams<P, Rest extends unknown[] = []> = {} extends P
  ? [params?: P, ...rest: Rest]
  : [params: P, ...rest: Rest];
