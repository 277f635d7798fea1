import type { AddonModScormAttemptsRecord, AddonModScormSavedRecord } from '../server';

/**
 * The attempt that a device means. What it did while another device went on with the same one has become an attempt of
 * its own, more than once perhaps.
 */
export function findAttempt<T extends { key: string }>(attempts: T[], wanted: string, device: string): T | undefined {
  const own = `${wanted}/${device}`;

  return attempts.some(({ key }) => key === own)
    ? findAttempt(attempts, own, device)
    : attempts.find(({ key }) => key === wanted);
}

/** The attempts as they are since the site has taken results. */
export function withSaved(
  { attempts }: AddonModScormAttemptsRecord,
  { attempt, grade }: AddonModScormSavedRecord,
): AddonModScormAttemptsRecord {
  const others = attempts.filter(({ key }) => key !== attempt.key);

  return { attempts: [...others, attempt].sort((first, second) => first.number - second.number), grade };
}
