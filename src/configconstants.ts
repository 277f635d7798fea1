/** A site that the build offers by name, so that the user picks it from a list. */
export interface CoreFixedSite {
  name: string;
  url: string;
}

/** A site that opens with a ready account when its name is typed in place of an address. */
export interface CoreDemoSite {
  url: string;
  username: string;
  password: string;
}

/** What whoever builds or serves the application says in its page. */
export function readFromPage(name: string, page = globalThis.document): string | undefined {
  return page?.querySelector<HTMLMetaElement>(`meta[name="calvenor-${name}"]`)?.content;
}

/** Build-time configuration. Change it here to brand the application or to tie it to one site. */
export class CoreConfigConstants {
  static readonly app_id = 'org.calvenor.client';
  static readonly appname = 'Calvenor';
  static readonly desktopappname = 'Calvenor Desktop';
  /** Sites can ask for a newer one. */
  static readonly versionname = '1.0.0';
  /** Grows with every release; the data migration compares it with the version that last ran on the device. */
  static readonly versioncode = 3900;
  static readonly compilationtime: number = Number(readFromPage('build-time') ?? 0);
  static readonly lastcommit: string = readFromPage('build-commit') ?? '';

  /** Empty: any site may be added. One address: only that site. A list: the user chooses among these. */
  static readonly siteurl: string | CoreFixedSite[] = '';
  static readonly sitename: string = '';
  static readonly multisitesdisplay: string = '';
  /** Whoever serves the application may offer sites to try it with. */
  static readonly demo_sites: Record<string, CoreDemoSite> = JSON.parse(readFromPage('demo-sites') || '{}');
  /** An address on which nothing but packages of others runs (docs/hosting.md). Without one their scripts don't run. */
  static readonly packageorigin: string = readFromPage('package-origin') ?? '';

  static readonly languages: Record<string, string> = { en: 'English', de: 'Deutsch', ar: 'العربية' };
  static readonly default_lang = 'en';
  /** In percent of the normal text size; the first is the default. */
  static readonly font_sizes = [100, 120, 140, 160];
  static readonly forceColorScheme: string = '';
  static readonly enableanalytics = false;
  static readonly privacypolicy: string = '';

  /** Scheme of the links that open the application, as the device and the desktop shell register it. */
  static readonly customurlscheme = 'calvenor';
  /** Name under which the server lists the functions that this application may call. */
  static readonly wsservice = 'calvenor_app';
}
