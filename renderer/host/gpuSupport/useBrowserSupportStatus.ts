/*
 * Turns the one-time graphics probe into React state. The first render gets a synchronous answer,
 * either 'checking' or, for a phone, 'unsupported'; the asynchronous probe then settles it, and a
 * change of `forceWebGL` starts the round again. A renderer that fails later can still overturn a
 * good result through the returned callback. The newest probe is mirrored to a global for readers
 * outside React.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { isMobileClient } from '../../page/clientPlatform';
import { reportMissingRenderer } from '../../visualizer/gpu/rendererInfo';
import type { UnsupportedReason } from './unsupportedScreenCopy';
import {
  buildMobileUnsupportedProbe,
  buildRendererInitFailureProbe,
  canFallBackToWebGl2,
  probeWebGpuSupport,
  type WebGpuSupportProbe,
} from './webGpuSupportProbe';

declare global {
  /** What the last look at this client's graphics has found. */
  var __tesselSupportProbe: WebGpuSupportProbe | undefined;
}

type BrowserSupportStatus = 'checking' | 'supported' | 'unsupported';

interface BrowserSupport {
  readonly status: BrowserSupportStatus;
  readonly probe: WebGpuSupportProbe | null;
}

const CHECKING: BrowserSupport = { status: 'checking', probe: null };

/**
 * A phone can be refused without waiting for the probe. With WebGL2 forced it has to wait like
 * other clients, since it may well be able to draw that way.
 */
function readInitialSupport(forceWebGL: boolean): BrowserSupport {
  if (forceWebGL || !isMobileClient(navigator)) return CHECKING;
  return { status: 'unsupported', probe: buildMobileUnsupportedProbe(navigator) };
}

/**
 * Whether this client can draw, with WebGPU or, when forced, with WebGL2. A client that lacks only WebGPU is not
 * called unsupported: `onWebGlNeeded` is asked to force WebGL2 instead.
 */
export function useBrowserSupportStatus(forceWebGL: boolean, onWebGlNeeded?: () => void) {
  const [{ status, probe }, setSupport] = useState(() => readInitialSupport(forceWebGL));
  // Holds the newest callback so that the probe effect need not depend on it; otherwise a caller
  // passing an inline function would start a new probe on each render.
  const onWebGlNeededRef = useRef(onWebGlNeeded);

  useEffect(() => {
    onWebGlNeededRef.current = onWebGlNeeded;
  }, [onWebGlNeeded]);

  useEffect(() => {
    // While a new check runs, `probe` is null and the global is removed, so that readers don't
    // take the previous finding for the present one.
    if (probe) globalThis.__tesselSupportProbe = probe;
    else delete globalThis.__tesselSupportProbe;
  }, [probe]);

  useEffect(() => {
    // Goes false on unmount or when `forceWebGL` changes. A slow WebGPU answer that arrives after
    // the switch to WebGL2 is then dropped instead of overwriting the newer result.
    let isCurrent = true;
    setSupport(readInitialSupport(forceWebGL));
    probeWebGpuSupport(forceWebGL).then((found) => {
      if (!isCurrent) return;
      // Nothing is stored on this path: the status stays as it was until the owner sets
      // `forceWebGL`, which runs this effect again. Without a callback, the same finding is
      // reported and shown as unsupported.
      if (onWebGlNeededRef.current && canFallBackToWebGl2(found)) {
        onWebGlNeededRef.current();
        return;
      }
      if (found.failureCode) reportMissingRenderer(found.failureCode);
      setSupport({ status: found.status, probe: found });
    });
    return () => {
      isCurrent = false;
    };
  }, [forceWebGL]);

  // The empty dependency list keeps this function's identity stable, so it can be listed in a
  // caller's effect dependencies without setting that effect off.
  const markRendererInitUnsupported = useCallback((error: unknown) => {
    setSupport({ status: 'unsupported', probe: buildRendererInitFailureProbe(error) });
  }, []);

  const unsupportedReason: UnsupportedReason =
    probe?.failureCode === 'mobile-unsupported' ? 'mobile' : 'browser';
  return {
    browserSupportStatus: status,
    supportProbe: probe,
    unsupportedReason,
    isUnsupported: status === 'unsupported',
    isSupportReady: status === 'supported',
    markRendererInitUnsupported,
  };
}
