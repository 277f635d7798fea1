/** The files with the application's texts may be what could not be loaded. */
const TEXTS: Record<string, [title: string, description: string, action: string]> = {
  ar: [
    'تعذّر فتح التطبيق',
    'تحقق من اتصالك. إذا كان التطبيق قيد التحديث الآن، فسيُفتح من تلقاء نفسه بعد قليل.',
    'إعادة المحاولة',
  ],
  de: [
    'Die App kann nicht geöffnet werden',
    'Prüfen Sie Ihre Verbindung. Wird die App gerade aktualisiert, öffnet sie sich gleich von selbst.',
    'Erneut versuchen',
  ],
  en: [
    "The app can't be opened",
    'Check your connection. If the app is being updated right now, it opens by itself in a moment.',
    'Try again',
  ],
};
const PAUSE_MS = 5000;

let isShown = false;

/**
 * Takes the place of an application that could not start, where nothing but a logo would be left.
 *
 * @param fetchRest Fetches what else was missing, and fails as long as that can't be had.
 */
export function showStartFailure(fetchRest?: () => Promise<void>): void {
  if (isShown) {
    return;
  }
  isShown = true;
  const language = navigator.languages.map((code) => code.slice(0, 2)).find((code) => code in TEXTS) ?? 'en';
  const box = Object.assign(document.createElement('main'), {
    className: 'core-narrow core-padding',
    lang: language,
    dir: language === 'ar' ? 'rtl' : 'ltr',
  });
  const [title, description, action] = ['h1', 'p', 'button'].map((tag, index) =>
    Object.assign(document.createElement(tag), { textContent: TEXTS[language][index] }),
  );
  Object.assign(box.style, { display: 'grid', minHeight: '100dvh', placeContent: 'center', textAlign: 'center' });
  title.className = 'core-title';
  action.className = 'core-button';
  const reload = (): void => location.reload();
  action.onclick = () => void fetchStart().then(reload, reload);
  box.append(title, description, action);
  document.body.replaceChildren(box);

  // Nothing is open that could be lost.
  const tryAgain = (): void =>
    void fetchStart()
      .then(fetchRest)
      .then(reload, () => setTimeout(tryAgain, PAUSE_MS));
  setTimeout(tryAgain, PAUSE_MS);
  addEventListener('online', tryAgain);
}

/**
 * Asks the host for the page as it is now and for what that needs to start, and fails unless all of it is right. What the
 * host sent in place of a file that wasn't there yet may have been kept by the browser as that file, for a year.
 */
async function fetchStart(): Promise<void> {
  const response = await fetch(document.baseURI, { cache: 'no-cache' });
  const page = new DOMParser().parseFromString(await response.text(), 'text/html');
  const links = [
    ...page.querySelectorAll<HTMLLinkElement>('link[rel=modulepreload], link[rel=stylesheet], link[rel=preload]'),
  ];
  await Promise.all(
    links.map(async (link) => {
      const file = await fetch(new URL(link.getAttribute('href')!, document.baseURI), {
        cache: 'reload',
        integrity: link.integrity,
      });
      if (!file.ok || file.headers.get('Content-Type')?.startsWith('text/html')) {
        throw new Error(`${link.href}: ${file.status}`);
      }
    }),
  );
}
