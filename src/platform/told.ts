import { readFromPage } from '@configconstants';

const PATIENCE_MS = 5000;

let confirmed: Promise<boolean> | undefined;

/**
 * Whether the host still tells the page the same about others' addresses. Programs of a site reach the stored page, and
 * could name their own. The next start has what the host says now; until then nothing is opened there.
 *
 * A host that can't be reached contradicts nothing.
 */
export function hostConfirms(): Promise<boolean> {
  return (confirmed ??= ask().catch(() => {
    confirmed = undefined;

    return true;
  }));
}

async function ask(): Promise<boolean> {
  const [opening] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  if (!opening?.workerStart) {
    // The page comes from the host itself.
    return true;
  }
  const response = await fetch(document.baseURI, { cache: 'no-cache', signal: AbortSignal.timeout(PATIENCE_MS) });
  const page = new DOMParser().parseFromString(await response.text(), 'text/html');

  return (
    // Where somebody has to log in to a network, that answers for all.
    !page.querySelector('meta[name=build]') ||
    ['demo-sites', 'package-origin'].every((name) => readFromPage(name) === readFromPage(name, page))
  );
}
