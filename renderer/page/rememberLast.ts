/** Gives the same answer again, the very same record, while the fields of the question stay the same. */
export function rememberLast<Input extends object, Result>(
  compute: (input: Input) => Result,
): (input: Input) => Result {
  let last: { readonly input: Input; readonly result: Result } | null = null;
  return (input) => {
    const keys = Object.keys(input) as (keyof Input)[];
    if (!last || keys.some((key) => !Object.is(last?.input[key], input[key]))) {
      last = { input, result: compute(input) };
    }
    return last.result;
  };
}
