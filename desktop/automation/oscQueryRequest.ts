import {
  createParameterAutomationOscQueryHostInfo,
  findPerformerParameterAutomationOscQueryNode,
  type OscQueryNode,
  PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME,
} from '#shared';

/** An answer to an OSCQuery request, before it is written out. */
export interface OscQueryResponse {
  readonly statusCode: number;
  readonly body?: unknown;
}

/** What a request may ask of a node, one by one. */
const ATTRIBUTE_QUERY_KEYS: readonly (keyof OscQueryNode)[] = [
  'FULL_PATH',
  'CONTENTS',
  'TYPE',
  'ACCESS',
  'RANGE',
  'DESCRIPTION',
  'TAGS',
  'TESSEL_PARAMETER',
];

export const createJsonResponse = (body: unknown, statusCode = 200): OscQueryResponse => ({
  statusCode,
  body,
});
export const createNoContentResponse = (statusCode = 204): OscQueryResponse => ({ statusCode });

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** Answers a request for the address space. Throws when its target is no address. */
export function resolveParameterAutomationOscQueryRequest(
  target = '/',
  {
    oscHost = '127.0.0.1',
    oscPort = 9001,
    hostName = PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME,
  }: { oscHost?: string; oscPort?: number; hostName?: string } = {},
): OscQueryResponse {
  const { pathname, searchParams } = new URL(`http://localhost${target}`);
  const keys = [...searchParams.keys()].map((key) => key.toUpperCase());
  if (keys.includes('HOST_INFO')) {
    return createJsonResponse(
      createParameterAutomationOscQueryHostInfo({ name: hostName, oscIp: oscHost, oscPort }),
    );
  }
  const node = findPerformerParameterAutomationOscQueryNode(decodePath(pathname));
  if (!node) return createJsonResponse({ error: 'not-found' }, 404);
  if (keys.length === 0) return createJsonResponse(node);

  const selected: Record<string, unknown> = {};
  for (const key of keys) {
    // What a control stands at is told by feedback, never here.
    if (key === 'VALUE') return createNoContentResponse();
    const attribute = ATTRIBUTE_QUERY_KEYS.find((known) => known === key);
    if (!attribute) return createJsonResponse({ error: 'unsupported-attribute' }, 400);
    if (node[attribute] === undefined) return createNoContentResponse();
    selected[attribute] = node[attribute];
  }
  return createJsonResponse(selected);
}
