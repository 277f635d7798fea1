import { PracticeSite } from '../site/server';
import { build } from './build';
import { WWW } from './files';
import { listen, serveApplication } from './serve';

const DEMO_USER = 'mina';

async function startSite(port: number): Promise<PracticeSite> {
  for (let candidate = port; ; candidate++) {
    try {
      return await PracticeSite.start(candidate);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE' || candidate >= port + 50) {
        throw error;
      }
    }
  }
}

try {
  build();
  const site = await startSite(Number(process.env['SITE_PORT'] ?? 8200));
  const { username, password } = site.world.getUser(DEMO_USER)!;
  const server = serveApplication(WWW, { practice: { url: site.url, username, password } });
  const port = await listen(server, Number(process.env['PORT'] ?? 8100));

  console.log(`Application: http://127.0.0.1:${port}/`);
  console.log(`Practice site: ${site.url}/`);
  console.log(`Sign in as: ${username} / ${password}`);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
