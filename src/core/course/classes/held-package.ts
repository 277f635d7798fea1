import { DestroyRef, inject } from '@angular/core';

import { type CorePackageOwner, CorePackageStore, type CoreStoredPackage } from '@providers/packages/store';

/** The version of a package that a screen shows. It stays on the device until the screen shows another one or closes. */
export class CoreHeldPackage {
  private readonly packages = inject(CorePackageStore);
  private folder?: string;
  private letGo?: () => void;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.letGo?.());
  }

  show(owner: CorePackageOwner, stored: CoreStoredPackage | undefined): void {
    if (stored?.folder !== this.folder) {
      const release = this.letGo;
      this.letGo = stored && this.packages.hold(owner, stored);
      this.folder = stored?.folder;
      release?.();
    }
  }
}
