/**
 * What a busy thread can learn from another one: it hears nothing, but it can see whether an address is still there, which
 * the other thread takes back.
 */
export function newAddress(): string {
  return URL.createObjectURL(new Blob());
}

export function exists(address: string): boolean {
  const request = new XMLHttpRequest();
  request.open('GET', address, false);
  try {
    request.send();

    return true;
  } catch {
    return false;
  }
}

export function isGone(address: string, patience: number): boolean {
  const end = performance.now() + patience;
  while (exists(address)) {
    if (performance.now() > end) {
      return false;
    }
  }

  return true;
}
