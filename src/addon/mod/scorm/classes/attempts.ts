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
