import { NgModule, inject } from '@angular/core';

import { CoreFilterDelegate } from '@providers/filter/delegate';

import { CoreFilterLinksHandler } from './handlers/links';
import { CoreFilterMathematicsHandler } from './handlers/mathematics';
import { CoreFilterMultilangHandler } from './handlers/multilang';

@NgModule()
export class CoreFilterModule {
  constructor() {
    const delegate = inject(CoreFilterDelegate);
    delegate.registerHandler(inject(CoreFilterMultilangHandler));
    delegate.registerHandler(new CoreFilterLinksHandler());
    delegate.registerHandler(inject(CoreFilterMathematicsHandler));
  }
}
