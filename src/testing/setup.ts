// Libraries arrive half compiled, and the compiler finishes them when they are first used.
import '@angular/compiler';

import { afterAll, vi } from 'vitest';

// The application loads code when it needs it, and a test may be over by then.
afterAll(() => vi.dynamicImportSettled());
