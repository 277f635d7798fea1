// @vitest-environment jsdom
import { ElementRef, type Injector, type Provider } from '@angular/core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { CoreCanceledError } from '@classes/errors';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreMainMenuDelegate } from '@core/mainmenu/providers/delegate';
import { WebDatabases } from '@platform/database/web-databases';
import { CoreSecrets } from '@platform/secrets';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreRestartProvider } from '@providers/restart';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../../testing/services';
import { CoreSitePluginsPluginContentComponent } from './components/plugin-content/plugin-content';
import { CoreSitePluginsCallWSNewContentDirective } from './directives/call-ws-new-content';
import { formData } from './directives/form-data';
import { type PracticePlugin, addPlugin } from './practice/plugins';
import { CoreSitePluginsHelperProvider } from './providers/helper';
import { CoreSitePluginsPermissionProvider } from './providers/permission';
import { CoreSitePluginsProvider } from './providers/siteplugins';
import { CoreSitePluginsModule } from './siteplugins.module';

let site: PracticeSite;
let services: Injector;

const plugin = (name: string, more: Partial<PracticePlugin> = {}): PracticePlugin => ({
  component: `local_${name}`,
  addon: name,
  version: 1,
  lang: { en: { pluginname: `The ${name}` }, de: { pluginname: `Das ${name}` } },
  handlers: { menu: { delegate: 'CoreMainMenuDelegate', init: 'begin', method: 'show', displaydata: {} } },
  methods: { begin: () => ({}), show: () => ({ templates: [{ html: 'Hello' }] }) },
  ...more,
});

/** Begins the application, with what it had stored before. */
const start = (before?: Injector, more: Provider[] = []): Injector => {
  const stored = before ? [WebDatabases, CoreSecrets] : [];
  services = createServices([
    ...stored.map((type) => ({ provide: type, useValue: before!.get(type as never) })),
    ...more,
  ]);
  services.get(CoreFeaturesProvider).add([CoreSitePluginsModule]);

  return services;
};
const signIn = async (): Promise<string> => {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');

  return sites.newSite(siteUrl, token);
};
const entries = async (): Promise<string[]> => {
  const delegate = services.get(CoreMainMenuDelegate);
  await delegate.handlersLoaded();

  return Object.values(delegate.getEnabledHandlers())
    .map((handler) => services.get(CoreTranslateProvider).instant(handler.getDisplayData().title))
    .sort();
};

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  site = await PracticeSite.start();
});
afterEach(() => site.stop());

it('each plugin is loaded although others are broken, and all are there at the next start without the site', async () => {
  addPlugin(site.world, plugin('lab'));
  addPlugin(site.world, plugin('stuck', { methods: { begin: () => new Promise(() => undefined) as never } }));
  addPlugin(site.world, plugin('faulty', { methods: {} }));
  addPlugin(site.world, plugin('off', { methods: { begin: () => ({ disabled: true }) } }));
  addPlugin(site.world, plugin('plain', { handlers: { menu: { delegate: 'CoreMainMenuDelegate', method: 'show' } } }));
  const { menu } = plugin('').handlers;
  const numbered = { ...menu, displaydata: { ...menu.displaydata, icon: 5 as never } };
  addPlugin(site.world, plugin('mute', { lang: null as never, handlers: { menu: numbered, none: null as never } }));
  addPlugin(site.world, plugin('later', { handlers: { x: { delegate: 'CoreNewDelegate', displaydata: {} } } }));
  start();
  await signIn();
  await vi.waitFor(async () => expect(await entries()).toEqual(['The lab', 'plugin.mute.pluginname']));
  // A screen that can't draw one entry shows none of the others.
  const handlers = Object.values(services.get(CoreMainMenuDelegate).getEnabledHandlers());
  expect(handlers.map((handler) => typeof handler.getDisplayData().icon)).toEqual(['string', 'string']);
  // It is told after it is stored.
  await new Promise((resolve) => setTimeout(resolve, 300));

  site.faults.set('*', { kind: 'drop' });
  const next = start(services);
  await next.get(CoreSitesProvider).restoreSession();
  expect(await entries()).toEqual(['The lab', 'plugin.mute.pluginname']);
  next.get(CoreTranslateProvider).use({}, {}, 'de');
  expect(await entries()).toEqual(['Das lab', 'plugin.mute.pluginname']);

  // What has failed comes with the site.
  await vi.waitFor(() => expect(site.calls.filter((name) => name === 'tool_mobile_get_plugins')).toHaveLength(2));
  site.faults.clear();
  site.world.plugins!.find(({ addon }) => addon === 'faulty')!.methods['begin'] = () => ({});
  await next.get(CoreSitesProvider).getCurrentSite()!.read('core_site_get_info', {}, { getFromCache: 0 });
  await vi.waitFor(async () => expect(await entries()).toEqual(['Das faulty', 'Das lab', 'plugin.mute.pluginname']));
});

