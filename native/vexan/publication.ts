import type {
  ProgramFrame,
  ProgramSessionOptions,
  PublicationFailure,
  PublicationResult,
  PublicationSelection,
  PublicationStatus,
  SubmissionOutcome,
} from './contract';
import { openPublicationServer, type PublicationServer } from './publicationServer';

/** A session's one publication: which was asked for last, and whether it stands. */
interface Publication {
  set(selection: PublicationSelection): { readonly revision: string };
  wait(revision: string): Promise<PublicationResult>;
  getStatus(): PublicationStatus;
  publish(program: ProgramFrame, pixels: Uint8Array): Promise<SubmissionOutcome['publication']>;
  close(): Promise<void>;
}

export function createPublication({
  runPublicationWork,
  onPublicationSettled,
}: Pick<ProgramSessionOptions, 'runPublicationWork' | 'onPublicationSettled'>): Publication {
  let revision = 0;
  let selected: PublicationSelection = { destination: 'off' };
  let state: PublicationStatus['state'] = 'detached';
  let error: PublicationFailure | null = null;
  let server: PublicationServer | null = null;
  let attachments = 0;
  let settled: Promise<PublicationResult> = Promise.resolve({ state: 'detached', error: null });

  async function detach() {
    const ended = server;
    server = null;
    await ended?.close();
  }

  async function change(own: number, previous: Promise<unknown>): Promise<PublicationResult> {
    await previous;
    const isCurrent = () => own === revision;
    if (!isCurrent()) return { state: 'superseded', error: null };
    const { destination, serverName = 'Tessel' } = selected;
    try {
      await runPublicationWork(
        async () => {
          await detach();
          if (destination === 'off' || !isCurrent()) return;
          server = await openPublicationServer(serverName, onPublicationSettled);
          attachments += 1;
        },
        { isCurrent },
      );
      if (isCurrent()) state = server ? 'attached' : 'detached';
    } catch (thrown) {
      const { message, code = 'publication-failed' } = thrown as Error & { code?: string };
      if (isCurrent()) {
        state = 'failed';
        error = { message, code };
      }
    }
    if (!isCurrent()) return { state: 'superseded', error: null };
    onPublicationSettled();
    return { state: state as PublicationResult['state'], error };
  }

  const attachmentEpoch = () => (state === 'attached' && server ? String(attachments) : null);

  return {
    set(selection) {
      const isSame =
        selection.destination === selected.destination && selection.serverName === selected.serverName;
      // What failed is tried again; what stands keeps standing.
      if (!isSame || state === 'failed') {
        selected = selection;
        revision += 1;
        state = selection.destination === 'off' ? 'detached' : 'attaching';
        error = null;
        settled = change(revision, settled);
      }
      return { revision: String(revision) };
    },
    async wait(awaited) {
      const result = awaited === String(revision) ? await settled : null;
      return awaited === String(revision) ? result! : { state: 'superseded', error: null };
    },
    getStatus: () => ({
      state,
      attachmentEpoch: attachmentEpoch(),
      revision: String(revision),
      hasClients: state === 'attached' && server !== null && server.hasClients(),
      identity: server?.identity ?? null,
      error,
    }),
    async publish(program, pixels) {
      const own = { attachmentEpoch: attachmentEpoch(), revision: String(revision) };
      if (selected.destination === 'off') return { state: 'off', reason: null, ...own };
      if (!server || state !== 'attached')
        return { state: 'dropped', reason: 'The program is not published yet.', ...own };
      if (!server.isFound()) {
        state = 'attaching';
        settled = change(revision, settled);
        return { state: 'dropped', reason: 'The program is being published anew.', ...own };
      }
      try {
        await server.publish(program, pixels);
        return { state: 'published', reason: null, ...own };
      } catch (thrown) {
        return { state: 'failed', reason: (thrown as Error).message, ...own };
      }
    },
    async close() {
      revision += 1;
      selected = { destination: 'off' };
      await settled;
      await detach();
      state = 'detached';
    },
  };
}
