/** A record whose changes set things going. What they set going may change it again; everybody else hears once. */
interface ReactiveState<State extends object> {
  read(): State;
  change(fields: Partial<State>): void;
  subscribe(listener: () => void): () => void;
  /** Runs whenever one of the values has changed, and once to begin with. */
  follow<Values extends unknown[] | []>(
    select: (state: State) => Values,
    react: (values: NoInfer<Values>) => void,
  ): () => void;
}

export function createReactiveState<State extends object>(initial: State): ReactiveState<State> {
  const followers = new Set<(state: State) => void>();
  const listeners = new Set<() => void>();
  let state = initial;
  let isSettling = false;

  function settle() {
    if (isSettling) return;
    isSettling = true;
    try {
      for (let settled: State | null = null; settled !== state; ) {
        settled = state;
        for (const follow of followers) follow(state);
      }
    } finally {
      isSettling = false;
    }
  }

  return {
    read: () => state,
    change(fields) {
      const keys = Object.keys(fields) as (keyof State)[];
      if (keys.every((key) => Object.is(fields[key], state[key]))) return;
      state = { ...state, ...fields };
      if (isSettling) return;
      settle();
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    follow(select, react) {
      let last: readonly unknown[] | null = null;
      const follower = (current: State) => {
        const values = select(current);
        if (last && values.every((value, index) => Object.is(value, last?.[index]))) return;
        last = values;
        react(values);
      };
      followers.add(follower);
      follower(state);
      return () => {
        followers.delete(follower);
      };
    },
  };
}
