import type { PackageFolders } from './places';

interface DeviceBridge {
  exec(success: () => void, failure: (reason: unknown) => void, plugin: string, action: string, args: unknown[]): void;
}

/**
 * On a phone our own plugin (`phone/packages`) answers all names below the application's own host. There a package finds
 * its files without a service worker.
 *
 * @param name Of the package on that origin.
 */
export async function openFolders(origin: string, name: string, folders: PackageFolders): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    const host = origin.split('//')[1];
    (window.cordova as DeviceBridge).exec(resolve, reject, 'PackageHosts', 'open', [host, name, folders]);
  });
}
