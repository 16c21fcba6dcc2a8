import { useCallback, useEffect, useRef, useState } from 'react';
import { usePrefersReducedMotion } from '../../page/useMediaQuery';

const PIXELS_PER_SECOND = 36;
const REST_MS = 2400;
const FIRST_RUN_DELAY_MS = 900;

/** One line that ends in an ellipsis, and scrolls once to show all of a name that is too long for it. */
export function MarqueeLabel({ text, testId }: { text: string; testId?: string }) {
  const slotRef = useRef<HTMLSpanElement>(null);
  const textRef = useRef<HTMLSpanElement>(null);
  const runRef = useRef<Animation | null>(null);
  const [overflow, setOverflow] = useState(0);
  const isStill = usePrefersReducedMotion();
  const canScroll = overflow > 0 && !isStill;

  const stop = useCallback(() => {
    runRef.current?.cancel();
    runRef.current = null;
    delete slotRef.current?.dataset.running;
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another width
  useEffect(() => {
    const slot = slotRef.current!;
    const measure = () => {
      // While the text moves it says nothing about its width at rest.
      stop();
      setOverflow(Math.max(0, slot.scrollWidth - slot.clientWidth));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(slot);
    return () => observer.disconnect();
  }, [stop, text]);

  const run = useCallback(() => {
    if (!canScroll || runRef.current) return;
    const slot = slotRef.current!;
    const away = { transform: `translateX(${-overflow}px)`, easing: 'ease-in-out' };
    const home = { transform: 'none', easing: 'ease-in-out' };
    slot.dataset.running = '';
    const animation = textRef.current!.animate(
      [home, { ...home, offset: 0.14 }, { ...away, offset: 0.5 }, { ...away, offset: 0.64 }, home],
      Math.round(((overflow * 2) / PIXELS_PER_SECOND) * 1000 + REST_MS),
    );
    runRef.current = animation;
    animation.onfinish = stop;
  }, [canScroll, overflow, stop]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is shown whole again
  useEffect(() => {
    const timer = setTimeout(run, FIRST_RUN_DELAY_MS);
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [run, stop, text]);

  return (
    <span className="marquee-label" data-testid={testId} onPointerEnter={run} ref={slotRef} title={text}>
      <span ref={textRef}>{text}</span>
    </span>
  );
}
