// @vitest-environment jsdom
import { ElementRef } from '@angular/core';
import { expect, test, vi } from 'vitest';

import { CoreAppProvider } from '@providers/app';
import { CoreFeaturesProvider } from '@providers/features';
import { CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../../../../../testing/services';
import { AddonModChoiceModule } from '../../choice.module';
import { AddonModChoiceIndexComponent } from './index';

test('an answer from a device that was offline replaces none that was given later', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/choice'] });
  const { id, instance, data } = site.world
    .getModules('choice')
    .find(({ name }) => name === 'Which evening for the lab?')!;
  const [monday, , thursday] = data.options.map((option: { id: number }) => option.id);
  data.options[1].maxanswers = 5;
  const wednesday = data.options[1].id;
  const counting = () => data.answers.get(site.world.getUser('mina')!.id);
  const chooseOnLaptop = (option: number) => site.callAs('mina', 'mod_choice_answer', { cmid: id, options: [option] });

  const page = new CorePageVisibility();
  page.setShown(true);
  const services = createServices([
    { provide: ElementRef, useValue: { nativeElement: document.body } },
    { provide: CorePageVisibility, useValue: page },
  ]);
  services.get(CoreFeaturesProvider).add([AddonModChoiceModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const phone = inServices(services, () => new AddonModChoiceIndexComponent());
  Object.assign(phone, { module: { id, instance }, courseId: 2 });
  phone.ngOnInit();
  await vi.waitFor(() => expect(phone.content.value).toBeDefined());
  const isOnline = vi.spyOn(services.get(CoreAppProvider), 'isOnline');
  const choose = async (option: number) => {
    phone.selectedOption.id = option;
    await phone.save();
  };
  const connect = async () => {
    isOnline.mockReturnValue(true);
    await services.get(CoreOfflineQueue).sendAll(siteId);
  };

  isOnline.mockReturnValue(false);
  await choose(wednesday);
  await choose(monday);
  await chooseOnLaptop(thursday);
  await connect();
  expect(counting()).toEqual([thursday]);
  await vi.waitFor(() => expect(phone.selectedOption.id).toBe(thursday));
  expect(phone.refused).toMatchObject([{ work: { options: [monday] }, problem: { theirs: { options: [thursday] } } }]);

  // Who has seen both may choose, and changes that again before the site has heard of it.
  isOnline.mockReturnValue(false);
  await choose(monday);
  expect(phone.refused).toEqual([]);
  await choose(wednesday);
  await connect();
  expect(counting()).toEqual([wednesday]);
  await site.stop();
});
