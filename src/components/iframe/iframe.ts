import {
  type AfterViewInit,
  Component,
  type ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  ViewChild,
  inject,
} from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { type Flag, flag } from '@classes/flag';
import { injectPageNav } from '@directives/page-nav';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAppProvider } from '@providers/app';
import type { CorePackageOptions } from '@providers/packages/frames';
import { CoreSitesProvider } from '@providers/sites';
import { CoreIframeUtilsProvider, isRemote } from '@providers/utils/iframe';
import { CoreUtilsProvider } from '@providers/utils/utils';

/** Many pages wait for something that never comes; by then they have long been readable. */
const PATIENCE = 15000;

/** Shows a web page inside a screen. */
@Component({
  selector: 'core-iframe',
  imports: [CoreTranslatePipe, IonSpinner],
  templateUrl: 'iframe.html',
  styleUrl: 'iframe.scss',
})
export class CoreIframeComponent implements AfterViewInit, OnChanges, OnDestroy {
  /** A CSS length, or a number of pixels. */
  @Input() iframeWidth?: string | number | null;
  @Input() iframeHeight?: string | number | null;
  @Input({ transform: flag }) allowFullscreen: Flag = false;
  /** What a learning package gets. Further pages of the package use the same. */
  @Input() package: CorePackageOptions = {};
  /** The page is there. Of a package's page the address comes too: links in it may lead to others. */
  @Output() readonly loaded = new EventEmitter<string | undefined>();

  @ViewChild('iframe', { static: true }) iframe!: ElementRef<HTMLIFrameElement>;

  loading = true;
  isOffline = false;
  /** Only the browser can show it. */
  isDocument = false;
  /** The page is shown, but what it does by itself isn't there. */
  lacksScripts = false;

  private readonly app = inject(CoreAppProvider);
  private readonly getNav = injectPageNav();
  private readonly iframeUtils = inject(CoreIframeUtilsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly utils = inject(CoreUtilsProvider);
  protected address = '';
  private patience?: ReturnType<typeof setTimeout>;

  /** The empty text makes the frame leave its page. */
  @Input() set src(address: string | null | undefined) {
    this.address = isScript(address ?? '') ? '' : (address ?? '');
  }

  ngOnChanges({ src }: SimpleChanges): void {
    const { nativeElement } = this.iframe;
    if (this.allowFullscreen) {
      nativeElement.setAttribute('allowfullscreen', 'allowfullscreen');
    } else {
      nativeElement.removeAttribute('allowfullscreen');
    }
    if (src) {
      this.load();
    }
  }

  ngAfterViewInit(): void {
    this.iframeUtils.treatFrame(this.iframe.nativeElement, this.getNav());
  }

  ngOnDestroy(): void {
    clearTimeout(this.patience);
    this.iframeUtils.leavePackage(this.iframe.nativeElement);
  }

  load(): void {
    const site = this.sites.getCurrentSite();
    clearTimeout(this.patience);
    this.isOffline = isRemote(this.address) && !this.app.isOnline();
    this.isDocument = this.iframeUtils.isForeignDocument(this.address, site);
    this.lacksScripts = false;
    this.loading = !!this.address && !this.isEmpty;
    if (this.loading) {
      this.patience = setTimeout(() => (this.loading = false), PATIENCE);
    }
    this.iframeUtils.showPage(this.iframe.nativeElement, this.isEmpty ? '' : this.address, {
      ...this.package,
      site,
      nav: this.getNav(),
      shown: (address) => this.pageShown(address),
    });
  }

  /** Resolves when the page of a package has said its last words. A screen that closes waits for it. */
  leave(): Promise<void> {
    return this.iframeUtils.leavePage(this.iframe.nativeElement);
  }

  /** Calls a function of the object `API` beside the package, after the last words of the page before. */
  callPackage(name: string, ...args: unknown[]): Promise<unknown> {
    return this.iframeUtils.callPackage(this.iframe.nativeElement, name, ...args);
  }

  protected frameLoaded(): void {
    const { nativeElement } = this.iframe;
    // A frame without a page has loaded as well.
    const isPage = !this.iframeUtils.hasPackage(nativeElement) && !this.iframeUtils.isWaiting(nativeElement);
    if (this.address && !this.isEmpty && isPage) {
      this.pageShown();
    }
  }

  private pageShown(address?: string): void {
    clearTimeout(this.patience);
    this.loading = false;
    this.lacksScripts = this.iframeUtils.lacksScripts(this.iframe.nativeElement);
    this.loaded.emit(address);
  }

  protected openDocument(): void {
    this.utils.openInBrowser(this.address);
  }

  /** The frame has a note in place of its page. */
  protected get isEmpty(): boolean {
    return this.isOffline || this.isDocument;
  }

  protected length(size: string | number | null | undefined): string | null {
    return size && !Number.isNaN(Number(size)) ? `${size}px` : String(size ?? '') || null;
  }
}

/** The web view ignores blanks and line breaks in addresses, and so does this. */
function isScript(address: string): boolean {
  try {
    return new URL(address, document.baseURI).protocol === 'javascript:';
  } catch {
    return false;
  }
}
