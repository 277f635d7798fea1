import { type EnvironmentInjector, Injectable, Injector, inject, runInInjectionContext } from '@angular/core';
import type {
  FileTransferError,
  FileUploadOptions,
  FileUploadResult,
} from '@awesome-cordova-plugins/file-transfer/ngx';

import { FileTransfer, FileTransferObject } from '@platform/plugins';
import { CoreFileProvider } from '@providers/file';

enum TransferErrorCode {
  FileNotFound = 1,
  InvalidUrl = 2,
  Connection = 3,
  Abort = 4,
}

/** Sends and fetches single files through the web view. */
export class FileTransferObjectMock extends FileTransferObject {
  private readonly file = inject(CoreFileProvider);
  private listener?: (event: ProgressEvent) => unknown;
  private request?: XMLHttpRequest;

  override onProgress(listener: (event: ProgressEvent) => unknown): void {
    this.listener = listener;
  }

  override abort(): void {
    this.request?.abort();
  }

  override async upload(fileUrl: string, url: string, options: FileUploadOptions = {}): Promise<FileUploadResult> {
    const content = await this.read(fileUrl, url);
    const form = new FormData();
    for (const [name, value] of Object.entries(options.params ?? {})) {
      form.append(name, String(value));
    }
    form.append(
      options.fileKey ?? 'file',
      new Blob([content], { type: options.mimeType }),
      options.fileName ?? fileUrl.split('/').pop(),
    );
    const request = await this.send(options.httpMethod ?? 'POST', fileUrl, url, options.headers, form);

    return { bytesSent: content.byteLength, responseCode: request.status, response: request.responseText, headers: {} };
  }

  override async download(
    source: string,
    target: string,
    _trustAllHosts?: boolean,
    options: Record<string, any> = {},
  ): Promise<unknown> {
    const request = await this.send('GET', source, target, options['headers']);

    return this.file.writeFile(target, request.response as Blob);
  }

  private async read(fileUrl: string, target: string): Promise<ArrayBuffer> {
    try {
      return await this.file.readFile<ArrayBuffer>(fileUrl, CoreFileProvider.FORMATARRAYBUFFER);
    } catch (error) {
      throw failure(TransferErrorCode.FileNotFound, fileUrl, target, undefined, error);
    }
  }

  private send(
    method: string,
    source: string,
    target: string,
    headers: Record<string, string> = {},
    body?: FormData,
  ): Promise<XMLHttpRequest> {
    return new Promise((resolve, reject) => {
      const request = new XMLHttpRequest();
      this.request = request;
      const fail = (code: TransferErrorCode): void => reject(failure(code, source, target, request));

      (body ? request.upload : request).addEventListener('progress', (event) => this.listener?.(event));
      request.onload = () => (request.status < 400 ? resolve(request) : fail(TransferErrorCode.FileNotFound));
      request.onerror = () => fail(TransferErrorCode.Connection);
      request.onabort = () => fail(TransferErrorCode.Abort);
      try {
        request.open(method, body ? target : source);
        request.responseType = body ? 'text' : 'blob';
        Object.entries(headers).forEach(([name, value]) => request.setRequestHeader(name, value));
        request.send(body);
      } catch {
        fail(TransferErrorCode.InvalidUrl);
      }
    });
  }
}

@Injectable()
export class FileTransferMock extends FileTransfer {
  private readonly injector = inject(Injector);

  override create(): FileTransferObject {
    return runInInjectionContext(this.injector as EnvironmentInjector, () => new FileTransferObjectMock());
  }
}

function failure(
  code: TransferErrorCode,
  source: string,
  target: string,
  request?: XMLHttpRequest,
  exception?: unknown,
): FileTransferError {
  return {
    code,
    source,
    target,
    http_status: request?.status ?? 0,
    body: '',
    exception: exception ? String(exception) : '',
  };
}
