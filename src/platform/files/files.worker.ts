import { changeFile } from './change-file';
import type { WriteAnswer, WriteRequest } from './protocol';

/** Changes files in place, which the web view allows in workers only. */
const scope = self as unknown as DedicatedWorkerGlobalScope;
let previous: Promise<void> = Promise.resolve();

// The page waits for this lock, and so learns when the worker has ended.
const life = `calvenor-files ${crypto.randomUUID()}`;
void navigator.locks.request(life, () => {
  scope.postMessage({ life } satisfies WriteAnswer);

  return new Promise(() => undefined);
});

scope.onmessage = ({ data }: MessageEvent<WriteRequest>): void => {
  previous = previous.then(async () => {
    let error: { name: string; message: string } | undefined;
    try {
      await changeFile(await navigator.storage.getDirectory(), data);
    } catch (reason) {
      const { name, message } = reason as Error;
      error = { name, message };
    }
    scope.postMessage({ id: data.id, error } satisfies WriteAnswer);
  });
};
