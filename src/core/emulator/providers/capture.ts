import { Injectable, inject } from '@angular/core';
import type { CameraOptions } from '@awesome-cordova-plugins/camera/ngx';
import type { CaptureAudioOptions, CaptureVideoOptions, MediaFile } from '@awesome-cordova-plugins/media-capture/ngx';

import { Camera, MediaCapture } from '@platform/plugins';
import { CoreFileProvider } from '@providers/file';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

export type CoreCaptureKind = 'image' | 'audio' | 'video';

/** What the capture page is opened with. */
export interface CoreCaptureParams {
  kind: CoreCaptureKind;
  /** The longest recording, in milliseconds. */
  maxTime?: number;
  /** Of a picture, from 0 to 1. */
  quality?: number;
}

/** Why there is no capture, in the words of the device's plugins. */
export interface CoreCaptureFailure {
  code: number;
  message: string;
  cameraMessage: string;
}

const PICTURE_QUALITY = 0.8;
const PICTURE_ROLE = 'success';

/** Captures pictures, sound and video where there is no device to ask: with the web view's own camera and microphone. */
@Injectable({ providedIn: 'root' })
export class CoreEmulatorCaptureHelperProvider {
  private readonly file = inject(CoreFileProvider);
  private readonly navigator = inject(CoreNavigatorProvider);

  /** Resolves with the captured file, which lies in the temporary folder, and rejects with a `CoreCaptureFailure`. */
  async capture(params: CoreCaptureParams): Promise<MediaFile> {
    const { data, role } = await this.navigator.openModal('CoreEmulatorCaptureMediaPage', { ...params });
    if (role !== PICTURE_ROLE) {
      throw data ?? ({ code: 3, message: 'Canceled.', cameraMessage: 'Camera cancelled' } satisfies CoreCaptureFailure);
    }

    const media = data as File;
    const entry = await this.file.writeFile(`${CoreFileProvider.TMPFOLDER}/capture/${media.name}`, media);

    return {
      name: media.name,
      fullPath: entry.toURL(),
      type: media.type,
      size: media.size,
      lastModifiedDate: new Date(media.lastModified),
      getFormatData: (_done, fail) => fail?.({ code: 20 }),
    };
  }
}

/** The device's camera, over that of the web view. */
@Injectable()
export class CameraMock extends Camera {
  // Whoever asks for a picture takes the plugin's numbers from here.
  override readonly DestinationType = { DATA_URL: 0, FILE_URI: 1, NATIVE_URI: 2 };
  override readonly EncodingType = { JPEG: 0, PNG: 1 };
  override readonly MediaType = { PICTURE: 0, VIDEO: 1, ALLMEDIA: 2 };
  override readonly PictureSourceType = { PHOTOLIBRARY: 0, CAMERA: 1, SAVEDPHOTOALBUM: 2 };

  private readonly helper = inject(CoreEmulatorCaptureHelperProvider);
  private readonly file = inject(CoreFileProvider);

  override async getPicture(options: CameraOptions = {}): Promise<string> {
    const quality = options.quality ? options.quality / 100 : PICTURE_QUALITY;
    const picture = await this.helper.capture({ kind: 'image', quality }).catch((failure: CoreCaptureFailure) => {
      throw failure.cameraMessage;
    });
    if (options.destinationType !== this.DestinationType.DATA_URL) {
      return picture.fullPath;
    }
    const data = await this.file.readFile<string>(
      `${CoreFileProvider.TMPFOLDER}/capture/${picture.name}`,
      CoreFileProvider.FORMATDATAURL,
    );

    return data.slice(data.indexOf(',') + 1);
  }

  override async cleanup(): Promise<void> {
    // The temporary folder is emptied at every start.
  }
}

/** The device's recorder, over the camera and the microphone of the web view. */
@Injectable()
export class MediaCaptureMock extends MediaCapture {
  private readonly helper = inject(CoreEmulatorCaptureHelperProvider);

  override async captureAudio({ duration }: CaptureAudioOptions = {}): Promise<MediaFile[]> {
    return [await this.helper.capture({ kind: 'audio', maxTime: duration && duration * 1000 })];
  }

  override async captureVideo({ duration }: CaptureVideoOptions = {}): Promise<MediaFile[]> {
    return [await this.helper.capture({ kind: 'video', maxTime: duration && duration * 1000 })];
  }

  override async captureImage(): Promise<MediaFile[]> {
    return [await this.helper.capture({ kind: 'image' })];
  }
}
