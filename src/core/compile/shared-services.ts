/*
 * Builds the table of factories whose results become members of a compiled component, one call for
 * each factory when a component is created. Most entries forward the listed operations to the real
 * service and cut the arguments to the given number, so `formatDate: 3` drops a fourth. The
 * entries for sites and events are written by hand, because they hold on to the site that is
 * current at that moment.
 */
import type { Injector } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSiteInfoRecord } from '@classes/server';
import type { CoreSite } from '@classes/site';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreGroupsProvider } from '@providers/groups';
import { CoreLangProvider } from '@providers/lang';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreTimeUtilsProvider } from '@providers/utils/time';
import { CoreUrlUtilsProvider } from '@providers/utils/url';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { type CoreTemplateService, offerService, pick } from './template-services';

/** The core services that templates and scripts of sites may use, by the names that they use. */
export const SHARED_SERVICES: Record<string, CoreTemplateService> = {
  CoreAppProvider: offerService(CoreAppProvider, {
    closeKeyboard: 0,
    isDesktop: 0,
    isIOS: 0,
    isLimitedConnection: 0,
    isMobile: 0,
    isOnline: 0,
    isWide: 0,
    isWifi: 0,
  }),
  CoreDomUtilsProvider: offerService(CoreDomUtilsProvider, {
    convertToElement: 1,
    getContentsOfElement: 2,
    getDataFromForm: 1,
    getErrorMessage: 1,
    removeElementFromHtml: 2,
    scrollToElementBySelector: 2,
    scrollToInputError: 1,
    scrollToTop: 1,
    showAlert: 2,
    showAlertTranslated: 2,
    showConfirm: 4,
    showErrorModal: 3,
    showErrorModalDefault: 4,
    showModalLoading: 2,
    showPrompt: 5,
    showToast: 5,
  }),
  CoreEventsProvider: eventsOfAccount,
  CoreGroupsProvider: offerService(CoreGroupsProvider, {
    getActivityAllowedGroups: 1,
    getActivityGroupInfo: 1,
    getActivityGroupMode: 1,
    getUserGroupsInCourse: 1,
    invalidateActivityGroupInfo: 1,
    validateGroupId: 2,
  }),
  CoreLangProvider: offerService(CoreLangProvider, { getCurrentLanguage: 0 }),
  CoreNavController: offerService(CoreNavController, {
    canGoBack: 0,
    pop: 0,
    popToRoot: 0,
    push: 2,
    setRoot: 2,
  }),
  CoreSitesProvider: sitesOfAccount,
  CoreTextUtilsProvider: offerService(CoreTextUtilsProvider, {
    buildMessage: 1,
    bytesToSize: 2,
    cleanTags: 1,
    concatenatePaths: 2,
    decodeHTML: 1,
    decodeHTMLEntities: 1,
    decodeURI: 1,
    escapeForRegex: 1,
    escapeHTML: 1,
    expandText: 9,
    formatHtmlLines: 1,
    parseJSON: 3,
    replaceNewLines: 2,
    replacePluginfileUrls: 2,
    roundToDecimals: 2,
    ucFirst: 1,
  }),
  CoreTimeUtilsProvider: offerService(CoreTimeUtilsProvider, {
    convertToTimestamp: 1,
    formatDate: 3,
    formatTime: 1,
    timestamp: 0,
    toDatetimeFormat: 1,
  }),
  CoreTranslateProvider: offerService(CoreTranslateProvider, { has: 1, instant: 2 }),
  CoreUrlUtilsProvider: offerService(CoreUrlUtilsProvider, {
    addParamsToUrl: 4,
    extractUrlParams: 1,
    isAbsoluteURL: 1,
    isPluginFileUrl: 1,
    removeProtocolAndWWW: 1,
  }),
  CoreUtilsProvider: offerService(CoreUtilsProvider, {
    allPromises: 1,
    arrayToObject: 1,
    basicLeftCompare: 3,
    clone: 1,
    isTrueOrOne: 1,
    objectToArray: 1,
    openInBrowser: 1,
    promiseDefer: 0,
    uniqueArray: 2,
  }),
};

/** Knows one account only, the one whose site sent the template. */
function sitesOfAccount(injector: Injector): object {
  // Read once, when the component is created. The functions below keep this site, so they go on
  // answering for it after another one has become current.
  const site = injector.get(CoreSitesProvider).getCurrentSite();
  // Made once, so `getCurrentSite` and `getSite` give the same object. Without a site it is as
  // empty as `site` itself.
  const account = site && accountOf(site);

  return Object.freeze({
    getCurrentSite: () => account,
    // Without a site the home is 1 and the user below is 0, so a script gets a number in either
    // case.
    getCurrentSiteHomeId: () => site?.getSiteHomeId() ?? 1,
    getCurrentSiteId: () => site?.getId() ?? '',
    getCurrentSiteUserId: () => site?.getUserId() ?? 0,
    // Being async, it rejects and doesn't throw at the caller. No id means the own site:
    // `getSite()` and `getSite(ownId)` give the account, any other id rejects. Without a site
    // every call rejects. The check of `account` comes first because `site.getId()` needs a site.
    getSite: async (id?: string) => {
      if (!account || (id && id !== site.getId())) {
        throw new Error('Templates of a site know no other account');
      }

      return account;
    },
    // Asked anew at each call, so it turns false once the site that was kept is logged out.
    isLoggedIn: () => !!site && !site.isLoggedOut(),
  });
}

function accountOf(site: CoreSite): object {
  // Spreading the frozen result of `pick` makes a new object that is open again, so the whole is
  // frozen here. The functions call the site itself and don't depend on how a script calls them.
  return Object.freeze({
    ...pick(site, {
      canDownloadFiles: 0,
      canUploadFiles: 0,
      canUseAdvancedFeature: 2,
      containsUrl: 1,
      getId: 0,
      getSiteHomeId: 0,
      getSiteName: 0,
      getURL: 0,
      getUserId: 0,
      invalidateWsCacheForKey: 1,
      invalidateWsCacheForKeyStartingWith: 1,
      isFeatureDisabled: 1,
      isVersionGreaterEqualThan: 1,
      wsAvailable: 1,
    }),
    // Scripts tell null from a field that is missing.
    read: (name: string, params?: object, preSets?: object) => site.readByName(name, params, preSets),
    // Sites have sent templates that know it by this name.
    write: (name: string, params?: object, options?: object) => site.callByName(name, params, options),
    getInfo: () => {
      // Leaves out `filekey` and copies the rest, so a script that sets a field of the result
      // doesn't change the record of the site. Objects inside it are still shared. Without a
      // record the result is an empty object.
      const { filekey: _, ...info } = site.getInfo() ?? ({} as CoreSiteInfoRecord);

      return info;
    },
  });
}

/** Events of other accounts pass it by. */
function eventsOfAccount(injector: Injector): object {
  const events = injector.get(CoreEventsProvider);
  // Kept from the moment of creation, like the site above, so listening and triggering stay with
  // the same site.
  const siteId = injector.get(CoreSitesProvider).getCurrentSiteId();

  return Object.freeze({
    // Takes two arguments only and adds the site id itself, so an id that a script passes as the
    // third is dropped.
    on: (name: CoreSiteEvent<unknown>, callback: (data: unknown) => void) => events.on(name, callback, siteId),
    trigger: (name: CoreSiteEvent<unknown>, data?: object) => events.trigger(name, data, siteId),
  });
}
