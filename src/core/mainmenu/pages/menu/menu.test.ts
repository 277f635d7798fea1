import { ChangeDetectorRef } from '@angular/core';
import { expect, it, vi } from 'vitest';

import { CoreEventsProvider } from '@providers/events';
import { CoreNavParams } from '@providers/nav/page-view';

import { createServices, inServices } from '../../../../testing/services';
import { CoreMainMenuDelegate } from '../../providers/delegate';
import { CoreMainMenuProvider } from '../../providers/mainmenu';
import { CoreMainMenuPage } from './menu';

it('opens with a page that was asked for while its entries were still being worked out', async () => {
  const services = createServices([
    { provide: ChangeDetectorRef, useValue: { detectChanges: () => undefined } },
    { provide: CoreNavParams, useValue: new CoreNavParams({}) },
    { provide: CoreMainMenuProvider, useValue: { getNumItems: () => 4 } },
  ]);
  const areHandlersLoaded = vi.spyOn(services.get(CoreMainMenuDelegate), 'areHandlersLoaded').mockReturnValue(false);
  const page = inServices(services, () => new CoreMainMenuPage());
  const tabBar = { selectFirst: vi.fn(), selectRedirect: vi.fn() };
  Object.assign(page, { tabBar });
  page.ionViewDidEnter();

  const target = { redirectPage: 'CoreUserProfilePage', redirectParams: { userId: 3 } };
  services.get(CoreEventsProvider).trigger(CoreEventsProvider.LOAD_PAGE_MAIN_MENU, target, '');
  areHandlersLoaded.mockReturnValue(true);
  await services.get(CoreMainMenuDelegate).updateEnabledHandlers();

  await vi.waitFor(() => expect(tabBar.selectRedirect).toHaveBeenCalledOnce());
  expect(tabBar.selectFirst).not.toHaveBeenCalled();
  expect(page).toMatchObject(target);
});
