import { readErrorMessage } from '#engine';
import {
  type OscQueryAdvertiserStatus,
  type OscState,
  PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_FULL_TYPE,
  PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME,
  PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_TYPE,
} from '#shared';
import { type AnnounceService, announceService } from './serviceAnnouncement';

interface OscQueryAdvertiser {
  open(options?: {
    enabled?: boolean;
    serviceName?: string;
    queryPort?: number;
    oscHost?: string;
    oscPort?: number;
  }): OscQueryAdvertiserStatus;
  close(nextState?: OscState): OscQueryAdvertiserStatus;
  getStatus(): OscQueryAdvertiserStatus;
  /** Settles once the network has been told of everything withdrawn so far. */
  whenWithdrawn(): Promise<void>;
}

/** Lets OSCQuery clients on the local network find the server by themselves. */
export function createOscQueryBonjourAdvertiser({
  announce = announceService,
  publishStatus,
}: {
  announce?: AnnounceService;
  publishStatus(status: OscQueryAdvertiserStatus): void;
}): OscQueryAdvertiser {
  let status: OscQueryAdvertiserStatus = {
    state: 'disabled',
    serviceName: PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME,
    serviceType: PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_FULL_TYPE,
    fqdn: null,
    lastErrorMessage: null,
  };
  /** Of the publication that counts; events of any other come too late. */
  let token = 0;
  let withdraw: (() => Promise<void>) | null = null;
  let withdrawn = Promise.resolve();

  function setStatus(change: Partial<OscQueryAdvertiserStatus>) {
    status = { ...status, ...change };
    publishStatus(status);
    return status;
  }

  function close(nextState: OscState = 'closed') {
    token++;
    const ending = withdraw;
    withdraw = null;
    // The network forgets by itself what couldn't be withdrawn.
    if (ending) withdrawn = Promise.allSettled([withdrawn, ending()]).then(() => {});
    return setStatus({ state: nextState, fqdn: null, lastErrorMessage: null });
  }

  return {
    open({
      enabled = false,
      serviceName = PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME,
      queryPort = 9002,
      oscHost = '127.0.0.1',
      oscPort = 9001,
    } = {}) {
      if (!enabled) return close('disabled');
      if (withdraw) close();
      const publication = ++token;
      const tell = (change: Partial<OscQueryAdvertiserStatus>) => {
        if (publication === token) setStatus(change);
      };
      const fail = (error: unknown) => tell({ state: 'error', lastErrorMessage: readErrorMessage(error) });
      setStatus({ state: 'opening', serviceName, fqdn: null, lastErrorMessage: null });
      try {
        withdraw = announce(
          {
            name: serviceName,
            type: PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_TYPE,
            port: queryPort,
            txt: {
              app: 'Tessel',
              role: 'parameter-automation',
              oscHost,
              oscPort: String(oscPort),
              oscTransport: 'UDP',
              path: '/',
            },
          },
          { onUp: (fqdn) => tell({ state: 'ready', fqdn, lastErrorMessage: null }), onError: fail },
        );
      } catch (error) {
        fail(error);
      }
      return status;
    },
    close,
    getStatus: () => status,
    whenWithdrawn: () => withdrawn,
  };
}
