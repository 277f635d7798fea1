import { Component, EventEmitter, Input, Output, inject } from '@angular/core';
import { DomSanitizer, type SafeResourceUrl } from '@angular/platform-browser';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { type Flag, flag } from '@classes/flag';

/** Shows a web page inside a screen. */
@Component({
  selector: 'core-iframe',
  imports: [IonSpinner],
  templateUrl: 'iframe.html',
  styleUrl: 'iframe.scss',
})
export class CoreIframeComponent {
  @Input() iframeWidth?: string | number | null;
  @Input() iframeHeight?: string | number | null;
  @Input({ transform: flag }) allowFullscreen: Flag = false;
  @Output() readonly loaded = new EventEmitter<void>();

  loading = true;
  safeUrl?: SafeResourceUrl;

  private readonly sanitizer = inject(DomSanitizer);

  /** The empty text makes the frame leave its page. */
  @Input() set src(address: string | null | undefined) {
    this.safeUrl = this.sanitizer.bypassSecurityTrustResourceUrl(/^\s*javascript:/i.test(address ?? '') ? '' : (address ?? ''));
  }

  frameLoaded(): void {
    this.loading = false;
    this.loaded.emit();
  }
}
