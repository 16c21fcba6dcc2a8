/*
 * Keeps the subscribers of the analysis and calls them one by one, each inside its own guard. An
 * error thrown by a subscriber suspends it and is kept as text for whoever asks; a revocation
 * lifts the suspension.
 */
import { type CompleteAudioFeatureModel, readErrorMessage } from '#engine';
import type { FeatureRevocationNotice } from './audioFeatureRuntimeStatus';

type FeatureModelListener = (model: CompleteAudioFeatureModel) => void;

interface FeatureObserverSubscription {
  readonly onError: ((error: unknown) => void) | undefined;
  readonly onRevoke: ((notice: FeatureRevocationNotice) => void) | undefined;
  suspended: boolean;
}

/**
 * Those who follow the analysis, in the order in which they came. One who fails hears nothing more until the next
 * revocation; the others don't notice.
 */
export interface FeatureObservers {
  subscribe(
    listener: FeatureModelListener,
    onError?: (error: unknown) => void,
    onRevoke?: (notice: FeatureRevocationNotice) => void,
  ): () => void;
  publish(model: CompleteAudioFeatureModel): void;
  revoke(notice: FeatureRevocationNotice): void;
  readNotificationFailure(): string | null;
  clear(): void;
}

export function createFeatureObservers(): FeatureObservers {
  const subscriptions = new Map<FeatureModelListener, FeatureObserverSubscription>();
  let notificationFailure: string | null = null;

  function notify(subscription: FeatureObserverSubscription, call: () => void): void {
    try {
      call();
    } catch (error) {
      // Set before `onError` is called, so that a publication started from there already passes
      // this subscriber by.
      subscription.suspended = true;
      notificationFailure = readErrorMessage(error);
      try {
        subscription.onError?.(error);
      } catch {
        // Whoever fails at hearing of a failure can't be helped.
      }
    }
  }

  return {
    subscribe(listener, onError, onRevoke) {
      if (typeof listener !== 'function') throw new TypeError('Observation subscriber must be a function');
      const subscription = { onError, onRevoke, suspended: false };
      // A listener that subscribes again gets new callbacks and loses its suspension, but keeps
      // its old place in the order.
      subscriptions.set(listener, subscription);
      return () => {
        // After a second subscription of the same listener, the first one's release must not
        // remove the newer entry.
        if (subscriptions.get(listener) === subscription) subscriptions.delete(listener);
      };
    },
    publish(model) {
      // The copy fixes who is called in this round: a listener added meanwhile waits for the next
      // model, and one removed meanwhile still gets this one.
      for (const [listener, subscription] of [...subscriptions])
        if (!subscription.suspended) notify(subscription, () => listener(model));
    },
    revoke(notice) {
      const notified = [...subscriptions.values()];
      // All are readmitted before the first is told, and one whose `onRevoke` throws is suspended
      // anew.
      for (const subscription of notified) subscription.suspended = false;
      for (const subscription of notified) notify(subscription, () => subscription.onRevoke?.(notice));
    },
    readNotificationFailure: () => notificationFailure,
    clear: () => subscriptions.clear(),
  };
}
