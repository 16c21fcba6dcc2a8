/*
 * Wraps a control in an animated ring whose drawing is done by a shared renderer, while React
 * supplies the elements, the options and the corner radius. A layout effect measures the root and
 * registers one renderer instance, and the later effects pass changed props to that instance
 * instead of making a new one. Only another kind replaces it. Resizes and visibility reach the
 * instance through observers, and the highlight is repainted through a painter set once for the
 * module. The root stays hidden until the renderer reports its first copy.
 */
import type { Ref } from 'react';
import {
  type ComponentPropsWithoutRef,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useMediaQuery } from '../../page/useMediaQuery';
import RING_FX_STYLES from './ringFx.css?inline';
import { createGlowSvg, type GlowHandles, paintRingFxGlow } from './ringHighlight';
import type { RingFxPresetName, RingFxThemeMode } from './ringPresets';
import { attachRingFxReflection, detachRingFxReflection, scheduleRingFxReflections } from './ringReflections';
import {
  enqueueRingFxGlow,
  type RingFxInstance,
  type RingFxKind,
  registerRingFxInstance,
  setRingFxGlowPainter,
  setRingFxInstanceVisible,
  setRingFxPreset,
  unregisterRingFxInstance,
  updateRingFxInstance,
} from './ringRenderer';

/** How far outside the window a ring is still kept going. */
const VIEW_MARGIN_PX = 64;

export interface RingFxOptions extends ComponentPropsWithoutRef<'div'> {
  readonly ref?: Ref<HTMLDivElement>;
  readonly variant?: 'button' | 'circle';
  readonly preset?: RingFxPresetName;
  readonly theme?: RingFxThemeMode | 'auto';
  readonly strength?: number;
  readonly paused?: boolean;
  /** For a pill; without it the wrapped control's own radius is taken. */
  readonly borderRadius?: number;
  /** Takes the wrapped control's own background, border and shadow away, so that the ring is its frame. */
  readonly normalizeHostStyles?: boolean;
  /** Elements beside the ring that mirror it, on dark ground. */
  readonly reflectionTargets?: readonly RefObject<HTMLElement | null>[];
  readonly disableGlow?: boolean;
  readonly shaderScale?: number;
  readonly ringCssPx?: number;
  readonly scale?: number;
}

/** What the painter needs of each ring with a highlight. */
const highlights = new WeakMap<
  RingFxInstance,
  { readonly handles: GlowHandles; readonly theme: RefObject<RingFxThemeMode> }
>();

// Set once at import for all rings. The painter finds a ring's SVG handles through the map and
// skips a ring that has none. Reading the theme from its ref at paint time means a theme change
// needs no new highlight.
setRingFxGlowPainter((instance, now) => {
  const highlight = highlights.get(instance);
  if (highlight)
    paintRingFxGlow(highlight.handles, instance, now, instance.opacityMul, highlight.theme.current);
});

function injectRingFxStyles(): void {
  // The id keeps a second evaluation of the module in the same page from adding the styles twice.
  if (document.getElementById('ring-fx-styles')) return;
  const style = document.createElement('style');
  style.id = 'ring-fx-styles';
  style.textContent = RING_FX_STYLES;
  document.head.append(style);
}
// Runs at import, so the styles are in place before the first ring renders.
injectRingFxStyles();

function useRingFxTheme(theme: RingFxThemeMode | 'auto'): RingFxThemeMode {
  // Asked even for a fixed theme, because a hook has to run on every render.
  const isDark = useMediaQuery('(prefers-color-scheme: dark)');
  if (theme !== 'auto') return theme;
  return isDark ? 'dark' : 'light';
}

/**
 * Takes the leading number of the top left corner alone: '12px' gives 12. Text without a number
 * gives 0, as does a missing element.
 */
const readRadius = (element: Element | null | undefined) =>
  element ? Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) || 0 : 0;

