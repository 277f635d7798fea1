import { Injectable } from '@angular/core';

/** Receives the links that open the application. */
@Injectable({ providedIn: 'root' })
export class CoreCustomURLSchemesProvider {
  async handleLaunchUrl(_url: string): Promise<void> {
    // Follows with the links into the application.
  }
}
