/** Tells the first failure of each kind; the same one in every frame would flood the log. */
export function createFailureLog(message: string): (error: unknown) => void {
  const told = new Set<string>();
  return (error) => {
    const kind = String(error);
    if (told.has(kind)) return;
    told.add(kind);
    console.error(`[Tessel render] ${message}`, error);
  };
}
