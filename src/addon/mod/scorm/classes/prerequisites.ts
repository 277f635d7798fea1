const TOKENS = /\s*(<>|[&|~()={},*]|"[^"]*"|[^\s&|~()={},*"<>]+)/gy;
/** Packages write the states in these ways. */
const STATES: Record<string, string> = {
  p: 'passed',
  c: 'completed',
  f: 'failed',
  i: 'incomplete',
  b: 'browsed',
  n: 'not attempted',
};
const DONE = ['passed', 'completed'];

/**
 * Whether the prerequisites of an entry are met: "first&(second|~third)", "first=passed", "2*{first,second,third}".
 *
 * @param find Gives the status of an entry by its identifier; nothing for one that isn't there.
 * @returns True for what nobody can read: a slip of an author must not lock learners out.
 */
export function isMet(expression: string, find: (identifier: string) => string | undefined): boolean {
  const tokens = [...expression.matchAll(TOKENS)].map(([, token]) => token);
  let place = 0;
  const take = (token: string): boolean => tokens[place] === token && !!++place;
  const expect = (token: string): void => {
    if (!take(token)) {
      throw new Error(`"${token}" is missing`);
    }
  };

  const either = (): boolean => {
    let result = both();
    while (take('|')) {
      result = both() || result;
    }

    return result;
  };
  const both = (): boolean => {
    let result = single();
    while (take('&')) {
      result = single() && result;
    }

    return result;
  };
  const single = (): boolean => {
    if (take('~')) {
      return !single();
    }
    if (take('(')) {
      const result = either();
      expect(')');

      return result;
    }
    const word = tokens[place++];
    if (word === undefined || /^[&|)=},*]$/.test(word)) {
      throw new Error('An entry is missing');
    }
    if (take('*')) {
      return enough(Number(word));
    }
    const status = find(word.replaceAll('"', ''));
    const isEqual = take('=');
    if (isEqual || take('<>')) {
      const wanted = (tokens[place++] ?? '').replaceAll('"', '').toLowerCase();

      return (status === (STATES[wanted] ?? wanted)) === isEqual;
    }

    // Nobody can do what isn't there.
    return status === undefined || DONE.includes(status);
  };
  const enough = (wanted: number): boolean => {
    expect('{');
    let count = 0;
    do {
      count += Number(either());
    } while (take(','));
    expect('}');

    return count >= wanted;
  };

  try {
    const result = !tokens.length || either();

    return result || place < tokens.length;
  } catch {
    return true;
  }
}
