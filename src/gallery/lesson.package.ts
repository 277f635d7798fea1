import type { CreatePackageApi } from '@platform/packages/protocol';

/** What the gallery's lesson finds as `API`: enough of it for a place that is kept. */
export const create: CreatePackageApi = (values: Record<string, string>, save) => {
  const keep = (): string => String(save(values, 'place'));

  return {
    LMSInitialize: () => 'true',
    LMSGetValue: (name: string) => values[name] ?? '',
    LMSSetValue: (name: string, value: string) => ((values[name] = String(value)), 'true'),
    LMSCommit: keep,
    LMSFinish: keep,
  };
};
