/** Rejects with the complaint when the work takes longer than that; the work itself goes on. */
export function inTime<T>(work: Promise<T>, patienceMs: number, complaint: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(complaint)), patienceMs);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
