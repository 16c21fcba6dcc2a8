import { useState } from 'react';
import { RingFxBoundary } from '../operator/ring/RingFxBoundary';
import { usePrefersReducedMotion } from '../page/useMediaQuery';

/** Lies over the running version, and flows while somebody looks for a newer one. */
export function CheckRing({ isChecking }: { isChecking: boolean }) {
  const [isWanted, setWanted] = useState(isChecking);
  const isStill = usePrefersReducedMotion();
  if (isChecking && !isWanted) setWanted(true);
  if (!isWanted) return null;
  return (
    <RingFxBoundary
      aria-hidden="true"
      borderRadius={999}
      className="update-ring"
      data-checking={isChecking}
      normalizeHostStyles={false}
      paused={!isChecking || isStill}
      preset="chromatic"
      ringCssPx={1.15}
      shaderScale={1.45}
      strength={0.88}
      theme="dark"
    />
  );
}
