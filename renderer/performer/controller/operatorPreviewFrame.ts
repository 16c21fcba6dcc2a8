import { AUDIO_FEATURE_AUTHORITY_ROLES } from '#engine';
import type { AcousticExternalFrame, AcousticMirror } from '../../audio/mirror/acousticMirror';
import type { OutputAuthoritativeDriver } from '../commands/outputAuthoritativeDriver';
import type { FollowOutput } from './outputState';

/** Shows the operator's preview what the stage hears, while this window still analyses sound itself. */
export function createOperatorPreviewFrame({
  mirror,
  driver,
  onReady,
}: {
  readonly mirror: AcousticMirror;
  readonly driver: Pick<OutputAuthoritativeDriver, 'subscribeAcousticModels'>;
  readonly onReady: (isReady: boolean) => void;
}) {
  const frameRef: { current: AcousticExternalFrame | null } = { current: null };
  let isWanted = false;

  function show(frame: AcousticExternalFrame | null) {
    frameRef.current = frame;
    onReady(frame !== null);
  }

  return {
    frameRef: frameRef as { readonly current: AcousticExternalFrame | null },
    start(follow: FollowOutput): readonly (() => void)[] {
      return [
        follow(
          ({ performerActive }) => [performerActive],
          ([performerActive]) => {
            isWanted = performerActive;
            show(isWanted ? mirror.readExternalFrame() : null);
          },
        ),
        follow(
          ({ performerActive, audioFeatureAuthorityRole, activeSinkSessionId }) => {
            const isProducer = audioFeatureAuthorityRole === AUDIO_FEATURE_AUTHORITY_ROLES.localProducer;
            return [performerActive && isProducer ? activeSinkSessionId : null];
          },
          ([sinkSessionId]) => void driver.subscribeAcousticModels(sinkSessionId),
        ),
        mirror.subscribeObservations(
          () => {
            if (isWanted) show(mirror.readExternalFrame());
          },
          undefined,
          () => show(null),
        ),
      ];
    },
  };
}
