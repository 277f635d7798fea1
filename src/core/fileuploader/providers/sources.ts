/*
 * Offers the ways to take a file that suit the device and the wanted types, and brings their
 * outcomes into one form. `getAvailable` builds the list from the platform, the recorders and the
 * shared files; nothing opens until the caller runs `choose` on one of its entries. Errors of the
 * camera and capture plugins pass through `treatCancel`, so that backing out ends in a
 * `CoreCanceledError` while a real failure keeps its own error. The file dialog works outside the
 * class, and its one pending choice is shared by the whole module.
 */
import { Injectable, inject } from '@angular/core';
import type { MediaFile } from '@awesome-cordova-plugins/media-capture/ngx';

import { CoreCanceledError } from '@classes/errors';
import { CoreSharedFilesProvider } from '@core/sharedfiles/providers/sharedfiles';
import { Camera, MediaCapture } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

/** A file that the user has chosen: its content, or where the device keeps it. */
export type CoreChosenFile = File | { url: string; name?: string };

export interface CoreFileSource {
  /** Translation key. */
  title: string;
  icon: string;
  choose(mimetypes: string[]): Promise<CoreChosenFile>;
}

const PHOTO_QUALITY = 80;
/** How the plugins say that the user changed their mind. */
const CANCELLED = /cancel|no (image|picture|video) selected|has no access to assets/i;
const CAPTURE_CANCELLED = 3;

/** The places that the user can take a file from. */
@Injectable({ providedIn: 'root' })
export class CoreFileSources {
  private readonly app = inject(CoreAppProvider);
  private readonly camera = inject(Camera);
  private readonly mediaCapture = inject(MediaCapture);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sharedFiles = inject(CoreSharedFilesProvider);

  /** @param mimetypes What the file may be; empty for anything. */
  async getAvailable(mimetypes: string[]): Promise<CoreFileSource[]> {
    // With `['image/png', 'application/pdf']` this accepts `image` but neither `video` nor
    // `audio`. An entry that is not written as a kind and a slash, such as `.pdf`, matches none of
    // them.
    const accepts = (kind: string): boolean =>
      !mimetypes.length || mimetypes.some((type) => type.startsWith(`${kind}/`));
    const { camera, microphone } = await this.findRecorders();
    // A source whose condition fails leaves `false` in its place, which the filter below takes
    // out, so the order here is the order of the result. `pickFile` gets its types from the caller
    // of `choose`; the arrow functions ignore that argument and keep to what `getAvailable` was
    // given.
    const sources: (CoreFileSource | false)[] = [
      { title: 'core.fileuploader.file', icon: 'document', choose: pickFile },
      this.app.isMobile() &&
        (accepts('image') || accepts('video')) && {
          title: 'core.fileuploader.photoalbums',
          icon: 'images',
          choose: () => this.takeFromAlbum(accepts('image'), accepts('video')),
        },
      camera &&
        accepts('image') && { title: 'core.fileuploader.camera', icon: 'camera', choose: () => this.takePhoto() },
      camera &&
        accepts('video') && {
          title: 'core.fileuploader.video',
          icon: 'videocam',
          choose: () => this.record(() => this.mediaCapture.captureVideo({ limit: 1 })),
        },
      microphone &&
        accepts('audio') && {
          title: 'core.fileuploader.audio',
          icon: 'mic',
          choose: () => this.record(() => this.mediaCapture.captureAudio({ limit: 1 })),
        },
      (await this.sharedFiles.hasSharedFiles()) && {
        title: 'core.fileuploader.sharedfiles',
        icon: 'folder',
        choose: () => this.takeSharedFile(mimetypes),
      },
    ];

    return sources.filter((source) => !!source);
  }