/** A control in a thin ring of flowing metal, with a highlight that rests where the metal is bright. */
export function RingFx({
  ref,
  children,
  variant = 'button',
  preset = 'chromatic',
  theme = 'auto',
  strength = 1,
  paused = false,
  borderRadius,
  normalizeHostStyles = true,
  reflectionTargets,
  disableGlow = false,
  shaderScale,
  ringCssPx,
  scale = 1,
  className = '',
  style,
  ...rest
}: RingFxOptions) {
  const kind: RingFxKind = variant === 'circle' ? 'circle' : 'pill';
  // Strength is held between 0 and 1, so 1.5 draws like 1.
  const opacityMul = Math.max(0, Math.min(1, strength));
  const themeMode = useRingFxTheme(theme);
  const themeRef = useRef(themeMode);
  // Refreshed on every render so that the painter, which runs outside React, sees the current
  // theme.
  themeRef.current = themeMode;
  const rootRef = useRef<HTMLDivElement>(null);
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const glowRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const instanceRef = useRef<RingFxInstance | null>(null);
  const ownRadiusRef = useRef(0);
  const [isShown, setShown] = useState(false);
  const [cornerRadius, setCornerRadius] = useState(0);
  // The caller's ref gets the root element, while rootRef stays free for the effects here.
  useImperativeHandle(ref, () => rootRef.current!);

  const resolveRadius = (width: number, height: number) => {
    const most = Math.min(width, height) / 2;
    if (kind === 'circle') return most;
    const contentRadius = readRadius(contentRef.current?.firstElementChild);
    // An explicit radius wins, even 0; then the wrapped control's own, then the root's. The result
    // is capped at half the shorter side: 999 on a box of 120 by 40 gives 20.
    return Math.min(borderRadius ?? (contentRadius || ownRadiusRef.current), most);
  };
  // The effect below lives as long as the kind does. Through this ref its resize handler uses the
  // latest borderRadius and not the one from its first run.
  const resolveRadiusRef = useRef(resolveRadius);
  resolveRadiusRef.current = resolveRadius;

  // biome-ignore lint/correctness/useExhaustiveDependencies: later changes reach the ring by the effects below
  useLayoutEffect(() => {
    // Layout effects run before the plain effects further down, and those count on instanceRef
    // being filled.
    const root = rootRef.current!;
    const container = glowRef.current!;
    ownRadiusRef.current = readRadius(root);
    // Sizes are at least 1, so an element without layout doesn't hand the renderer a zero size.
    const measure = () => {
      const cssWidth = Math.max(1, root.offsetWidth);
      const cssHeight = Math.max(1, root.offsetHeight);
      return { cssWidth, cssHeight, cornerRadius: resolveRadiusRef.current(cssWidth, cssHeight) };
    };
    const box = measure();
    const instance = registerRingFxInstance({
      hostCanvas: canvasRef.current!,
      ...box,
      kind,
      paused,
      opacityMul,
      scale,
      ...(shaderScale !== undefined && { shaderScale }),
      ...(ringCssPx !== undefined && { ringCssPx }),
      onFirstCopy: () => setShown(true),
    });
    instanceRef.current = instance;
    setCornerRadius(box.cornerRadius);

    // Takes size and radius from the instance, so after a resize updateRingFxInstance has to run
    // first. The old SVG is removed before the new one is made, and the map entry then points to
    // the new handles.
    const drawHighlight = () => {
      const { cssWidth: width, cssHeight: height } = instance;
      container.replaceChildren();
      const handles = createGlowSvg(container, {
        width,
        height,
        cornerRadius: instance.cornerRadius,
        kind,
        scale,
      });
      highlights.set(instance, { handles, theme: themeRef });
    };
    drawHighlight();
    enqueueRingFxGlow(instance);

    let resizeFrame = 0;
    const sizes = new ResizeObserver(() => {
      // Several notices within one frame end in a single measurement. Waiting for the next frame
      // also keeps the updates out of the observer's own callback, where a changed layout could
      // trigger it again.
      cancelAnimationFrame(resizeFrame);
      resizeFrame = requestAnimationFrame(() => {
        const next = measure();
        // The observer also reports once when it starts, and then the size is usually still the
        // registered one.
        if (next.cssWidth === instance.cssWidth && next.cssHeight === instance.cssHeight) return;
        updateRingFxInstance(instance, next);
        setCornerRadius(next.cornerRadius);
        drawHighlight();
      });
    });
    sizes.observe(root);
    // The last entry is the newest state when several have queued up. The margin lets a ring start
    // shortly before it scrolls into view.
    const views = new IntersectionObserver(
      (entries) => setRingFxInstanceVisible(instance, entries.at(-1)!.isIntersecting),
      { rootMargin: `${VIEW_MARGIN_PX}px` },
    );
    views.observe(root);

    // Observers and the pending frame are stopped first, so nothing measures or redraws for an
    // instance that is already unregistered.
    return () => {
      sizes.disconnect();
      views.disconnect();
      cancelAnimationFrame(resizeFrame);
      highlights.delete(instance);
      unregisterRingFxInstance(instance);
      instanceRef.current = null;
      container.replaceChildren();
    };
  }, [kind]);

  // The call names no instance, so the preset isn't set for this ring alone.
  useEffect(() => setRingFxPreset(preset, themeMode), [preset, themeMode]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind is another ring
  useEffect(() => {
    updateRingFxInstance(instanceRef.current!, {
      paused,
      opacityMul,
      scale,
      ...(shaderScale !== undefined && { shaderScale }),
      ...(ringCssPx !== undefined && { ringCssPx }),
    });
  }, [paused, opacityMul, scale, shaderScale, ringCssPx, kind]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind is another ring
  useEffect(() => {
    // Held in a constant for the clean-up: by then the layout effect has already emptied
    // instanceRef, or put the next ring into it.
    const instance = instanceRef.current!;
    if (!reflectionTargets || themeMode !== 'dark') return;
    // Targets whose element isn't mounted are left out. The effect compares the array by identity,
    // so a new array on each render detaches and attaches all reflections again.
    const elements = reflectionTargets.flatMap(({ current }) => current ?? []);
    instance.onAfterFrame = scheduleRingFxReflections;
    for (const element of elements) attachRingFxReflection(element, instance, rootRef.current!);
    return () => {
      instance.onAfterFrame = undefined;
      for (const element of elements) detachRingFxReflection(element);
    };
  }, [reflectionTargets, themeMode, kind]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the radius is read from the page, which these change
  useEffect(() => {
    // Uses the size the instance already has; only the radius is worked out anew, and it goes to
    // both the renderer and the CSS.
    const instance = instanceRef.current!;
    const radius = resolveRadiusRef.current(instance.cssWidth, instance.cssHeight);
    updateRingFxInstance(instance, { cornerRadius: radius });
    setCornerRadius(radius);
  }, [borderRadius, themeMode, variant, kind]);

  // Order matters in the spreads: the caller's attributes and style come first, so the ring's own
  // radius, opacity and visibility win. The children are hidden along with the root until the
  // first copy arrives.
  return (
    <div
      {...rest}
      className={`ring-fx-root ${className}`}
      data-normalize={normalizeHostStyles}
      data-paused={paused || undefined}
      data-shape={kind}
      data-theme={themeMode}
      data-variant={variant}
      ref={rootRef}
      style={
        {
          ...style,
          '--rfx-radius': `${cornerRadius}px`,
          '--rfx-strength': String(opacityMul),
          borderRadius: cornerRadius,
          opacity: isShown ? 1 : 0,
          visibility: isShown ? 'visible' : 'hidden',
        } as typeof style
      }
    >
      <canvas className="ring-fx-canvas" ref={canvasRef} />
      <div aria-hidden="true" className="ring-fx-inner" />
      <div aria-hidden="true" className="ring-fx-glow" hidden={disableGlow} ref={glowRef} />
      <div className="ring-fx-content" ref={contentRef}>
        {children}
      </div>
    </div>
  );
}
RingFx.displayName = 'RingFx';
