import { Component, type ElementRef, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { CoreCaptureFailure, CoreCaptureParams } from '../../providers/capture';
import { CoreAudioDrawer } from './audio-drawer';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreEmulatorCaptureMediaPage: CoreCaptureParams;
  }
}

const CANCELLED: CoreCaptureFailure = { code: 3, message: 'Canceled.', cameraMessage: 'Camera cancelled' };

/** Takes a picture, or records sound or video, and shows it before it is used. */
@Component({
  selector: 'page-core-emulator-capture-media',
  imports: [CoreComponentsModule, CorePipesModule, IonButton, IonContent, IonFooter, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'capture-media.html',
  styleUrl: 'capture-media.scss',
})
export class CoreEmulatorCaptureMediaPage implements OnInit, OnDestroy {
  @ViewChild('streamVideo') streamVideo?: ElementRef<HTMLVideoElement>;
  @ViewChild('streamAudio') streamAudio?: ElementRef<HTMLCanvasElement>;
  @ViewChild('previewVideo') previewVideo?: ElementRef<HTMLVideoElement>;
  @ViewChild('previewAudio') previewAudio?: ElementRef<HTMLAudioElement>;

  readonly isImage: boolean;
  readonly isAudio: boolean;
  readonly isVideo: boolean;
  readonly maxTime?: number;

  /** There is something to capture: a camera takes a moment until it shows a picture. */
  isReady = false;
  isCapturing = false;
  hasCaptured = false;
  resetChrono = false;
  mediaBlob?: Blob;
  mediaUrl = '';

  private readonly params = inject(CoreNavParams<'CoreEmulatorCaptureMediaPage'>).data as CoreCaptureParams;
  private readonly modal = inject(CoreModalRef);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private audioDrawer?: CoreAudioDrawer;
  private recorder?: MediaRecorder;
  private stream?: MediaStream;
  /** The picture, or the sound where there is none. */
  private track?: MediaStreamTrack;
  private isDestroyed = false;

  constructor() {
    this.isImage = this.params.kind === 'image';
    this.isAudio = this.params.kind === 'audio';
    this.isVideo = this.params.kind === 'video';
    this.maxTime = this.params.maxTime;
  }

  /** Label of the action button. */
  get title(): string {
    return this.isCapturing ? 'core.emulator.stop' : this.isImage ? 'core.emulator.takephoto' : 'core.emulator.record';
  }

  get icon(): string {
    return this.isCapturing ? 'stop' : this.isImage ? 'camera' : this.isAudio ? 'mic' : 'videocam';
  }

  async ngOnInit(): Promise<void> {
    try {
      const stream = await navigator.mediaDevices.getUserMedia({
        audio: !this.isImage,
        video: !this.isAudio && { facingMode: 'environment', width: { ideal: 1920 }, height: { ideal: 1080 } },
      });
      if (this.isDestroyed) {
        stop(stream);

        return;
      }
      this.stream = stream;
      [this.track] = this.isAudio ? stream.getAudioTracks() : stream.getVideoTracks();
      this.track.addEventListener('ended', () => this.endWithTrack());
    } catch {
      await this.fail();

      return;
    }

    if (this.streamVideo) {
      this.streamVideo.nativeElement.srcObject = this.stream;
    }
    if (this.streamAudio) {
      this.audioDrawer = new CoreAudioDrawer(this.stream, this.streamAudio.nativeElement);
      this.audioDrawer.start();
      this.isReady = true;
    }
  }

  ngOnDestroy(): void {
    this.isDestroyed = true;
    this.recorder = undefined;
    this.audioDrawer?.destroy();
    stop(this.stream);
    URL.revokeObjectURL(this.mediaUrl);
  }

  async actionClicked(): Promise<void> {
    if (this.isCapturing) {
      this.stopCapturing();
    } else if (this.isImage) {
      await this.takePicture();
    } else {
      this.startRecording();
    }
  }

  stopCapturing(): void {
    if (this.isCapturing) {
      this.isCapturing = false;
      this.recorder?.stop();
    }
  }

  discard(): void {
    this.previewVideo?.nativeElement.pause();
    this.previewAudio?.nativeElement.pause();
    void this.streamVideo?.nativeElement.play();
    this.audioDrawer?.start();
    this.hasCaptured = false;
    this.isCapturing = false;
    this.resetChrono = true;
    this.mediaBlob = undefined;
    this.endWithTrack();
  }

  async done(): Promise<void> {
    const { mediaBlob } = this;
    if (mediaBlob) {
      const type = mediaBlob.type.replace(/;.*/, '');
      const extension = this.mimetypeUtils.getExtensionsOfMimetype(type)[0] ?? type.replace(/.*\//, '');
      const now = this.timeUtils.now();
      const time = new Date(now - new Date(now).getTimezoneOffset() * 60000);
      const stamp = time.toISOString().slice(0, 19).replace('T', ' ').replace(/:/g, '.');

      await this.dismissWithData(
        new File([mediaBlob], `${this.translate.instant(`core.emulator.${this.params.kind}`)} ${stamp}.${extension}`, {
          type,
        }),
      );
    }
  }

  async cancel(): Promise<void> {
    await this.dismissWithError(CANCELLED);
  }

  /** The user may take the permission back. What is being recorded then ends by itself, and stays. */
  private endWithTrack(): void {
    if (this.track?.readyState === 'ended' && !this.isCapturing && !this.hasCaptured) {
      void this.fail();
    }
  }

  private async fail(): Promise<void> {
    this.domUtils.showErrorModal(this.isAudio ? 'core.emulator.nomicrophone' : 'core.emulator.nocamera', true);
    // The user knows why by now, and needn't hear it again from whoever has opened this page.
    await this.cancel();
  }

  private async dismissWithData(data: File): Promise<void> {
    await this.modal.dismiss(data, 'success');
  }

  private async dismissWithError(error: CoreCaptureFailure): Promise<void> {
    await this.modal.dismiss(error, 'error');
  }

  private async takePicture(): Promise<void> {
    const video = this.streamVideo!.nativeElement;
    const canvas = document.createElement('canvas');
    canvas.width = video.videoWidth;
    canvas.height = video.videoHeight;
    canvas.getContext('2d')!.drawImage(video, 0, 0);

    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', this.params.quality));
    if (blob) {
      video.pause();
      this.review(blob);
    }
  }

  private startRecording(): void {
    const chunks: Blob[] = [];
    const recorder = new MediaRecorder(this.stream!);
    recorder.addEventListener('dataavailable', ({ data }) => chunks.push(data));
    recorder.addEventListener('stop', () => {
      // Leaving the page stops the recorder as well.
      if (this.recorder === recorder) {
        this.review(new Blob(chunks, { type: recorder.mimeType || chunks[0]?.type }));
      }
    });
    this.recorder = recorder;
    this.resetChrono = false;
    this.isCapturing = true;
    recorder.start();
  }

  private review(blob: Blob): void {
    URL.revokeObjectURL(this.mediaUrl);
    this.mediaUrl = URL.createObjectURL(blob);
    this.mediaBlob = blob;
    this.audioDrawer?.stop();
    this.isCapturing = false;
    this.hasCaptured = true;
  }
}

function stop(stream?: MediaStream): void {
  stream?.getTracks().forEach((track) => track.stop());
}