it('a site without plugins costs one call, and no new start', async () => {
  start();
  const demand = vi.spyOn(services.get(CoreRestartProvider), 'requireRestart');
  await signIn();
  const asked = () => site.calls.filter((name) => name.includes('plugin'));
  await vi.waitFor(() => expect(asked()).toHaveLength(1));
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(asked()).toEqual(['tool_mobile_get_plugins']);
  expect(demand).not.toHaveBeenCalled();
});

it('an account gets its plugins although the site of the one before is silent', async () => {
  const silent = await PracticeSite.start();
  silent.faults.set('tool_mobile_get_plugins', { kind: 'stall' });
  addPlugin(site.world, plugin('lab'));
  try {
    start();
    const sites = services.get(CoreSitesProvider);
    const { siteUrl, token } = await sites.getUserToken(silent.url, 'mina', 'practice');
    void services.get(CoreSitePluginsHelperProvider).update(await sites.newSite(siteUrl, token));
    await vi.waitFor(() => expect(silent.calls).toContain('tool_mobile_get_plugins'));
    void services.get(CoreSitePluginsHelperProvider).update(await signIn());
    await vi.waitFor(async () => expect(await entries()).toEqual(['The lab']));
  } finally {
    await silent.stop();
  }
});

it('asks once for each site before its programs run, as soon as there is another one', async () => {
  const other = await PracticeSite.start();
  addPlugin(site.world, plugin('lab'));
  const permission = () => services.get(CoreSitePluginsPermissionProvider);
  const confirm = () => vi.mocked(services.get(CoreDomUtilsProvider)).showConfirm;
  try {
    start();
    const siteId = await signIn();
    await services.get(CoreSitePluginsHelperProvider).update(siteId);
    expect(permission().isAllowed()).toBe(true);
    expect(confirm()).not.toHaveBeenCalled();

    // The second account comes later.
    start(services);
    const { siteUrl, token } = await services.get(CoreSitesProvider).getUserToken(other.url, 'mina', 'practice');
    const otherId = await services.get(CoreSitesProvider).newSite(siteUrl, token);

    const open = async (): Promise<void> => {
      start(services);
      confirm().mockReturnValue(new Promise(() => undefined));
      await services.get(CoreSitesProvider).loadSite(siteId);
      // Nobody waits for the answer, and what the site adds has its place already.
      expect(await entries()).toEqual(['The lab']);
    };
    await open();
    expect(permission().isAllowed()).toBeUndefined();
    let refuse!: () => void;
    confirm().mockReturnValueOnce(new Promise((_, reject) => (refuse = () => reject(new CoreCanceledError()))));
    const answers = [permission().ask(), permission().ask()];
    await vi.waitFor(() => expect(confirm()).toHaveBeenCalledOnce());
    refuse();
    expect(await Promise.all(answers)).toEqual([false, false]);

    await open();
    expect(await permission().ask()).toBe(false);
    expect(confirm()).not.toHaveBeenCalled();
    const loaded = vi.fn();
    services.get(CoreEventsProvider).on(CoreEventsProvider.SITE_PLUGINS_LOADED, loaded);
    await permission().answer(true);
    expect(permission().isAllowed()).toBe(true);
    await vi.waitFor(() => expect(loaded).toHaveBeenCalled());

    // Where the other site is gone there is nothing to decide, unless somebody has said no.
    vi.spyOn(services.get(CoreRestartProvider), 'restartIfDue').mockResolvedValue();
    await services.get(CoreSitesProvider).deleteSite(otherId);
    expect(await permission().find(siteId)).toBe(true);
    await permission().answer(false);
    expect(await permission().find(siteId)).toBe(false);
    await services.get(CoreSitesProvider).deleteSite(siteId);
    await permission().accountDeleted();
    expect(await permission().find(await signIn())).toBe(true);
  } finally {
    await other.stop();
  }
});

