import { useEffect, useState } from 'react';

function formatOnAirClock(elapsedMs: number): string {
  const seconds = Math.max(0, Math.floor(elapsedMs / 1000));
  const parts = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60), seconds % 60];
  return parts.map((part) => String(part).padStart(2, '0')).join(':');
}

/** How long the show has been on air. Screen readers read it when asked, not every second. */
export function OnAirClock({ startedAt }: { readonly startedAt: number }) {
  const [now, setNow] = useState(() => performance.now());
  useEffect(() => {
    const timer = setInterval(() => setNow(performance.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <time aria-live="off" className="on-air-clock">
      {formatOnAirClock(now - startedAt)}
    </time>
  );
}
