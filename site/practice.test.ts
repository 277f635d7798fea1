import { afterEach, describe, expect, test } from 'vitest';

import { PracticeSite, type PracticeOptions } from './server';

const sites: PracticeSite[] = [];
const start = async (options?: PracticeOptions): Promise<PracticeSite> => {
  const site = await PracticeSite.start(options);
  sites.push(site);

  return site;
};
afterEach(() => Promise.all(sites.splice(0).map((site) => site.stop())));

test('a call that arrives while it is withdrawn is carried out or withdrawn, never both', async () => {
  const site = await start();
  const user = site.world.getUser('mina')!;
  const call = { function: 'core_site_get_info', callid: 'a', lasting: true } as const;
  const withdrawn = site.withdrawCall(user, 'a');
  const [{ answer }, arrived] = await Promise.all([withdrawn, site.receive(call, user)]);
  expect('data' in arrived).toBe(answer !== undefined);
});

describe('the content of features', () => {
  test('leaves the courses alone that the tests of others rely on, and shares no id', async () => {
    const [school, everything] = [await start(), await start({ content: 'all' })];
    const shape = ({ world }: PracticeSite, id: number) => {
      const { sections, participants, groups } = world.getCourse(id)!;

      return {
        sections: sections.map(({ name, modules }) => [name, ...modules.map((module) => module.name)]),
        participants: [...participants.keys()],
        groups: groups.map(({ name, members }) => [name, ...members]),
      };
    };
    for (const { id } of school.world.courses) {
      expect(shape(everything, id), `course ${id}`).toEqual(shape(school, id));
    }

    const { users, courses } = everything.world;
    const sections = courses.flatMap((course) => course.sections);
    const modules = sections.flatMap((section) => section.modules);
    for (const things of [users, courses, sections, modules, courses.flatMap(({ groups }) => groups)]) {
      expect(new Set(things.map(({ id }) => id)).size).toBe(things.length);
    }
  });

  test('is there for the tests that ask for it', async () => {
    const has = ({ world }: PracticeSite) =>
      world.courses.some(({ fullname }) => fullname === 'Physics in the kitchen');
    expect(has(await start())).toBe(false);
    expect(has(await start({ content: ['addon/mod/page'] }))).toBe(true);
  });
});

test('files stay when nobody has changed them, and go when there are none any more', async () => {
  const { drafts, world } = await start();
  const mina = world.getUser('mina')!;
  const itemid = drafts.create(mina);
  drafts.add(mina, itemid, { filename: 'a.txt', content: Buffer.from('A'), mimetype: 'text/plain', timemodified: 1 });
  const published = drafts.publish(mina, itemid, 'shelf/1');

  expect(published).toMatchObject([{ filename: 'a.txt', filesize: 1 }]);
  expect(drafts.publish(mina, undefined, 'shelf/1')).toEqual(published);
  expect(drafts.publish(mina, 0, 'shelf/1')).toEqual([]);
  expect(world.files.has('shelf/1/a.txt')).toBe(false);
});

test('strange requests end neither the site nor reach what they should not', async () => {
  const site = await start();
  const launch = `${site.url}/app/launch.php?passport=a&proofhash=b&returnurl=calvenor://login`;
  expect((await fetch(launch, { method: 'POST', body: 'x'.repeat(2e6) })).status).toBe(500);
  await fetch(`${site.url}/pluginfile/%ff`);

  const mina = site.world.getUser('mina')!;
  site.world.addFile('notes.txt', 'notes', 'text/plain');
  const headers = { Authorization: `Bearer ${site.createToken(mina)}` };
  expect((await fetch(site.fileUrl('notes.txt'), { headers })).status).toBe(200);
  mina.suspended = true;
  expect((await fetch(site.fileUrl('notes.txt'), { headers })).status).toBe(403);

  const target = encodeURIComponent(`${site.url}.example.org/`);
  const { headers: answer } = await fetch(`${site.url}/app/autologin?urltogo=${target}`, { redirect: 'manual' });
  expect(answer.get('location')).toBe('/');
});

