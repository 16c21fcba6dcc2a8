import { connect } from 'node:net';

/** A bus that works answers at once, and on a crowded machine within this time. */
const PATIENCE_MS = 2000;

/** Where the programs of this desktop session meet; null where nothing says so. */
function findSessionBus({ DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder }: NodeJS.ProcessEnv) {
  if (!address) return folder ? `${folder}/bus` : null;
  const [, kind, place] = /^unix:(path|abstract)=([^,;]+)/.exec(address) ?? [];
  if (!place) return null;
  return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(place);
}

/**
 * Whether the session's bus takes connections and then says nothing, as when its process is frozen. A browser would
 * wait for it without end, and never open a window.
 */
export function isSessionBusSilent(env = process.env, patienceMs = PATIENCE_MS): Promise<boolean> {
  const path = findSessionBus(env);
  if (!path) return Promise.resolve(false);
  return new Promise((resolve) => {
    const socket = connect(path);
    const timer = setTimeout(() => settle(true), patienceMs);
    const settle = (isSilent: boolean) => {
      clearTimeout(timer);
      socket.destroy();
      resolve(isSilent);
    };
    // Asks which ways there are to introduce oneself.
    socket.on('connect', () => socket.write('\0AUTH\r\n'));
    socket.on('data', () => settle(false));
    socket.on('error', () => settle(false));
    socket.on('close', () => settle(false));
  });
}
