/*
 * Answers the plugin's calls for a position from the browser's own `navigator.geolocation`, once
 * as a promise or repeatedly as an observable.
 */
import { Geolocation } from '@platform/plugins';
import { Injectable } from '@angular/core';
import type { GeolocationOptions, Geoposition, PositionError } from '@awesome-cordova-plugins/geolocation/ngx';
import { Observable } from 'rxjs';

/** The position that the web view finds out, after it has asked the user. */
@Injectable()
export class GeolocationMock extends Geolocation {
  override getCurrentPosition(options?: GeolocationOptions): Promise<Geoposition> {
    return new Promise((resolve, reject) =>
      navigator.geolocation.getCurrentPosition((position) => resolve(position as Geoposition), reject, options),
    );
  }

  override watchPosition(options?: GeolocationOptions): Observable<Geoposition | PositionError> {
    // Runs anew for each subscriber, so each has a watch of its own, which ends on unsubscribing.
    // An error goes out as a value, which leaves the stream open for later positions.
    return new Observable((observer) => {
      const watch = navigator.geolocation.watchPosition(
        (position) => observer.next(position as Geoposition),
        (error) => observer.next(error),
        options,
      );

      return () => navigator.geolocation.clearWatch(watch);
    });
  }
}