it('what a plugin adds elsewhere is left alone until somebody wants to see it', async () => {
  const displaydata = {};
  addPlugin(site.world, plugin('lab', { handlers: { row: { delegate: 'CoreCourseModuleDelegate', displaydata } } }));
  start();
  await services.get(CoreSitePluginsHelperProvider).update(await signIn());
  expect(await entries()).toEqual([]);
  const row = services.get(CoreSitePluginsProvider).getHandlerRecord('local_lab.lab.row');
  expect(row?.handlers).toBeUndefined();

  await services.get(CoreCourseModuleDelegate).updateEnabledHandlers();
  expect(services.get(CoreCourseModuleDelegate).getEnabledHandler('local_lab')?.name).toBe(row?.name);
});

it('unchanged plugins are asked for nothing, and one that the site has taken away goes', async () => {
  for (let number = 0; number < 50; number++) {
    addPlugin(site.world, plugin(`lab${number}`));
  }
  start();
  const siteId = await signIn();
  const helper = services.get(CoreSitePluginsHelperProvider);
  await helper.update(siteId);
  expect(await entries()).toHaveLength(50);

  const loaded = vi.fn();
  services.get(CoreEventsProvider).on(CoreEventsProvider.SITE_PLUGINS_LOADED, loaded);
  // The login has asked, too, and may still wait for its answer.
  await new Promise((resolve) => setTimeout(resolve, 500));
  loaded.mockClear();
  const before = site.calls.length;
  await helper.update(siteId);
  await new Promise((resolve) => setTimeout(resolve, 100));
  // The application asks once by itself, too.
  expect(site.calls.slice(before)).not.toContain('tool_mobile_get_plugin_content');
  expect(loaded).not.toHaveBeenCalled();

  site.world.plugins!.pop();
  await helper.update(siteId);
  await vi.waitFor(async () => expect(await entries()).toHaveLength(49));
});

it('shows a plugin as soon as somebody who has got the right to it refreshes something', async () => {
  const rights = { disabled: true };
  addPlugin(site.world, plugin('lab', { methods: { begin: () => ({ ...rights }) } }));
  start();
  const siteId = await signIn();
  await services.get(CoreSitePluginsHelperProvider).update(siteId);
  expect(await entries()).toEqual([]);

  rights.disabled = false;
  services.get(CoreEventsProvider).trigger(CoreEventsProvider.REFRESHED, {}, siteId);
  await vi.waitFor(async () => expect(await entries()).toEqual(['The lab']));
});

it('shows the plugins once the user has agreed to the policy of the site', async () => {
  addPlugin(site.world, plugin('lab'));
  const user = site.world.getUser('mina')!;
  user.mustAcceptPolicy = true;
  start();
  const siteId = await signIn();
  await services.get(CoreSitePluginsHelperProvider).update(siteId);

  user.mustAcceptPolicy = false;
  services.get(CoreEventsProvider).trigger(CoreEventsProvider.SESSION_RENEWED, {}, siteId);
  await vi.waitFor(async () => expect(await entries()).toEqual(['The lab']));
});

it('learns of new courses while the first screen loads', async () => {
  const restrict = { courses: [2] };
  addPlugin(site.world, plugin('lab', { methods: { begin: () => ({ restrict }) } }));
  start();
  const siteId = await signIn();
  await services.get(CoreSitePluginsHelperProvider).update(siteId);

  const next = start(services);
  restrict.courses = [2, 3];
  await next.get(CoreSitesProvider).restoreSession();
  next.get(CoreEventsProvider).trigger(CoreEventsProvider.MY_COURSES_CHANGED, { added: [{} as never] }, siteId);
  const known = (): unknown => next.get(CoreSitePluginsProvider).getHandlerRecord('local_lab.lab.menu')?.initResult;
  await vi.waitFor(() => expect(known()).toEqual({ restrict }));
});

