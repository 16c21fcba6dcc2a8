import { cpSync, existsSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PAGE_HOST } from '#identity';
import { explainPath } from '../explainPath';
import { onceReleasedSync } from '../onceReleased';
import { removeSync } from '../removeSync.mjs';
import { readIfThere } from '../storedFile';

/** What a browser's profile must not begin without, since people would miss it in the application. */
interface ProfileHeritage {
  /** Only while no browser uses the profile. Throws where its browser would lose what nothing else has yet. */
  give(profileFolder: string): void;
  /** Keeps what only the browser knows, if there is one. */
  keep(): void;
}

interface ProfileHeritageOptions {
  readonly dataFolder: () => string;
  /** The profile behind the windows that people see. */
  readonly mainProfile: () => string;
  /** Where it would lie for a browser of another kind, which may have drawn them until now. */
  readonly otherProfile: () => string;
  /** Whether what pages store is in the data folder. Before, it is in the profile alone. */
  readonly hasStoredTexts: () => boolean;
}

/** From these a browser makes the ids by which a page knows its sound devices. */
const DEVICE_SALTS = 'Default/MediaDeviceSalts';
const PAGE_STORAGE = 'Default/Local Storage';

/** With less a browser can't open its pages' storage, and begins a new one in its place. */
const ROOM_BYTES = 8 * 1024 * 1024;

/** All of it or nothing: the disk may be full. */
function copyWhole(from: string, to: string) {
  const draft = `${to}.new`;
  try {
    cpSync(from, draft, { recursive: true });
    // What a killed browser left unfinished belongs to the old file.
    removeSync(`${to}-journal`);
    onceReleasedSync(() => renameSync(draft, to));
  } catch {
    removeSync(draft);
  }
}

function requireRoom(folder: string) {
  const path = join(folder, 'room');
  try {
    writeFileSync(path, new Uint8Array(ROOM_BYTES));
  } catch (error) {
    throw new Error(explainPath('The data folder', folder, error));
  } finally {
    removeSync(path);
  }
}

/** Null also before any page has asked for devices. */
function readSalts(file: string): Buffer | null {
  const salts = readIfThere(file);
  return salts?.includes(PAGE_HOST) ? salts : null;
}

function copySalts(from: string, to: string, mayReplace: boolean) {
  try {
    const held = readSalts(to);
    if (held && !mayReplace) return;
    const salts = readSalts(from);
    if (salts && !held?.equals(salts)) copyWhole(from, to);
  } catch {
    // What can't be read for now is not replaced.
  }
}

const giveSalts = (from: string, profileFolder: string) =>
  copySalts(from, join(profileFolder, DEVICE_SALTS), true);

export function createProfileHeritage(options: ProfileHeritageOptions): ProfileHeritage {
  const keptSalts = () => join(options.dataFolder(), 'device-salts');
  const keepSalts = (profileFolder: string) =>
    copySalts(join(profileFolder, DEVICE_SALTS), keptSalts(), false);

  let hasGiven = false;

  return {
    give(profileFolder) {
      const mainProfile = options.mainProfile();
      if (profileFolder !== mainProfile) return giveSalts(join(mainProfile, DEVICE_SALTS), profileFolder);
      hasGiven = true;
      const otherProfile = options.otherProfile();
      for (const profile of [mainProfile, otherProfile]) keepSalts(profile);
      giveSalts(keptSalts(), mainProfile);
      if (options.hasStoredTexts()) return;
      const [own, other] = [mainProfile, otherProfile].map((profile) => join(profile, PAGE_STORAGE));
      if (!existsSync(own!) && !existsSync(other!)) return;
      requireRoom(mainProfile);
      if (!existsSync(own!)) copyWhole(other!, own!);
    },
    keep() {
      if (hasGiven) keepSalts(options.mainProfile());
    },
  };
}
