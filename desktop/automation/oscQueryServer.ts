import { createServer as createHttpServer, type RequestListener, type Server } from 'node:http';
import { readErrorMessage } from '#engine';
import type { OscState } from '#shared';
import { readLocalAddress } from './hostAddress';
import {
  createJsonResponse,
  createNoContentResponse,
  type OscQueryResponse,
  resolveParameterAutomationOscQueryRequest,
} from './oscQueryRequest';

/** How the server stands that describes the address space. */
interface OscQueryServerStatus {
  readonly state: OscState;
  readonly listenHost: string;
  readonly listenPort: number;
  readonly lastErrorMessage: string | null;
}

interface OscQueryServer {
  open(options?: {
    listenHost?: string;
    listenPort?: number;
    /** Where clients are told to send OSC: to this port, at the address at which they have reached the server. */
    oscPort?: number;
  }): OscQueryServerStatus;
  close(nextState?: OscState): OscQueryServerStatus;
  getStatus(): OscQueryServerStatus;
}

type Request = Parameters<RequestListener>[0];
type Response = Parameters<RequestListener>[1];

/** Pages of other programs may read the address space as well; there is nothing to change. */
const ACCESS_HEADERS = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET, HEAD, OPTIONS',
  'Access-Control-Allow-Headers': 'Content-Type',
};

function writeJsonResponse(request: Request, response: Response, { statusCode, body }: OscQueryResponse) {
  response.writeHead(statusCode, {
    ...ACCESS_HEADERS,
    ...(body !== undefined && { 'Content-Type': 'application/json; charset=utf-8' }),
  });
  response.end(body === undefined || request.method === 'HEAD' ? undefined : `${JSON.stringify(body)}\n`);
}

export function createOscQueryParameterAutomationServer({
  createServer = createHttpServer,
  publishStatus,
}: {
  createServer?: (handler: RequestListener) => Server;
  publishStatus(status: OscQueryServerStatus): void;
}): OscQueryServer {
  let status: OscQueryServerStatus = {
    state: 'disabled',
    listenHost: '127.0.0.1',
    listenPort: 9002,
    lastErrorMessage: null,
  };
  let server: Server | null = null;

  function setStatus(change: Partial<OscQueryServerStatus>) {
    status = { ...status, ...change };
    publishStatus(status);
    return status;
  }

  function answer({ method, url, socket }: Request, oscPort: number): OscQueryResponse {
    if (method === 'OPTIONS') return createNoContentResponse();
    if (method !== 'GET' && method !== 'HEAD') {
      return createJsonResponse({ error: 'method-not-allowed' }, 405);
    }
    try {
      return resolveParameterAutomationOscQueryRequest(url, { oscHost: socket.localAddress, oscPort });
    } catch (error) {
      return createJsonResponse({ error: readErrorMessage(error) }, 400);
    }
  }

  function close(nextState: OscState = 'closed') {
    const closing = server;
    server = null;
    closing?.close();
    closing?.closeAllConnections();
    return setStatus({ state: nextState });
  }

  return {
    open({ listenHost = '127.0.0.1', listenPort = 9002, oscPort = 9001 } = {}) {
      if (server) close();
      const opened = createServer((request, response) =>
        writeJsonResponse(request, response, answer(request, oscPort)),
      );
      server = opened;
      setStatus({ state: 'opening', listenHost, listenPort, lastErrorMessage: null });
      opened.on('error', (error) => {
        if (opened === server) setStatus({ state: 'error', lastErrorMessage: readErrorMessage(error) });
      });
      opened.listen(listenPort, readLocalAddress(listenHost), () => {
        if (opened === server) setStatus({ state: 'ready' });
      });
      return status;
    },
    close,
    getStatus: () => status,
  };
}
