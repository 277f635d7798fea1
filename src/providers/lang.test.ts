import { afterEach, expect, it, vi } from 'vitest';

import { createServices } from '../testing/services';
import { CoreConfigProvider } from './config';
import { CoreLangProvider } from './lang';
import { CoreTranslateProvider } from './translate';

afterEach(() => vi.unstubAllGlobals());

it('ends in the language that was chosen last, though the texts of another one arrive later', async () => {
  const answers = new Map<string, () => void>();
  const load = vi.fn(async (address: string) => {
    const code = /(\w+)\.json$/.exec(address)![1];
    if (code !== 'en') {
      await new Promise<void>((resolve) => answers.set(code, resolve));
    }

    return { ok: true, json: async () => ({ 'core.yes': code }) };
  });
  vi.stubGlobal('fetch', load);
  vi.stubGlobal('document', { documentElement: {} });
  vi.stubGlobal('navigator', { languages: ['en'] });
  const services = createServices();
  const lang = services.get(CoreLangProvider);
  await lang.start();

  const changes = [lang.changeCurrentLanguage('de'), lang.changeCurrentLanguage('ar')];
  await vi.waitFor(() => expect(answers.size).toBe(2));
  answers.get('ar')!();
  await changes[1];
  answers.get('de')!();
  await changes[0];

  expect(services.get(CoreTranslateProvider).instant('core.yes')).toBe('ar');
  expect(await services.get(CoreConfigProvider).get('current_language')).toBe('ar');
});
