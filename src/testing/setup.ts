// Libraries arrive half compiled, and the compiler finishes them when they are first used.
import '@angular/compiler';

import { afterAll, vi } from 'vitest';

// The application loads code when it needs it, and a test may be over by then.
afterAll(() => vi.dynamicImportSettled());

// By themselves they give up after a second, which a busy machine needs for a moment's work. Calls to a silent site take
// longer than this.
const PATIENCE = 20000;
const { waitFor } = vi;
vi.waitFor = (callback, options = PATIENCE) => waitFor(callback, options);
