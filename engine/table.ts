/** An immutable table of constants whose numbers and flags keep their plain types (`Object.freeze` narrows them to literals). */
export function table<T extends object>(values: T): Readonly<T> {
  return Object.freeze(values);
}