test('a login ends with everything that came from it, and all of them with the password', async () => {
  const site = await start();
  const mina = site.world.getUser('mina')!;
  site.world.addFile('notes.txt', 'notes', 'text/plain');
  const signIn = async () => {
    const [token, privatetoken] = [site.createToken(mina), site.createToken(mina, site.privateTokens)];
    const call = async (name: string, params = {}): Promise<any> => {
      const headers = { Authorization: `Bearer ${token}` };
      const body = JSON.stringify({ function: name, params });

      return (await (await fetch(`${site.url}/app/call`, { method: 'POST', headers, body })).json()).data;
    };
    const { filekey } = await call('core_site_get_info');
    const { key } = await call('tool_mobile_create_autologin_key', { privatetoken });
    const { headers } = await fetch(`${site.url}/app/autologin?key=${key}`, { redirect: 'manual' });
    const Cookie = headers.get('Set-Cookie')!.split(';')[0];
    const file = site.fileUrl('notes.txt');

    return {
      end: () => call('core_auth_end_login', { privatetoken }),
      changePassword: () =>
        fetch(`${site.url}/login/change_password.php`, { method: 'POST', headers: { Cookie }, body: 'password=new' }),
      isOpen: async () => [
        !!(await call('core_site_get_info')),
        (await fetch(`${file}?filekey=${filekey}`)).ok,
        (await fetch(file, { headers: { Cookie } })).ok,
        site.privateTokens.has(privatetoken),
      ],
    };
  };
  const [phone, tablet, desktop] = [await signIn(), await signIn(), await signIn()];
  await phone.end();
  expect(await phone.isOpen()).toEqual([false, false, false, false]);
  expect(await tablet.isOpen()).toEqual([true, true, true, true]);

  await desktop.changePassword();
  expect(mina.password).toBe('new');
  expect(await tablet.isOpen()).toEqual([false, false, false, false]);
});

test('passwords can be neither tried out quickly nor got around', async () => {
  const site = await start();
  const signIn = async (password: string, callid = 'same'): Promise<any> => {
    const params = { username: 'mina', password, service: 'app' };
    const body = JSON.stringify({ function: 'core_auth_create_token', params, callid });

    return (await fetch(`${site.url}/app/call`, { method: 'POST', body })).json();
  };
  expect((await signIn('practice')).data.token).toBeTruthy();
  const errors = [];
  for (let attempt = 0; attempt < 8; attempt++) {
    errors.push((await signIn(`guess ${attempt}`)).error.errorcode);
  }
  expect(errors).toEqual([...Array(5).fill('invalidlogin'), ...Array(3).fill('toomanyattempts')]);
  expect((await signIn('practice', 'new')).error.errorcode).toBe('toomanyattempts');
  site.world.pass(60);
  expect((await signIn('practice', 'new')).data.token).toBeTruthy();
});

describe('rights', () => {
  test('follow role, group, dates and what is open at the moment', async () => {
    const site = await start();
    const { world } = site;
    const course = world.addCourse({
      fullname: 'Rights',
      students: ['mina', 'omar'],
      groups: { Morning: ['mina', 'jonas'], Evening: ['omar'] },
    });
    const { id: cmid } = world.addModule(course.id, 1, { modname: 'page', name: 'Open', groupmode: 1 });
    const hidden = world.addModule(course.id, 1, { modname: 'page', name: 'Hidden', visible: false });
    const names = async (username: string) =>
      (await site.callAs(username, 'core_group_get_activity_allowed_groups', { cmid, userid: 0 })).groups.map(
        ({ name }) => name,
      );

    expect(await names('mina')).toEqual(['Morning']);
    expect(await names('jonas')).toEqual(['Morning']);
    expect(await names('ada')).toEqual(['Morning', 'Evening']);
    await expect(names('lea')).rejects.toMatchObject({ errorcode: 'requireloginerror' });

    const open = (username: string) => site.callAs(username, 'mod_page_get_page', { cmid: hidden.id });
    await expect(open('mina')).rejects.toMatchObject({ errorcode: 'notavailable' });
    expect((await open('jonas')).page.name).toBe('Hidden');

    world.enrol(course, 'mina', 'student', { timeend: world.time + 60 });
    expect(await names('mina')).toHaveLength(1);
    world.pass(61);
    await expect(names('mina')).rejects.toMatchObject({ errorcode: 'requireloginerror' });
  });
});

test('a key is good for one thing, and pages that users wrote run nothing on the site', async () => {
  const site = await start();
  const mina = site.world.getUser('mina')!;
  site.world.addFile('page.html', '<script>steal()</script>', 'text/html');
  const open = (key: string): Promise<Response> => fetch(`${site.fileUrl('page.html')}?filekey=${key}`);
  const fileKey = site.fileKeys.create(mina);
  const loginKey = site.loginKeys.create(mina);

  expect((await open(fileKey)).headers.get('Content-Security-Policy')).toBe('sandbox');
  expect((await open(loginKey)).status).toBe(401);

  const signIn = async (key: string): Promise<string> => {
    const { headers } = await fetch(`${site.url}/app/autologin?key=${key}`, { redirect: 'manual' });

    return headers.get('Set-Cookie')!.split(';')[0];
  };
  const isSignedIn = async (key: string): Promise<boolean> =>
    (await fetch(site.fileUrl('page.html'), { headers: { Cookie: await signIn(key) } })).ok;
  expect([await isSignedIn(fileKey), await isSignedIn(loginKey), await isSignedIn(loginKey)]).toEqual([
    false,
    true,
    false,
  ]);
});