  private async findRecorders(): Promise<{ camera: boolean; microphone: boolean }> {
    // On mobile the list stays undefined, and both recorders count as present without asking.
    // Elsewhere a browser without `mediaDevices`, or one that fails to list them, gives an empty
    // list, so neither recorder is offered.
    const devices = this.app.isMobile()
      ? undefined
      : ((await navigator.mediaDevices?.enumerateDevices().catch(() => [])) ?? []);
    const has = (kind: MediaDeviceKind): boolean => !devices || devices.some((device) => device.kind === kind);

    return { camera: has('videoinput'), microphone: has('audioinput') };
  }

  private async takePhoto(): Promise<CoreChosenFile> {
    const { DestinationType, EncodingType, PictureSourceType } = this.camera;

    return {
      url: await this.camera
        .getPicture({
          quality: PHOTO_QUALITY,
          sourceType: PictureSourceType.CAMERA,
          destinationType: DestinationType.FILE_URI,
          encodingType: EncodingType.JPEG,
          correctOrientation: true,
        })
        .catch(treatCancel),
    };
  }

  /**
   * At least one of the two must be true, which `getAvailable` sees to: the last case of
   * `mediaType` takes "no videos" to mean pictures.
   */
  private async takeFromAlbum(pictures: boolean, videos: boolean): Promise<CoreChosenFile> {
    const { DestinationType, MediaType, PictureSourceType } = this.camera;

    return {
      url: await this.camera
        .getPicture({
          sourceType: PictureSourceType.PHOTOLIBRARY,
          destinationType: DestinationType.FILE_URI,
          mediaType: pictures && videos ? MediaType.ALLMEDIA : videos ? MediaType.VIDEO : MediaType.PICTURE,
        })
        .catch(treatCancel),
    };
  }

  private async record(capture: () => Promise<unknown>): Promise<CoreChosenFile> {
    // `treatCancel` always throws, so a failed capture never reaches the destructuring. Both
    // callers set a limit of 1, hence only the first recording is read.
    const [recording] = (await capture().catch(treatCancel)) as (MediaFile & { localURL?: string })[];

    // On iOS the full path is no address.
    return { url: recording.localURL ?? recording.fullPath, name: recording.name };
  }

  private async takeSharedFile(mimetypes: string[]): Promise<CoreChosenFile> {
    const { data } = await this.navigator.openModal('CoreSharedFilesListPage', {
      isModal: true,
      pick: true,
      mimetypes: mimetypes.length ? mimetypes : undefined,
    });
    // A modal that closes without data counts as backing out, just like a cancelled plugin.
    if (!data) {
      throw new CoreCanceledError();
    }

    return { url: data.nativeURL, name: data.name };
  }
}

/**
 * Takes errors of any shape. The string `'No Image Selected'` has no `message`, so its own text is
 * tested; `{ code: 3 }` is known by its code, even without words. The return type `never` lets the
 * `catch` calls keep the type of the plugin's answer.
 */
function treatCancel(error: unknown): never {
  const { code, message } = (typeof error === 'object' && error ? error : {}) as { code?: unknown; message?: string };
  const isCancelled = Number(code) === CAPTURE_CANCELLED || CANCELLED.test(message ?? String(error));

  throw isCancelled ? new CoreCanceledError() : error;
}

/**
 * Ends the latest choice. It stays set after that choice is settled, where one more call changes
 * nothing: the input is already gone, and a settled promise ignores `reject`.
 */
let abandon: (() => void) | undefined;

/** The web view's own dialog. It doesn't always tell when it is closed, so a new choice ends the one before it. */
function pickFile(mimetypes: string[]): Promise<File> {
  abandon?.();

  return new Promise((resolve, reject) => {
    const input = document.createElement('input');
    input.type = 'file';
    input.accept = mimetypes.join(',');
    input.hidden = true;
    abandon = () => {
      input.remove();
      reject(new CoreCanceledError());
    };
    input.addEventListener('cancel', abandon);
    input.addEventListener('change', () => {
      if (input.files?.length) {
        resolve(input.files[0]);
      }
      // After a `resolve` this only removes the input, as the later `reject` has no effect.
      // Without a file it cancels the choice.
      abandon!();
    });
    document.body.append(input);
    input.click();
  });
}
