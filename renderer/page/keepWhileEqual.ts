/** Gives the earlier record back for as long as a new one says the same, so that nobody takes it for news. */
export function keepWhileEqual<Value>(): (value: Value) => Value {
  let last: { readonly value: Value; readonly text: string | undefined } | null = null;
  return (value) => {
    const text = JSON.stringify(value);
    if (last?.text !== text) last = { value, text };
    return (last as { readonly value: Value }).value;
  };
}
