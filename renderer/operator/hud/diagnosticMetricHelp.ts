/** What each figure of the diagnostics means, by the label it stands under. */
const DIAGNOSTIC_METRIC_HELP: Readonly<Record<string, string>> = {
  Path: 'The internal analysis path used inside that mode. Legacy often reports layered here.',
  Pitch: 'Which pitch-detection source the analysis favored for this frame.',
  Input: 'Which input classification the analyzer used, such as system audio, loopback, or mic-style input.',
  Modes: 'How many display-visible modal slots are active in the current frame.',
  Eval: 'Which 3D field-evaluation path is actually active right now. This reflects the renderer’s live material path, not just the selector setting.',
  Authority: 'Whether the canonical modal descriptor is complete and authoritative for this frame.',
  Slots: "Rendered modal slots compared with the descriptor's available radiation-potential capacity.",
  'Basis cache':
    'Current modal-basis-cache lifecycle state. Building means compute work has been enqueued, Ready means the canonical basis atlas can be sampled, Unavailable means basis compute failed closed.',
  Structure:
    'Overall structural confidence. Higher values mean the analyzer sees a stronger organized modal field.',
  Change: 'How much the modal structure is changing frame to frame. Higher means more reactive movement.',
  Coherence:
    'How internally consistent the active modal field is. Higher values usually mean clearer cymatic structure.',
  Steps: 'Current raymarch step budget used for this frame.',
  Excite: 'Field excitation strength reaching the renderer after analysis and gating.',
  Peak: 'Peak modal-field amplitude uploaded from the canonical descriptor.',
  'Obs Support': 'How strongly the current modal field is supported by renderer-side field authority.',
  Opacity: 'Average opacity contributed by the rendered volume this frame.',
  Density: 'Average body density in the raymarched field this frame.',
  Exit: 'Estimated early-exit ratio in the raymarch. Higher values usually mean more rays are terminating sooner.',
  Volume: 'Whether the volumetric field is currently considered visible.',
  Gate: 'Which runtime gate owns a hidden or near-black raymarch frame: render authority, modal basis, Spectral lane cache, volume visibility, or material output.',
  Overflow: 'Whether the observer produced more valid modes than descriptor capacity.',
  Chroma: 'Maximum Spectral Light color weight uploaded for the modal field.',
  Lane: 'Spectral lane-cache radiance input currently drawable by the material. This is the canonical Spectral packet signal, separate from modal color-slot Chroma.',
  Flux: 'Weighted spectral-flux contribution to Change. Higher values mean more fresh frequency-bin motion.',
  Hit: 'Weighted transient-energy contribution to Change. Higher values mean stronger attacks and onsets.',
  'Slot Δ': 'Weighted average slot-amplitude delta contribution to Change.',
  Turn: 'Weighted slot-turnover contribution to Change. Higher values mean more modes entering, leaving, or crossing the turnover threshold.',
  Timbre: 'Weighted timbral-redistribution contribution to Change, based on centroid versus band spread.',
  'Render Mode':
    'Whether the visible preview is still locally rendered or is showing the shared external-output feed.',
  Output: 'Current external-output frame size routed to Syphon.',
  Profile:
    'Requested external-output performance profile after desktop output resolution and profile selection.',
  FPS: 'Current FPS reported by the hidden Syphon output stage runtime snapshot.',
  TRAA: 'Whether temporal reprojection anti-aliasing is enabled in the render output graph.',
  SMAA: 'Whether final screen-space morphological anti-aliasing is enabled in the render output graph.',
  Phase: 'Current Syphon stage lifecycle phase in the desktop output controller.',
  Clients: 'Whether the Syphon server currently reports any attached clients.',
  Publishes: 'Successful Syphon publish count reported by the desktop output controller.',
  Stall:
    "Latest Syphon stall classification or reason. 'none' means the controller does not currently report a stall.",
};

/**
 * The label has to match a key of the table exactly, in case, spaces and signs: 'Obs Support' and
 * 'Slot Δ' are found, 'obs support' isn't. The same strings name the cells built in
 * diagnosticsModel.ts, so a label changed there without its key here loses its explanation and
 * falls back to the generic sentence. The compiler reports nothing in that case, because the table
 * is typed with plain string keys. The hover step in hud.page.test.tsx expects a tooltip with
 * 'Overall structural confidence.', so the entry for Structure has to keep those words.
 */
export function readDiagnosticMetricHelp(label: string): string {
  // A label without an entry gets a sentence made from itself. Method, Hint and Pitch Conf, which
  // diagnosticsModel.ts builds, have none, so 'Hint' gives 'Hint: diagnostic metric in the live
  // analysis snapshot.' The fallback is needed because the declared type promises a string for
  // every key, while a missing key yields undefined at run time. That sentence speaks of the
  // analysis snapshot, so a new figure from another source, such as the external output, needs its
  // own entry to be described correctly.
  return DIAGNOSTIC_METRIC_HELP[label] ?? `${label}: diagnostic metric in the live analysis snapshot.`;
}
