const PREFIX = 'running-scripts';
/** Held for as long as this page lives, also while a script keeps it from doing anything. */
const OWN = `${PREFIX} ${Math.random()}`;

/** The scripts whose templates are shown, each as often as it is. */
const shown: string[] = [];
let isLeft = false;

void navigator.locks?.request(OWN, () => new Promise(() => undefined));
addEventListener('pagehide', () => {
  isLeft = true;
  store();
});
addEventListener('pageshow', () => {
  isLeft = false;
  store();
});
// Systems end what nobody looks at, and tell nobody before.
document.addEventListener('visibilitychange', store);

/** Whether the script was there when the application ended without a word, as it does when it answers no more. */
export async function isHanging(id: string): Promise<boolean> {
  return (await findLeftMarks()).some((mark) => read(mark).includes(id));
}

/** The user wants to try it again. */
export async function allowAgain(id: string): Promise<void> {
  for (const mark of await findLeftMarks()) {
    write(
      mark,
      read(mark).filter((other) => other !== id),
    );
  }
}

/**
 * Called before a script begins. It may stop everything at once, or later with what it has left to a timer.
 *
 * @returns Ends the watch, when the template is gone.
 */
export function watchScript(id: string): () => void {
  shown.push(id);
  store();

  return () => {
    shown.splice(shown.indexOf(id), 1);
    store();
  };
}

/** What pages that have ended never took away. Others may be open beside this one. */
async function findLeftMarks(): Promise<string[]> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  const living = new Set([OWN, ...held.map(({ name }) => name)]);
  try {
    return Object.keys(localStorage).filter((name) => name.startsWith(PREFIX) && !living.has(name));
  } catch {
    return [];
  }
}

function read(mark: string): string[] {
  try {
    return JSON.parse(localStorage.getItem(mark) ?? '[]');
  } catch {
    return [];
  }
}

/** Only what is written at once is still there when nothing else ever runs. */
function store(): void {
  write(OWN, isLeft || document.hidden ? [] : [...new Set(shown)]);
}

function write(mark: string, ids: string[]): void {
  try {
    if (ids.length) {
      localStorage.setItem(mark, JSON.stringify(ids));
    } else {
      localStorage.removeItem(mark);
    }
  } catch {
    // Without the place for it nobody learns of a script that hangs.
  }
}
