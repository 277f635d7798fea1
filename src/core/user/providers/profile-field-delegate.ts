import { Injectable, type Injector } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import { profileFieldType } from './profile-field';

/** A field that a site has added to its users' profiles: on a profile with the user's value, at the registration without. */
export interface CoreUserProfileFieldRecord {
  type?: string;
  /** The type, in records without `type`. */
  datatype?: string;
  shortname?: string;
  name?: string;
  value?: string | number | null;
  required?: boolean | number;
  /** Heading under which the registration shows it. */
  categoryname?: string;
  defaultdata?: string | number | null;
  /** Of a text. */
  maxlength?: number;
  ispassword?: boolean | number;
  /** Of a menu. */
  options?: string[];
  /** Of a date: the first and the last year, and whether it has a time of day. */
  startyear?: number;
  endyear?: number;
  includetime?: boolean | number;
  [setting: string]: any;
}

/** What is sent for a field. */
export interface CoreUserProfileFieldData {
  type: string;
  name: string;
  value: unknown;
}

export interface CoreUserProfileFieldHandler extends CoreDelegateHandler {
  /** The type of the fields that it serves. */
  type: string;
  /** Gives the class of the component that shows and edits the fields, or an instance of it. */
  getComponent(injector: Injector): unknown;
  getData(
    field: CoreUserProfileFieldRecord,
    signup: boolean,
    registerAuth: string,
    formValues: Record<string, any>,
  ): CoreUserProfileFieldData | Promise<CoreUserProfileFieldData>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreUserProfileFieldDelegate: CoreUserProfileFieldHandler;
  }
}

/** Finds out how the profile fields of a site are shown, edited and sent. */
@Injectable({ providedIn: 'root' })
export class CoreUserProfileFieldDelegate extends CoreDelegate<CoreUserProfileFieldHandler> {
  protected override readonly handlerKey = 'type';

  constructor() {
    super('CoreUserProfileFieldDelegate');
  }

  async getComponent(injector: Injector, field: CoreUserProfileFieldRecord): Promise<unknown> {
    return (await this.findHandler(field))?.getComponent(injector);
  }

  /** Fields of a type that nobody serves give nothing. */
  async getDataForFields(
    fields: CoreUserProfileFieldRecord[] = [],
    signup: boolean,
    registerAuth: string,
    formValues: Record<string, any>,
  ): Promise<CoreUserProfileFieldData[]> {
    const data = await Promise.all(
      fields.map(async (field) => (await this.findHandler(field))?.getData(field, signup, registerAuth, formValues)),
    );

    return data.filter((entry) => !!entry);
  }

  /** Whether the application itself can show such a field, before anybody has signed in. */
  isKnown(field: CoreUserProfileFieldRecord): boolean {
    return !!this.getRegisteredHandler(profileFieldType(field));
  }

  private async findHandler(field: CoreUserProfileFieldRecord): Promise<CoreUserProfileFieldHandler | undefined> {
    const type = profileFieldType(field);
    if (!this.sites.isLoggedIn()) {
      return this.getRegisteredHandler(type);
    }
    await this.handlersLoaded();

    return this.getEnabledHandler(type);
  }
}
