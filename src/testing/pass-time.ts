import { vi } from 'vitest';

/**
 * Stops the time so many milliseconds from now, or before. Only to change `Date.now` would be to set the device's clock,
 * which moves nothing at a site.
 *
 * @returns Ends that.
 */
export function passTime(milliseconds: number): () => void {
  const clocks = [Date, performance].map((clock) => vi.spyOn(clock, 'now').mockReturnValue(clock.now() + milliseconds));

  return () => clocks.forEach((clock) => clock.mockRestore());
}
