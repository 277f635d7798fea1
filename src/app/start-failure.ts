/** The files with the application's texts may be what could not be loaded. */
const TEXTS: Record<string, [title: string, description: string, action: string]> = {
  ar: ['تعذّر فتح التطبيق', 'تحقق من اتصالك وحاول مرة أخرى.', 'إعادة المحاولة'],
  de: [
    'Die App kann nicht geöffnet werden',
    'Prüfen Sie Ihre Verbindung und versuchen Sie es erneut.',
    'Erneut versuchen',
  ],
  en: ["The app can't be opened", 'Check your connection and try again.', 'Try again'],
};

/** Takes the place of an application that could not start, where nothing but a white page would be left. */
export function showStartFailure(): void {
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
  action.onclick = () => location.reload();
  box.append(title, description, action);
  document.body.replaceChildren(box);
  // Nothing is open that could be lost.
  addEventListener('online', () => location.reload());
}
