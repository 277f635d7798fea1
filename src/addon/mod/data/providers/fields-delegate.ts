import { Injectable, type Injector, type Type, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreDelegate } from '@providers/delegate';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { dayToTime } from '../fields/days';
import {
  type AddonModDataFieldHandler,
  type AddonModDataValues,
  FIELD_HANDLERS,
  controlOf,
  linesOf,
} from '../fields/handlers';
import type { AddonModDataContentRecord, AddonModDataCriterion, AddonModDataFieldRecord } from '../server';

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    AddonModDataFieldsDelegate: AddonModDataFieldHandler;
  }
}

/** Knows the kinds of fields, each by a handler of its own. */
@Injectable({ providedIn: 'root' })
export class AddonModDataFieldsDelegate extends CoreDelegate<AddonModDataFieldHandler> {
  protected override readonly handlerKey = 'type';
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  constructor() {
    super('AddonModDataFieldsDelegate');
    FIELD_HANDLERS.forEach((handler) => this.registerHandler(handler));
  }

  /** Nothing for a kind that nobody knows. */
  async getComponentForField(
    _injector: Injector,
    { type }: AddonModDataFieldRecord,
  ): Promise<Type<unknown> | undefined> {
    await this.handlersLoaded();

    return this.getEnabledHandler(type)?.getComponent();
  }

  /** What a form begins with. */
  getValues(
    fields: AddonModDataFieldRecord[],
    contents: Record<number, AddonModDataContentRecord> = {},
  ): AddonModDataValues {
    return Object.assign(
      {},
      ...this.withHandlers(fields).map(([field, handler]) => handler.getValues(field, contents[field.id])),
    );
  }

  /** Names of the lists of files in a form. */
  getFileLists(fields: AddonModDataFieldRecord[]): string[] {
    return this.withHandlers(fields).flatMap(([field, { hasFile }]) => (hasFile ? [controlOf(field)] : []));
  }

  /** What an entry holds that the site doesn't have yet. */
  getContents(
    fields: AddonModDataFieldRecord[],
    values: AddonModDataValues,
    files: CoreAttachment[],
    recordid: number,
  ): Record<number, AddonModDataContentRecord> {
    return Object.fromEntries(
      this.withHandlers(fields).map(([field, handler]) => [
        field.id,
        {
          fieldid: field.id,
          recordid,
          ...handler.getContent(field, values),
          files: files.filter((file) => file.field === controlOf(field)),
        },
      ]),
    );
  }

  /** What is wrong with a form: translation keys by the names of the controls. */
  getProblems(
    fields: AddonModDataFieldRecord[],
    values: AddonModDataValues,
    filesOf: (list: string) => CoreAttachment[],
  ): Record<string, string | false> {
    return Object.assign(
      {},
      ...this.withHandlers(fields).map(([field, handler]) => {
        const isMissing =
          field.required &&
          (handler.hasFile ? !filesOf(controlOf(field)).length : handler.isEmpty(handler.getContent(field, values)));
        // Where a field has several controls, the first says it.
        const [first = controlOf(field)] = handler.hasFile ? [] : Object.keys(handler.getValues(field));

        return isMissing ? { [first]: 'core.required' } : handler.check?.(field, values);
      }),
    );
  }

  getSearchData(fields: AddonModDataFieldRecord[], values: AddonModDataValues): AddonModDataCriterion[] {
    return this.withHandlers(fields).flatMap(([field, handler]) => handler.getSearchData(field, values));
  }

  /** A content as plain text, and a file as its address. */
  getText({ type }: AddonModDataFieldRecord, content?: Partial<AddonModDataContentRecord>): string {
    const text = content?.content ?? '';
    switch (type) {
      case 'date':
        return Number(text) ? this.timeUtils.formatDate(dayToTime(text), 'strftimedate') : '';
      case 'checkbox':
      case 'multimenu':
        return new Intl.ListFormat(this.translate.locale, { type: 'unit' }).format(linesOf(text));
      case 'latlong':
        return [text, content?.content1].filter(Boolean).join(', ');
      default:
        return content?.files?.[0]?.fileurl || text;
    }
  }

  private withHandlers(fields: AddonModDataFieldRecord[]): [AddonModDataFieldRecord, AddonModDataFieldHandler][] {
    return fields.flatMap((field) => {
      const handler = this.getRegisteredHandler(field.type);

      return handler ? [[field, handler] as [AddonModDataFieldRecord, AddonModDataFieldHandler]] : [];
    });
  }
}
