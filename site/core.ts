import { PracticeError, definePractice, enterCourse, enterModule, groupsOf, may } from './practice';
import { addSchool } from './school';

/** Signing in, and what the site says about itself. */
export default definePractice({
  publicFunctions: ['tool_mobile_get_public_config', 'core_auth_create_token'],
  functions: {
    tool_mobile_get_public_config: (_, { site, world }) => ({
      wwwroot: site.url,
      sitename: world.siteName,
      logourl: '',
      compactlogourl: '',
      authinstructions: '<p>Students and teachers get their account from the office in room 12.</p>',
      registerauth: 'email',
      typeoflogin: 1,
      launchurl: `${site.url}/app/launch.php`,
      enablewebservices: true,
      maintenanceenabled: false,
      identityproviders: [],
      tool_mobile_disabledfeatures: '',
      ...site.publicConfig,
    }),

    core_auth_create_token: ({ username, password }, { site }) => {
      const user = site.passwords.check(String(username), password);

      return { token: site.createToken(user), privatetoken: site.createToken(user, site.privateTokens) };
    },

    core_auth_end_login: ({ privatetoken }, { site, user, token = '' }) => {
      site.endLogin(user, token, privatetoken);

      return {};
    },

    core_site_withdraw_call: ({ callid }, { site, user }) => site.withdrawCall(user, callid),

    core_site_get_info: (_, { site, world, user, token }) => ({
      siteurl: site.url,
      sitename: world.siteName,
      siteid: world.siteCourseId,
      username: user.username,
      fullname: `${user.firstname} ${user.lastname}`,
      firstname: user.firstname,
      lastname: user.lastname,
      userid: user.id,
      userpictureurl: user.picture ? site.fileUrl(user.picture) : '',
      userhomepage: 1,
      userquota: user.quota ?? 104857600,
      fileareas: user.fileAreas ?? ['private', 'site'],
      lang: user.lang ?? 'en',
      release: site.isOlder ? '3.5.18' : '3.9.2',
      functions: site.functionNames.map((name) => ({ name })),
      downloadfiles: true,
      uploadfiles: !user.mayNotUpload,
      usermaxuploadfilesize: world.maxUploadSize,
      advancedfeatures: [],
      filekey: site.fileKeys.create(user, token),
      userissiteadmin: !!user.isAdmin,
    }),

    tool_mobile_get_config: (_, { site }) => ({
      sitepolicy: `${site.url}/policy.html`,
      tool_mobile_disabledfeatures: '',
      tool_mobile_custommenuitems: [
        `Opening hours|${site.url}/hours|embedded||time`,
        `Lunch|${site.url}/lunch|inappbrowser|en|restaurant`,
        `Mittagessen|${site.url}/lunch|browser|de|restaurant`,
        `Course of the month|${site.url}/course?id=2|app||ribbon`,
      ].join('\n'),
    }),

    tool_mobile_create_autologin_key: ({ privatetoken }, { site, user, token }) => {
      if (site.privateTokens.get(privatetoken) !== user) {
        throw new PracticeError('invalidprivatetoken', "The site can't sign you in automatically.");
      }

      return { autologinurl: `${site.url}/app/autologin`, key: site.loginKeys.create(user, token) };
    },

    core_group_get_course_user_groups: ({ courseid, userid }, context) => {
      const course = enterCourse(courseid, context);
      if (userid !== context.user.id && !may('core:viewgroups', { course }, context)) {
        throw new PracticeError('nopermissions', 'You may not see the groups of others.');
      }

      return {
        groups: course.groups
          .filter(({ members }) => members.has(userid))
          .map(({ id, name }) => ({ id, name, courseid })),
      };
    },

    core_group_get_activity_groupmode: ({ cmid }, context) => ({
      groupmode: enterModule(cmid, context).module.groupmode ?? 0,
    }),

    core_group_get_activity_allowed_groups: ({ cmid }, context) => {
      const place = enterModule(cmid, context);

      return {
        groups: groupsOf(place, context).map(({ id, name }) => ({ id, name, courseid: place.course.id })),
        canaccessallgroups: may('core:allgroups', place, context),
      };
    },
  },

  rights: {
    'core:allgroups': ['teacher'],
    'core:editcourse': ['teacher'],
    'core:viewgroups': ['teacher', 'assistant'],
    'core:viewhidden': ['teacher', 'assistant'],
  },

  setup: addSchool,
});
