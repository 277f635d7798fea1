/*
 * Turns a plugin's handler record into the object that a delegate of the user feature takes, one
 * function for entries on profiles and one for kinds of profile field. Both pass that object to
 * the register callback and do nothing more; checks, display data and the component's import wait
 * until their callbacks are called. The first function calls inject() in its body, so it has to
 * run in an injection context.
 */
import { inject } from '@angular/core';

import { profileFieldControl, profileFieldType } from '@core/user/providers/profile-field';

import { CoreSitePluginsProvider } from '../providers/siteplugins';
import { type CoreSitePluginsHandlerRecord, type CoreSitePluginsRegister, servedBy } from './handler';
import { displayOf, pluginPage } from './kinds';

/** An entry on the profiles of users. */
export function registerUserProfileHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  const sitePlugins = inject(CoreSitePluginsProvider);
  const { name, handlerSchema } = record;
  const { priority, type, restricttocurrentuser, restricttoenrolledcourses } = handlerSchema;
  // Of the types in the schema only 'communication' is kept; a missing or different one becomes
  // 'newpage'.
  register('CoreUserDelegate', {
    name,
    priority,
    type: type === 'communication' ? type : 'newpage',
    isEnabledForUser: async ({ id }, courseId) => {
      // An update may still be running, so initResult is read only after it, for restrictions from
      // the new answer.
      await record.updating;
      const { restrict } = record.initResult;

      return (
        sitePlugins.isHandlerEnabledForUser(id, restricttocurrentuser, restrict) &&
        sitePlugins.isHandlerEnabledForCourse(courseId, restricttoenrolledcourses, restrict, record.siteId)
      );
    },
    getDisplayData: () => ({
      ...displayOf(record),
      action: (event, navCtrl, user, courseId) => {
        event.preventDefault();
        event.stopPropagation();
        const { page, pageParams } = pluginPage(record, { courseid: courseId, userid: user.id });

        return navCtrl.push(page, pageParams);
      },
    }),
  });
}

/** A kind of field on the profiles of users. */
export function registerUserProfileFieldHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  register('CoreUserProfileFieldDelegate', {
    name: record.name,
    type: servedBy(record, 'profilefield_'),
    getComponent: () =>
      import('../components/profile-field/profile-field').then((m) => m.CoreSitePluginsUserProfileFieldComponent),
    // The value is looked up under the name of the form control and is undefined when the form has
    // none.
    getData: (field, _signup, _registerAuth, formValues) => {
      const name = profileFieldControl(field);

      return { type: profileFieldType(field), name, value: formValues[name] };
    },
  });
}
