import { checkStoredScripts } from '@platform/service-worker/check-scripts';

/** A policy that forbids inline scripts can let these run by a number that it makes anew at every start. */
const nonce = document.querySelector<HTMLScriptElement>('head > #policy')?.nonce;

interface MakingElement extends HTMLScriptElement {
  made?: (...values: unknown[]) => unknown;
}

let isChecked = false;

/** Such programs reach the application's own scripts in the store. What they did there last time is put right for the next. */
function checkOnce(): void {
  if (!isChecked) {
    isChecked = true;
    (globalThis.requestIdleCallback ?? setTimeout)(checkStoredScripts);
  }
}

/**
 * Makes a function of a text, as `new Function` would, which a strict policy forbids. Whatever text comes here runs
 * with all that the application can do.
 */
export function makeFunction(parameters: string[], body: string, name: string): (...values: unknown[]) => unknown {
  checkOnce();
  const script: MakingElement = document.createElement('script');
  script.nonce = nonce ?? '';
  script.text = `document.currentScript.made = function (${parameters.join()}) {${body}\n}\n//# sourceURL=${name}`;

  // What is wrong with the text is told to the window and not to the caller.
  let fault: unknown;
  const onError = (event: ErrorEvent): void => {
    fault = event.error ?? new SyntaxError(event.message);
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('error', onError, true);
  try {
    document.head.append(script);
  } finally {
    window.removeEventListener('error', onError, true);
    script.remove();
  }
  if (!script.made) {
    throw fault ?? new Error('The page does not let the text run');
  }

  return script.made;
}
