import { mkdirSync, writeFileSync } from 'node:fs';
import { lstat, readFile, readlink, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { PAGE_HOST } from '#identity';
import type { Rectangle } from '../../contract';
import { explainPath } from '../explainPath';
import { isAlive } from '../isAlive';
import { readStoredFileSync } from '../storedFile';
import { killBrowser } from './browserProcess';
import { ROOM_PATIENCE_MS } from './patience';

/** Its profile's name: it draws the windows that people see. */
export const MAIN_BROWSER = 'browser';

type Settings = { [key: string]: Settings | unknown };

function merge(held: Settings, wanted: Settings): Settings {
  const merged = { ...held };
  for (const [key, value] of Object.entries(wanted)) {
    const inner = merged[key];
    const both = typeof value === 'object' && value !== null && typeof inner === 'object' && inner !== null;
    merged[key] = both ? merge(inner as Settings, value as Settings) : value;
  }
  return merged;
}

interface FirstWindow {
  /** Of its page. */
  readonly path: string;
  readonly width: number;
  readonly height: number;
  readonly place?: Rectangle | null;
}

/** The window as it opens: the browser keeps its size and place per page in its own settings file. */
function windowSettings({ path, place, ...size }: FirstWindow): Settings {
  const { x: left, y: top, width, height } = place ?? { x: 80, y: 60, ...size };
  return {
    browser: {
      app_window_placement: {
        [`${PAGE_HOST}_${path}`]: {
          left,
          top,
          right: left + width,
          bottom: top + height,
          maximized: false,
          work_area_left: 0,
          work_area_top: 0,
          work_area_right: left + width,
          work_area_bottom: top + height,
        },
      },
      // Dark from its first instant, also in a browser that takes no theme from a command line.
      theme: { color_scheme: 2, color_scheme2: 2 },
    },
    // None of the browser's own questions and bubbles belongs into this application.
    credentials_enable_service: false,
    autofill: { credit_card_enabled: false, profile_enabled: false },
    translate: { enabled: false },
    download_bubble: { partial_view_enabled: false },
    download: { prompt_for_download: true },
  };
}

/** A theme colours the window from its first instant, before any page is there. */
function themeManifest(backgroundColor: string): Settings {
  const colour = [1, 3, 5].map((start) => Number.parseInt(backgroundColor.slice(start, start + 2), 16));
  return {
    manifest_version: 3,
    name: 'Tessel window',
    version: '1',
    theme: { colors: { ntp_background: colour, frame: colour, frame_inactive: colour, toolbar: colour } },
  };
}

/**
 * Settles when no browser uses the profile any more. One whose application was killed needs a moment to end, and a new
 * one would hand its window over to it and vanish.
 */
export async function whenProfileIsFree(profileFolder: string, patienceMs = ROOM_PATIENCE_MS): Promise<void> {
  const lock = join(profileFolder, 'SingletonLock');
  // A browser's locks are links. Backups and clouds may bring them back as files, which it would take for another's.
  const isCopied = (await lstat(lock).catch(() => null))?.isFile();
  if (isCopied) await rm(lock);
  for (const end = Date.now() + patienceMs; ; await setTimeout(50)) {
    // "HOST-PID", on Linux and macOS only.
    const [, host, pid] = /^(.*)-(\d+)$/.exec(await readlink(lock).catch(() => '')) ?? [];
    if (pid === undefined) return;
    if (host === hostname() && isAlive(Number(pid))) {
      if (Date.now() < end) continue;
      // Frozen, it would stay for ever. Elsewhere than on Linux nothing tells whether it is still that browser.
      const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '');
      if (command.includes(profileFolder)) killBrowser(Number(pid));
    }
    // Left by a browser that died, perhaps before this machine got another name, which the next one would ask about.
    return rm(lock, { force: true });
  }
}

/** Writes what the browser must find at its start, and gives its theme's folder. Only while none uses the profile. */
export function prepareBrowserProfile(
  profileFolder: string,
  window: FirstWindow & { readonly backgroundColor: string },
): string {
  const themeFolder = `${profileFolder}-theme`;
  const settingsFile = join(profileFolder, 'Default/Preferences');
  try {
    mkdirSync(join(profileFolder, 'Default'), { recursive: true });
    mkdirSync(themeFolder, { recursive: true });
    const settings = merge(readStoredFileSync(settingsFile, JSON.parse) ?? {}, windowSettings(window));
    writeFileSync(settingsFile, JSON.stringify(settings));
    writeFileSync(join(themeFolder, 'manifest.json'), JSON.stringify(themeManifest(window.backgroundColor)));
  } catch (error) {
    const { path = profileFolder } = error as NodeJS.ErrnoException;
    throw new Error(explainPath('The settings file', path, error));
  }
  return themeFolder;
}
