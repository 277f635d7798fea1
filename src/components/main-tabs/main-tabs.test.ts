/*
 * Checks that selectFirst goes by where the tabs' elements stand, not by the order of the add
 * calls, with plain objects as tabs and a fake element that supplies the page order.
 */
import { ElementRef } from '@angular/core';
import { expect, it, vi } from 'vitest';

import { CoreHistoryProvider } from '@providers/nav/history';

import { createServices, inServices } from '../../testing/services';
import type { CoreMainTabComponent } from './main-tab';
import { CoreMainTabsComponent } from './main-tabs';

it('begins with the tab that stands first, though it joined after the others in the same moment', () => {
  const tab = (id: string, show = true): CoreMainTabComponent =>
    ({ id, enabled: show, show }) as Partial<CoreMainTabComponent> as CoreMainTabComponent;
  const [redirect, more, dashboard, tags] = [tab('redirect', false), tab('more'), tab('dashboard'), tab('tags')];
  const element = { querySelectorAll: () => [redirect, dashboard, tags, more] };
  const services = createServices([
    { provide: ElementRef, useValue: new ElementRef(element) },
    { provide: CoreHistoryProvider, useValue: {} },
  ]);
  const tabs = inServices(services, () => new CoreMainTabsComponent());
  const select = vi.spyOn(tabs, 'select').mockResolvedValue();

  [redirect, more, dashboard, tags].forEach((each) => tabs.add(each));
  // Runs before the microtasks queued by add, so selectFirst has to sort for itself. Redirect
  // comes first but is neither enabled nor shown, which leaves dashboard.
  tabs.selectFirst();

  expect(select).toHaveBeenCalledWith(dashboard);
});
