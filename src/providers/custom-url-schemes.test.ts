import { Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';

import { createServices } from '../testing/services';
import { CoreCustomURLSchemesProvider } from './custom-url-schemes';
import { CoreInitDelegate } from './init';
import { CoreNavigatorProvider } from './nav/navigator';

it('keeps a link that starts the application until the start page has decided where that opens', async () => {
  const changes = new Subject<void>();
  const getRootPage = vi.fn((): { name: string } | undefined => undefined);
  const services = createServices([{ provide: CoreNavigatorProvider, useValue: { changes, getRootPage } }]);
  const open = vi.fn(async () => undefined);
  const links = services.get(CoreCustomURLSchemesProvider);
  links.register('open', open);
  const opening = links.handleLaunchUrl('calvenor://open?url=x');
  await services.get(CoreInitDelegate).executeInitProcesses();

  for (const name of [undefined, 'CoreLoginInitPage', 'CoreMainMenuPage']) {
    await new Promise((resolve) => setTimeout(resolve));
    expect(open).not.toHaveBeenCalled();
    getRootPage.mockReturnValue(name ? { name } : undefined);
    changes.next();
  }
  await opening;
  expect(open).toHaveBeenCalledOnce();
});
