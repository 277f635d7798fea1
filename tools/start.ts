import { build } from './build';
import { WWW } from './files';
import { serveWithSite } from './serve';

try {
  await build();
  await serveWithSite(WWW);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
