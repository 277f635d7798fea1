/** How the ratings of an item are summed up, by the `assessed` of its activity. 0: there are none. */
export const AGGREGATES: Partial<Record<number, 'average' | 'count' | 'maximum' | 'minimum' | 'sum'>> = {
  1: 'average',
  2: 'count',
  3: 'maximum',
  4: 'minimum',
  5: 'sum',
};
