import { useCallback, useRef, useState } from 'react';

/**
 * State that is set far more often than it changes, such as in every frame or with every move of the pointer. React
 * itself would render once more even for an equal value, and keep each of them until it renders again.
 */
export function useDistinctState<Value>(
  initial: Value,
  isEqual: (previous: Value, next: Value) => boolean = Object.is,
): [Value, (value: Value) => void] {
  const [value, setValue] = useState(initial);
  const newestRef = useRef(initial);
  const setDistinct = useCallback(
    (next: Value) => {
      if (isEqual(newestRef.current, next)) return;
      newestRef.current = next;
      setValue(() => next);
    },
    [isEqual],
  );
  return [value, setDistinct];
}
