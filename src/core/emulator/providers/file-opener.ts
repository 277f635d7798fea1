import { Injectable, inject } from '@angular/core';

import { desktopShell } from '@platform/environment';
import { originalName } from '@platform/files/addresses';
import { StoredFilesServer } from '@platform/files/stored-files-server';
import { FileOpener } from '@platform/plugins';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { onlyOnDevices } from './badge';

/** What a web view can show by itself; it hands the rest to the user's programs as a download. */
const SHOWN = /^(application\/pdf|text\/|image\/|video\/|audio\/)/;

/** Opens stored files in a tab of their own, or gives them to the user. The desktop shell opens what it saves. */
@Injectable()
export class FileOpenerMock extends FileOpener {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly server = inject(StoredFilesServer);
  private readonly translate = inject(CoreTranslateProvider);

  override async open(filePath: string, fileMIMEType: string): Promise<void> {
    const name = originalName(decodeURIComponent(filePath.slice(filePath.lastIndexOf('/') + 1)));

    await this.server.ready();

    // Browsers open a tab only for a tap of the user, and a long download lets that be forgotten.
    if (navigator.userActivation && !navigator.userActivation.isActive) {
      await this.domUtils.showConfirm(
        this.translate.instant('core.fileready', { name }),
        undefined,
        this.translate.instant('core.openfile'),
      );
    }

    const link = document.createElement('a');
    link.href = filePath;
    link.rel = 'noopener';
    if (SHOWN.test(fileMIMEType) && !desktopShell()) {
      link.target = '_blank';
    } else {
      link.download = name;
    }
    link.click();
  }

  override showOpenWithDialog(filePath: string, fileMIMEType: string): Promise<void> {
    return this.open(filePath, fileMIMEType);
  }

  override uninstall(_packageId: string): Promise<any> {
    return onlyOnDevices('uninstall');
  }

  override appIsInstalled(_packageId: string): Promise<any> {
    return onlyOnDevices('appIsInstalled');
  }
}
