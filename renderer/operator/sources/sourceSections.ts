import type { LiveInputDeviceKind, LiveInputSelection } from '#engine';
import type { CaptureApplication, CaptureSourceList } from '#shared';
import { NATIVE_SYSTEM_SOURCE_ID, SYSTEM_AUDIO_LABEL } from './liveSource';

type InputDevice = Pick<MediaDeviceInfo, 'deviceId' | 'label'>;

/** One source that can be picked from a list, or that would be there after some setting up. */
export interface SourceOption {
  /** Unique within its list. */
  readonly key: string;
  /** What selecting it starts; null while it still has to be set up. */
  readonly deviceId: string | null;
  readonly title: string;
  readonly subtitle: string | null;
  readonly isSystemAudio: boolean;
  readonly needsSetup: boolean;
  /** Captured outside the page; then `selection` is what starts it. */
  readonly native?: true;
  readonly selection?: LiveInputSelection;
  /** The application makes sound right now. */
  readonly playing?: boolean;
  readonly background?: boolean;
}

/** All live sources, as they are listed. */
export interface SourceSections {
  /** Null without native capture; then there are no applications either. */
  readonly system: SourceOption | null;
  readonly apps: readonly SourceOption[];
  readonly processes: readonly SourceOption[];
  readonly devices: readonly SourceOption[];
}

/** How the row of a source is drawn. */
export interface SourceOptionState {
  readonly active: boolean;
  readonly meta: string | null;
  readonly disabled: boolean;
  /** Shown, but not for picking now. */
  readonly locked: boolean;
  /** What scripts find the row by, where it isn't the listener's. */
  readonly testId?: string;
}

type ClassifyDevice = (device: InputDevice) => LiveInputDeviceKind;

const LOOPBACK_TITLE = 'Loopback input';

/** Numbers devices of one name, such as two equal interfaces. Their ids keep the order, however they are plugged in. */
function tellApart(devices: readonly InputDevice[]): InputDevice[] {
  return devices.map(({ deviceId, label }) => {
    const name = label.trim();
    const twins = name ? devices.filter((device) => device.label.trim() === name) : [];
    const number = twins.filter((twin) => twin.deviceId <= deviceId).length;
    return { deviceId, label: twins.length > 1 ? `${name} (${number})` : name };
  });
}

function buildDeviceSourceOptions(devices: readonly InputDevice[], classify: ClassifyDevice): SourceOption[] {
  const usable = tellApart(devices.filter(({ deviceId }) => deviceId));
  const [first, ...others] = usable.filter((device) => classify(device) === 'system');
  const microphones = usable.filter((device) => classify(device) !== 'system');
  const describe = (title: string, subtitle: string) => (device: InputDevice) => ({
    key: device.deviceId,
    deviceId: device.deviceId,
    title: device.label || title,
    subtitle,
    isSystemAudio: false,
    needsSetup: false,
  });
  return [
    {
      key: 'system',
      deviceId: first?.deviceId ?? null,
      title: SYSTEM_AUDIO_LABEL,
      subtitle: first?.label || null,
      isSystemAudio: true,
      needsSetup: !first,
    },
    ...others.map(describe(LOOPBACK_TITLE, 'Loopback')),
    ...microphones.map(describe('Audio input', 'Microphone')),
  ];
}

function describeApplication({
  applicationToken,
  label,
  runningOutput,
  category,
}: CaptureApplication): SourceOption {
  return {
    key: applicationToken,
    deviceId: applicationToken,
    title: label,
    subtitle: null,
    isSystemAudio: true,
    needsSetup: false,
    native: true,
    selection: { type: 'application', applicationToken, label },
    playing: runningOutput === true,
    background: category === 'background',
  };
}

const SYSTEM_OPTION: SourceOption = Object.freeze({
  key: NATIVE_SYSTEM_SOURCE_ID,
  deviceId: NATIVE_SYSTEM_SOURCE_ID,
  title: SYSTEM_AUDIO_LABEL,
  subtitle: 'Everything playing, including notifications and calls',
  isSystemAudio: true,
  needsSetup: false,
  native: true,
  selection: Object.freeze({ type: 'system', label: SYSTEM_AUDIO_LABEL }),
});

const byPlayingThenTitle = (a: SourceOption, b: SourceOption) =>
  Number(b.playing) - Number(a.playing) || a.title.localeCompare(b.title);

export function buildSourceSections({
  nativeSources = null,
  devices = [],
  classify,
  selectedId = null,
}: {
  readonly nativeSources?: CaptureSourceList | null;
  readonly devices?: readonly InputDevice[];
  readonly classify: ClassifyDevice;
  readonly selectedId?: string | null;
}): SourceSections {
  const deviceOptions = buildDeviceSourceOptions(devices, classify);
  if (!nativeSources?.available) return { system: null, apps: [], processes: [], devices: deviceOptions };
  const applications = nativeSources.applications.map(describeApplication).sort(byPlayingThenTitle);
  // A background process that was chosen stays in view.
  const isListed = ({ background, deviceId }: SourceOption) => !background || deviceId === selectedId;
  return {
    system: SYSTEM_OPTION,
    apps: applications.filter(isListed),
    processes: applications.filter((option) => !isListed(option)),
    devices: deviceOptions
      .filter(({ needsSetup }) => !needsSetup)
      // The system's sound has a row of its own, so a loopback is only a device here.
      .map((option) =>
        option.key === 'system'
          ? { ...option, title: option.subtitle ?? LOOPBACK_TITLE, subtitle: 'Loopback' }
          : option,
      ),
  };
}

export function describeDeviceSourceOption(
  activeId: string | null,
): (option: SourceOption) => SourceOptionState {
  return ({ deviceId }) => ({
    active: Boolean(deviceId) && deviceId === activeId,
    meta: null,
    disabled: false,
    locked: false,
  });
}
