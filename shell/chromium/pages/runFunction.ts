import type { DevToolsSession } from '../browser/devToolsConnection';
import { fromWireError, type WireError } from '../wire';

type Outcome = { readonly value?: unknown } | { readonly error: WireError };

/**
 * Runs a function in a page as if a person had asked for it. Only the function itself is sent as text: its values go as
 * data, so that none of them can ever become a part of the script.
 */
export async function runFunction(
  session: DevToolsSession,
  contextId: number,
  run: (...values: never[]) => unknown,
  values: readonly unknown[],
): Promise<unknown> {
  const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
    executionContextId: contextId,
    functionDeclaration: `async function (...values) {
      try {
        return { value: await (${run})(...values) };
      } catch (error) {
        const { name = 'Error', message = String(error), code } = error ?? {};
        return { error: { name, message, code } };
      }
    }`,
    arguments: values.map((value) => ({ value })),
    userGesture: true,
    awaitPromise: true,
    returnByValue: true,
  });
  // Nothing that the function does leads here, only what it gives back.
  if (exceptionDetails) throw new Error('What the function gives back is no plain data.');
  const outcome = result.value as Outcome;
  if ('error' in outcome) throw fromWireError(outcome.error);
  return outcome.value;
}
