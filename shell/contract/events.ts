/** Raises named events. A listener is removed by handing in the same function again. */
export interface Events<Table extends Record<string, readonly unknown[]>> {
  on<Name extends keyof Table>(name: Name, listener: (...values: Table[Name]) => void): void;
  once<Name extends keyof Table>(name: Name, listener: (...values: Table[Name]) => void): void;
  off<Name extends keyof Table>(name: Name, listener: (...values: Table[Name]) => void): void;
}

/** An event that announces something which doesn't happen when a listener holds it back in the same turn. */
export interface CancelableEvent {
  preventDefault(): void;
}
