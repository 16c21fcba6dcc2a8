/** What went wrong with one browser and may go well with the next. */
export type StartFault = 'finds no room' | 'dies' | 'hangs' | 'stays dark';

/** Without a fault, another browser would fare no better. */
export const startError = (fault: StartFault | undefined, message: string) =>
  Object.assign(new Error(message), { fault });

export const readStartFault = (error: unknown) => (error as { readonly fault?: StartFault }).fault;
