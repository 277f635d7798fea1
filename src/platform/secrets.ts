import { Injectable } from '@angular/core';

const KEY_STORE = 'calvenor-keys';
const KEY_NAME = 'secrets';
const ALGORITHM = 'AES-GCM';
const IV_LENGTH = 12;
/** Marks what this class has written, so that older plain values are told apart. */
const PREFIX = 'enc1:';

/**
 * Encrypts what must not stand in a database in the clear. The web view keeps the key and lets nobody read it, this
 * application included: it can only be used.
 */
@Injectable({ providedIn: 'root' })
export class CoreSecrets {
  private key?: Promise<CryptoKey>;

  /** Loads the key for whoever will soon need it. */
  prepare(): void {
    this.getKey().catch(() => undefined);
  }

  async encrypt(text: string): Promise<string> {
    if (!text) {
      return '';
    }
    const iv = crypto.getRandomValues(new Uint8Array(IV_LENGTH));
    const data = await crypto.subtle.encrypt(
      { name: ALGORITHM, iv },
      await this.getKey(),
      new TextEncoder().encode(text),
    );

    return PREFIX + toBase64(iv) + toBase64(new Uint8Array(data));
  }

  /** Rejects when the key with which the text was written is gone. */
  async decrypt(text: string): Promise<string> {
    if (!text?.startsWith(PREFIX)) {
      return text ?? '';
    }
    const ivText = text.slice(PREFIX.length, PREFIX.length + (IV_LENGTH / 3) * 4);
    const data = await crypto.subtle.decrypt(
      { name: ALGORITHM, iv: fromBase64(ivText) },
      await this.getKey(),
      fromBase64(text.slice(PREFIX.length + ivText.length)),
    );

    return new TextDecoder().decode(data);
  }

  private getKey(): Promise<CryptoKey> {
    this.key ??= this.loadKey();
    this.key.catch(() => (this.key = undefined));

    return this.key;
  }

  protected async loadKey(): Promise<CryptoKey> {
    const db = await request(indexedDB.open(KEY_STORE, 1), (opening) => opening.result.createObjectStore('keys'));

    try {
      const stored = await request<CryptoKey | undefined>(db.transaction('keys').objectStore('keys').get(KEY_NAME));
      if (stored) {
        return stored;
      }
      const key = await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, ['encrypt', 'decrypt']);
      // Two pages may start at once: the first key that was stored is the one that both use.
      await request(db.transaction('keys', 'readwrite').objectStore('keys').add(key, KEY_NAME)).catch(() => undefined);

      return await request<CryptoKey>(db.transaction('keys').objectStore('keys').get(KEY_NAME));
    } finally {
      db.close();
    }
  }
}

function request<T>(pending: IDBRequest<T>, upgrade?: (opening: IDBOpenDBRequest) => void): Promise<T> {
  return new Promise((resolve, reject) => {
    pending.onsuccess = () => resolve(pending.result);
    pending.onerror = (event) => {
      event.preventDefault();
      reject(pending.error);
    };
    if (upgrade) {
      (pending as unknown as IDBOpenDBRequest).onupgradeneeded = () => upgrade(pending as unknown as IDBOpenDBRequest);
    }
  });
}

function toBase64(bytes: Uint8Array): string {
  let binary = '';
  for (const byte of bytes) {
    binary += String.fromCharCode(byte);
  }

  return btoa(binary);
}

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}