it('keeps what a template shows when something else can not be read in its place', async () => {
  addPlugin(site.world, plugin('lab'));
  start();
  await signIn();
  const content = inServices(services, () => new CoreSitePluginsPluginContentComponent());
  const shown = { component: 'local_lab', method: 'show', args: { day: 1 } };
  Object.assign(content, shown).ngOnInit();
  await vi.waitFor(() => expect(content.content).toBe('Hello'));

  site.faults.set('*', { kind: 'drop' });
  content.updateContent({ day: 2 }, undefined, 'other');
  await vi.waitFor(() => expect(content.dataLoaded).toBe(true));
  expect(content).toMatchObject(shown);
  expect(content.loader.error).toBeUndefined();
});

it('asks again for all that plugins have shown once something was sent', async () => {
  addPlugin(site.world, plugin('lab', { handlers: {} }));
  start();
  await signIn();
  const plugins = services.get(CoreSitePluginsProvider);
  const show = async (): Promise<number> => {
    await plugins.getMethodContent('local_lab', 'show');

    return site.calls.filter((name) => name === 'tool_mobile_get_plugin_content').length;
  };
  expect([await show(), await show()]).toEqual([1, 1]);
  const sent = (): number => site.calls.filter((name) => name === 'core_site_get_info').length;
  const before = sent();
  const answer = site.hold('core_site_get_info');
  const sending = plugins.sendPluginWS('core_site_get_info', {}, 'a call');
  await vi.waitFor(() => expect(sent()).toBe(before + 1));
  // Somebody looks before the site has done it.
  expect(await show()).toBe(2);
  answer();
  await sending;
  expect(await show()).toBe(3);
});

it('opens nothing for those who have not waited for an answer', async () => {
  const push = vi.fn();
  start(undefined, [
    { provide: ElementRef, useValue: new ElementRef(document.createElement('button')) },
    { provide: CoreNavController, useValue: { push } },
  ]);
  await signIn();
  const loading = { dismiss: vi.fn(), throwIfAbandoned: vi.fn(), isAbandoned: false };
  vi.mocked(services.get(CoreDomUtilsProvider)).showModalLoading.mockReturnValue(loading);
  const link = inServices(services, () => new CoreSitePluginsCallWSNewContentDirective());
  link.name = 'core_site_get_info';
  const tap = (): Promise<void> => link.clicked(new Event('click'));

  const answer = site.hold('core_site_get_info');
  const first = tap();
  await tap();
  loading.isAbandoned = true;
  loading.throwIfAbandoned.mockImplementationOnce(() => {
    throw new CoreCanceledError();
  });
  answer();
  await first;
  expect(push).not.toHaveBeenCalled();
  await tap();
  expect(push).toHaveBeenCalledOnce();
});

it('sends the nearest form, where one template is on a page several times', () => {
  const block = (id: string): string =>
    `<core-compile-html><form id="${id}" name="note"><i></i></form><b></b></core-compile-html>`;
  document.body.innerHTML = `<div class="ion-page">${block('first')}${block('second')}<u></u></div>`;
  const sent = (selector: string): unknown => {
    const element = [...document.querySelectorAll<HTMLElement>(selector)].pop()!;

    return formData({ getDataFromForm: ({ id }: HTMLFormElement) => ({ id }) } as never, element, 'note');
  };
  expect(['i', 'b', 'u'].map(sent)).toEqual([{ id: 'second' }, { id: 'second' }, { id: 'first' }]);
});

it('passes on the data that a template names, and knows for whom a handler is', async () => {
  start();
  await signIn();
  const plugins = services.get(CoreSitePluginsProvider);
  expect(plugins.loadOtherDataInArgs(undefined, { userid: 3, other: 4 }, ['userid'])).toEqual({ userid: 3 });
  expect(plugins.loadOtherDataInArgs({ a: 1 }, { b: 2 }, 'b, c')).toEqual({ a: 1, b: 2, c: undefined });

  const mina = site.world.getUser('mina')!.id;
  expect(plugins.isHandlerEnabledForUser(mina, true)).toBe(true);
  expect(plugins.isHandlerEnabledForUser(mina + 1, true)).toBe(false);
  expect(plugins.isHandlerEnabledForUser(mina, false, { users: [mina + 1] })).toBe(false);
  expect(await plugins.isHandlerEnabledForCourse(2, true)).toBe(true);
  expect(await plugins.isHandlerEnabledForCourse(2, true, { courses: [3] })).toBe(false);
  expect(await plugins.isHandlerEnabledForCourse(4, true)).toBe(false);
  expect(await plugins.isHandlerEnabledForCourse(undefined, false)).toBe(true);
});
