/** A minimised window gets no animation frames from the browser, but a show goes on. */
export function keepFramesComing(): void {
  const request = window.requestAnimationFrame.bind(window);
  const cancel = window.cancelAnimationFrame.bind(window);
  const pending = new Map<number, { run(time: number): void; timer?: number }>();

  const armWhenHidden = (id: number) => {
    const frame = pending.get(id)!;
    if (document.hidden) frame.timer = setTimeout(() => frame.run(performance.now()), 15);
  };
  const forget = (id: number) => {
    clearTimeout(pending.get(id)?.timer);
    pending.delete(id);
    cancel(id);
  };

  window.requestAnimationFrame = (callback) => {
    const run = (time: number) => {
      forget(id);
      callback(time);
    };
    const id = request(run);
    pending.set(id, { run });
    armWhenHidden(id);
    return id;
  };
  window.cancelAnimationFrame = forget;
  // Frames that were asked for just before the window went away would never come.
  document.addEventListener('visibilitychange', () => [...pending.keys()].forEach(armWhenHidden));
}
