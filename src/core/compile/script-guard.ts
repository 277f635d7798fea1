const NAME = 'running-scripts';

/** Scripts that had begun when the application ended last time, and never came to an end. */
const hanging = new Set<string>(read());
const running = new Set<string>();

/** Whether the script has stopped the whole application before. */
export function isHanging(id: string): boolean {
  return hanging.has(id);
}

/** The user wants to try it again. */
export function allowAgain(id: string): void {
  hanging.delete(id);
  store();
}

/** Called before a script begins. Once the browser has its turn again, the script has not stopped it. */
export function watchScript(id: string): void {
  running.add(id);
  store();
  setTimeout(() => {
    running.delete(id);
    store();
  });
}

function read(): string[] {
  try {
    return JSON.parse(localStorage.getItem(NAME) ?? '[]');
  } catch {
    return [];
  }
}

/** Only what is written at once is still there when nothing else ever runs. */
function store(): void {
  const ids = [...hanging, ...running];
  try {
    if (ids.length) {
      localStorage.setItem(NAME, JSON.stringify(ids));
    } else {
      localStorage.removeItem(NAME);
    }
  } catch {
    // Without the place for it nobody learns of a script that hangs.
  }
}
