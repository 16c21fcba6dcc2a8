import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openPlayedShow } from './playedShow.fixture';
import type { PlayedSource } from './playedSound.fixture';

beforeAll(() => {
  const values = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
  };
  vi.stubGlobal('document', {});
  vi.stubGlobal('window', Object.assign(new EventTarget(), { localStorage }));
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, 16));
  vi.stubGlobal('cancelAnimationFrame', (frame: number) => clearTimeout(frame));
});
afterAll(() => vi.unstubAllGlobals());

/** The same numbers for the same seed. */
function createRandom(seed: number) {
  let state = Math.imul(seed, 0x9e3779b1);
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** A source that refuses takes some time to be known of. */
const REPORT_MS = 400;
/** How long the latest wish may still be on its way. */
const ANSWER_MS = 1000;
/** Until another line has taken the place of a broken one. */
const LINE_RETURNS_MS = 100;

/** Hands at the show bar, misfortunes around it, and what all of them should lead to. */
function openHands(seed: number) {
  const random = createRandom(seed);
  const show = openPlayedShow(createRandom(-seed));
  const { controller, controlsStore, devices } = show;
  const wanted = { isPerformer: false, isLive: false, source: 'mic' as PlayedSource, program: 'off' };
  /** Since when the show was to be live, or not. */
  const turns = [{ at: Date.now(), isLive: false }];
  /** Something has happened since the last press that may have ended the show, and may not. */
  let isUncertain = false;
  /** What the last press or choice was said to: that must obey at once or fail. A visit's first stage is yet to come. */
  let heardBy: ReturnType<typeof show.readStage> | 'the next' = null;
  let chosenAt = 0;
  let lostAt = 0;
  /** Over another line a press is said again, and a device that refuses is then tried again for a while. */
  let lineLastsUntil = 0;
  let isOnAir = false;
  /** When a show that nobody had ended counted as off air, and could have been ended by accident. */
  let offAirAt: number | null = null;
  function look() {
    const wasOnAir = isOnAir;
    isOnAir = controller.getSnapshot().authoritativePerformerAudio.liveRequestId !== null;
    if (wasOnAir && !isOnAir && wanted.isLive && !isUncertain) offAirAt ??= Date.now();
  }
  const watch = setInterval(look, 10);

  function turn(isLive: boolean, at = Date.now()) {
    // What has happened until now is held against what was wanted until now.
    look();
    isUncertain = false;
    wanted.isLive = isLive;
    turns.push({ at, isLive });
  }
  devices.onFailure = () => {
    const failedAt = Date.now();
    const stage = show.readStage();
    // One that goes on with a show tries a device again for a while.
    if (stage !== heardBy && heardBy !== 'the next' && wanted.source !== 'system') return;
    isUncertain = true;
    // That may have been told again already, and then tries again for a while.
    if (heardBy === 'the next') return;
    setTimeout(() => {
      const pressedAt = turns.at(-1)!.at;
      // One that was lost is tried again for a while.
      const isFinal = pressedAt <= failedAt && Math.max(lostAt, lineLastsUntil) < pressedAt;
      if (isFinal && show.readStage() === stage) turn(false, failedAt);
    }, REPORT_MS);
  };

  function choose(source: PlayedSource) {
    const isLocked = source === 'system' && show.readBar().onAirPhase === 'on-air';
    // No hand is quicker.
    if (isLocked || Date.now() - chosenAt < 50) return;
    chosenAt = Date.now();
    heardBy = show.readStage();
    wanted.source = source;
    // While a show starts, this starts it anew.
    if (source === 'system') turns.push({ at: Date.now(), isLive: wanted.isLive });
    const selection = source === 'system' ? { type: 'system', label: 'System audio' } : null;
    show.readBar().selectSource({ deviceId: source, label: source, selection } as never);
  }
  /** Another program's sound may be lost with what carries it, and is then not captured again by itself. */
  const happen = (misfortune: () => unknown) => () => {
    if (wanted.source === 'system') isUncertain = true;
    misfortune();
  };
  function breakSoon() {
    const afterMs = random() * 200;
    lineLastsUntil = Date.now() + afterMs + LINE_RETURNS_MS;
    return afterMs;
  }
  const isFree = () => wanted.isPerformer && !controller.getSnapshot().outputBusy;

  const acts = {
    'live button'() {
      const { liveButtonDisabled, onAirPhase, toggleLive } = show.readBar();
      if (!wanted.isPerformer || liveButtonDisabled) return;
      turn(onAirPhase !== 'on-air');
      heardBy = show.readStage();
      void toggleLive();
    },
    mode() {
      const isOnAir = wanted.isPerformer && show.readBar().onAirPhase === 'on-air';
      if (isOnAir || (!wanted.isPerformer && controller.getSnapshot().modeTransitionBusy)) return;
      wanted.isPerformer = !wanted.isPerformer;
      wanted.program = 'off';
      turn(wanted.isPerformer && show.readAudio().isLiveInputActive);
      heardBy = 'the next';
      controller.setAppMode(wanted.isPerformer ? 'performer' : 'listener');
    },
    'listen to it here'() {
      const isLiveInputActive = !show.readAudio().isLiveInputActive;
      if (!wanted.isPerformer)
        show.hear({ isLiveInputActive, liveInputUiState: isLiveInputActive ? 'active' : 'idle' });
    },
    mic: () => choose('mic'),
    line: () => choose('line'),
    system: () => choose('system'),
    program() {
      if (!isFree()) return;
      wanted.program = wanted.program === 'off' ? 'syphon' : 'off';
      void controller.selectOutputDestination(wanted.program as 'off');
    },
    'restart output'() {
      const restart = () => void controller.restartOutput();
      // A rehearsal has only its stage to restart.
      if (isFree()) (wanted.program === 'off' ? happen(restart) : restart)();
    },
    'top view': () => controller.camera.selectPreset('top-down'),
    'side view': () => controller.camera.selectPreset('side'),
    'reset view': () => controller.camera.resetPreset(),
    knob: () => controlsStore.updateControl('bloomStrength', Math.round(random() * 100) / 100),
    'frame rate': () => controlsStore.updateControl('customTargetFps', 24 + Math.floor(random() * 100)),
    hearing: () => show.hear({ liveInputAcousticIntent: random() < 0.5 ? 'ambient' : 'vocal' }),
    'helper dies': happen(show.killHelper),
    'stage dies': happen(show.replaceStage),
    'stage line breaks': happen(() => show.breakStageLine(breakSoon())),
    'window line breaks': happen(() => show.breakWindowLine(breakSoon())),
    'sources refuse'() {
      devices.isFailing = true;
      setTimeout(() => (devices.isFailing = false), 100 + random() * 300);
    },
    'sources are slow': () => (devices.slownessMs = 300),
    'sources are quick': () => (devices.slownessMs = 20),
    'sound service starts anew'() {
      show.serveSound(false);
      setTimeout(() => show.serveSound(true), 100 + random() * 300);
    },
    'source is lost'() {
      lostAt = Date.now();
      show.readStage()?.sound.lose();
    },
  };

  /** Whatever is not as the last hand wanted it, once all is quiet. */
  function listFaults(): string[] {
    const faults: string[] = [];
    const check = (what: string, actual: unknown, expected: unknown) => {
      if (actual !== expected) faults.push(`${what}: ${actual} instead of ${expected}`);
    };
    for (const { source, at, isTwice } of show.openings) {
      const last = turns.findLast((each) => each.at <= at)!;
      if (isTwice) faults.push(`${source} was opened twice`);
      if (!last.isLive && at - last.at > ANSWER_MS) faults.push(`${source} was opened unasked`);
    }
    check('the show was off air at', offAirAt, null);
    check('the output is busy', controller.getSnapshot().outputBusy, false);
    check('the program goes to', show.readProgram(), wanted.program);
    const stage = show.readStage();
    check('there is a stage', stage !== null, wanted.isPerformer);
    if (!stage) return faults;

    const { onAirPhase } = show.readBar();
    const heard = stage.sound.readOpen();
    check('the bar has come to rest', ['standby', 'on-air', 'error'].includes(onAirPhase), true);
    check('the bar says "on air"', onAirPhase === 'on-air', heard !== null);
    if (!isUncertain) check('the show is live', heard !== null, wanted.isLive);
    if (heard) {
      check('the stage hears', heard, wanted.source);
      const { acousticIntent } = stage.sound.readAnalysis();
      check('the stage hears as', acousticIntent, show.readAudio().liveInputAcousticIntent);
    }
    const { liveInputSelection, selectedDeviceId } = controller.getSnapshot().authoritativePerformerAudio;
    check('the bar names', liveInputSelection?.type ?? selectedDeviceId, wanted.source);
    const { canonicalCameraPose } = stage.stage.view.read();
    const { previewCameraPose } = controller.camera.getSnapshot();
    check('the view', JSON.stringify(canonicalCameraPose), JSON.stringify(previewCameraPose));
    const { bloomStrength } = controlsStore.getSnapshot().controlsState;
    check('the knob', stage.stage.controlsRef.current.bloomStrength, bloomStrength);
    return faults;
  }
  return {
    acts,
    random,
    listFaults,
    close() {
      clearInterval(watch);
      show.close();
    },
  };
}
type Act = keyof ReturnType<typeof openHands>['acts'];

/** Plays acts, with the time between them in milliseconds, or as many at random as the seed has habits for. */
async function play(seed: number, script?: readonly (Act | number)[]): Promise<readonly string[]> {
  // Each begins at the same moment, so that a seed always plays the same.
  vi.useFakeTimers({
    now: 0,
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
  });
  const { acts, random, listFaults, close } = openHands(seed);
  const done: (Act | number)[] = [];
  async function perform(act: Act | number) {
    done.push(act);
    if (typeof act === 'number') await vi.advanceTimersByTimeAsync(act);
    else acts[act]();
  }
  try {
    for (const act of script ?? []) await perform(act);
    if (!script) {
      const names = Object.keys(acts) as Act[];
      const habits = names.filter((name) => name === 'mode' || random() < 0.4);
      await perform('mode');
      for (let step = 0; step < 24; step++) {
        await perform(Math.floor(random() * (random() < 0.4 ? 30 : 600)));
        await perform(random() < 0.3 ? 'live button' : habits[Math.floor(random() * habits.length)]!);
      }
    }
    await vi.advanceTimersByTimeAsync(8000);
    const faults = listFaults();
    return faults.length > 0 ? [...faults, `seed ${seed}: ${done.join(', ')}`] : [];
  } finally {
    close();
    vi.useRealTimers();
  }
}

const READY = ['mode', 2000] as const;
const LIVE = [...READY, 'live button', 1000] as const;
/** For most of a second. */
const REFUSING = Array.from({ length: 9 }, () => ['sources refuse', 90] as const).flat();

test.each<[string, readonly (Act | number)[]]>([
  ['the source that was chosen last goes live', [...LIVE, 'live button', 500, 'system', 'live button']],
  [
    'a source that was chosen right before the press, too',
    [...LIVE, 'live button', 500, 'line', 'live button'],
  ],
  ['a program on its way out comes back with its operator', [...READY, 'program', 100, 'mode', 2000, 'mode']],
  ['a restart ends with the visit', [...READY, 'program', 500, 'restart output', 20, 'mode', 900, 'mode']],
  ['a restarted rehearsal goes live', [...READY, 'restart output', 10, 'live button']],
  ['a show ends over a broken line to the stage', [...LIVE, 'stage line breaks', 10, 'live button']],
  ['a show ends over a broken line to the window', [...LIVE, 'window line breaks', 10, 'live button']],
  ['a show ends while its helper dies', [...LIVE, 'helper dies', 'live button']],
  [
    'each visit opens a source once',
    [...LIVE, 'live button', 500, 'mode', 1000, 'mode', 2000, 'live button'],
  ],
  [
    'a start that has failed waits for the next press',
    [...READY, 'sources refuse', 'live button', 2000, 'stage dies'],
  ],
  ['a device that was lost comes back', [...LIVE, 'source is lost']],
  ['one that another stage has to wait for, too', [...LIVE, 'stage dies', ...REFUSING]],
  ['so does one that was chosen on air', [...LIVE, 'line', 500, 'stage dies', ...REFUSING]],
  [
    'a source that is chosen right after the press, while that is said again',
    [...READY, 'system', 'stage dies', 260, 'live button', 10, 'line'],
  ],
  [
    'no device takes the place of a program that nobody can find',
    [...READY, 'system', 'live button', 1000, 'sound service starts anew'],
  ],
  ['another one takes the place of a lost device', [...LIVE, 'source is lost', 100, 'line']],
  ['another stage shows the same view', [...LIVE, 'top view', 500, 'stage dies']],
  ['a view outlasts the end before it', [...LIVE, 'window line breaks', 2, 'live button', 2, 'top view']],
  [
    'a view outlasts an end that takes long',
    [
      ...READY,
      'system',
      'sources are slow',
      'live button',
      1500,
      'live button',
      50,
      'stage line breaks',
      300,
      'top view',
    ],
  ],
  [
    'a program that is slow to be released keeps nobody from the next start',
    [
      ...READY,
      'system',
      'sources are slow',
      'live button',
      1500,
      'live button',
      20,
      'stage line breaks',
      300,
      'live button',
    ],
  ],
  [
    'a press on "Retry" counts while another output is on its way',
    [...READY, 'system', 'live button', 1500, 'helper dies', 320, 'live button'],
  ],
  ['what this window hears moves to the stage', ['listen to it here', ...READY]],
])('%s', async (_, script) => {
  for (let seed = 1; seed <= 5; seed++) expect(await play(seed, script)).toEqual([]);
});

test('whatever is done and whatever breaks, the show ends up as it was wanted last', async () => {
  const [first = 1, count = 40] = (process.env.TESSEL_SEEDS ?? '').split('+').filter(Boolean).map(Number);
  for (let seed = first; seed < first + count; seed++) expect(await play(seed)).toEqual([]);
}, 3_600_000);
