import { type AudioSession, createAudioSession } from './session/audioSession';

const audioSession = createAudioSession();

/** The page's one audio session. It is never replaced: disposing it only resets it. */
export function getAudioSession(): AudioSession {
  return audioSession;
}
