import type { ServerFunctions } from '@classes/server';
import type { PracticeContext } from '@site/practice';
import type { PracticeSite } from '@site/server';

/** Lets the practice site answer a function as another site might: `change` changes the answer in place. */
export function changeAnswers<N extends keyof ServerFunctions>(
  site: PracticeSite,
  name: N,
  change: (answer: ServerFunctions[N]['answer'], params: ServerFunctions[N]['params']) => void,
): void {
  type Run = (params: ServerFunctions[N]['params'], context: PracticeContext) => unknown;
  const run = site['practices']
    .map(({ functions }) => (functions as Record<string, Run> | undefined)?.[name])
    .find((candidate) => candidate)!;
  const changed: Run = async (params, context) => {
    const answer = (await run(params, context)) as ServerFunctions[N]['answer'];
    change(answer, params);

    return answer;
  };
  site['practices'].unshift({ functions: { [name]: changed } });
}
