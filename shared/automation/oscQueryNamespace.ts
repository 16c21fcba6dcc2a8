/*
 * Describes the automation addresses as a tree of OSCQuery nodes, so that a client can learn where
 * to send and what each address takes. Control definitions and performer endpoints are turned into
 * leaf nodes, which are put into containers under '/tessel'. The value kind derived from a
 * definition decides the range, and for controls the type tags too. The finder walks such a tree
 * by path, and the host info is built separately. Trees are made anew on each call and nothing is
 * cached.
 */
import { CONTROL_DEFINITIONS, type ControlValue } from '#engine';
import { type AutomationSurface, getAutomatableControlDefinitions } from './automatableControls';
import { OSC_CONTROL_PREFIX } from './automationCommand';
import {
  type AutomationDefinition,
  type ControlValueKind,
  getParameterAutomationControlValueKind,
  readOptionValues,
} from './automationValue';
import {
  PERFORMER_AUTOMATION_SURFACE,
  PERFORMER_CAMERA_AUTOMATION_DEFINITIONS,
  PERFORMER_PRESET_AUTOMATION_DEFINITIONS,
  type PerformerEndpointDefinition,
} from './performerEndpoints';

/** The container of all control addresses. */
export const OSC_QUERY_CONTROL_ROOT = '/tessel/control';
/** Under this name the address space is found on the network. */
export const PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME = 'Tessel Parameter Automation';
export const PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_TYPE = 'oscjson';
/**
 * The service type in the form that DNS service discovery uses: an underscore, the type above, and
 * the protocol. The two must change together.
 */
export const PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_FULL_TYPE = '_oscjson._tcp';

/** What one argument may be: a range, or one of several values. */
interface OscQueryRange {
  /**
   * A control may have one bound without the other, so each is optional.
   */
  readonly MIN?: number;
  readonly MAX?: number;
  readonly VALS?: readonly (number | string)[];
}

/** One address of the space that OSCQuery clients read, or a container of more. */
export interface OscQueryNode {
  readonly FULL_PATH: string;
  /** The OSC type tags of its arguments. */
  readonly TYPE?: string;
  /** 2 can be written; 3 also answers with its value. */
  readonly ACCESS?: 2 | 3;
  /**
   * One entry for each argument, in their order: a colour has three.
   */
  readonly RANGE?: readonly OscQueryRange[];
  readonly DESCRIPTION: string;
  readonly TAGS?: readonly string[];
  /**
   * Present on containers, even empty ones, and absent on leaves; the finder descends by it.
   */
  readonly CONTENTS?: Record<string, OscQueryNode>;
  readonly TESSEL_PARAMETER?: {
    readonly key: string;
    readonly label: string;
    readonly group: string | null;
    readonly valueKind: ControlValueKind | null;
    readonly defaultValue: ControlValue;
    /**
     * Set on endpoints alone; nodes of plain controls leave it out.
     */
    readonly feedback?: boolean;
  };
}

/** Where to send OSC, and what the address space tells about itself. */
interface OscQueryHostInfo {
  readonly NAME: string;
  readonly OSC_IP: string;
  readonly OSC_PORT: number;
  readonly OSC_TRANSPORT: string;
  readonly EXTENSIONS: Readonly<Record<string, boolean>>;
}

/**
 * These tags must be ones the normalizers accept: a boolean refuses "f", and a colour needs
 * exactly three numbers.
 */
const OSC_QUERY_TYPES: Readonly<Record<ControlValueKind, string>> = {
  scalar: 'f',
  boolean: 'i',
  enum: 's',
  color: 'fff',
};

/**
 * A definition of no known kind gets an empty string, meaning no arguments.
 */
export const getOscQueryType = (valueKind: ControlValueKind | null): string =>
  valueKind ? OSC_QUERY_TYPES[valueKind] : '';

export function getOscQueryRange(
  valueKind: ControlValueKind | null,
  definition: Pick<AutomationDefinition, 'binding'>,
): OscQueryRange[] {
  const { min, max } = definition.binding ?? {};
  switch (valueKind) {
    case 'scalar':
      // A bound that is undefined leaves no field behind, while a bound of 0 stays. With neither
      // bound the result is still one entry, an empty object, so the list keeps matching the one
      // argument.
      return [{ ...(min !== undefined && { MIN: min }), ...(max !== undefined && { MAX: max }) }];
    case 'boolean':
      return [{ VALS: [0, 1] }];
    case 'enum':
      return [{ VALS: readOptionValues(definition) }];
    case 'color':
      return Array.from({ length: 3 }, () => ({ MIN: 0, MAX: 1 }));
    default:
      return [];
  }
}

/**
 * Leaves out null and empty tags, so a definition without a value kind gets no gap in its list.
 */
const createTags = (...tags: (string | null)[]) =>
  ['tessel', 'parameter-automation', ...tags].filter((tag) => tag !== null && tag !== '') as string[];

export function createOscQueryTags(
  valueKind: ControlValueKind | null,
  { group, folder }: Pick<AutomationDefinition, 'group' | 'folder'>,
): string[] {
  // An empty group counts as missing and falls back to the folder. A group 'Stage Light' becomes
  // the tag 'stage-light'.
  return createTags(valueKind, (group || folder || 'control').toLowerCase().replaceAll(' ', '-'));
}

export function createOscQueryContainerNode(
  path: string,
  description: string,
  contents: Record<string, OscQueryNode> = {},
): OscQueryNode {
  return { FULL_PATH: path, DESCRIPTION: description, CONTENTS: contents };
}

/**
 * The optional texts fall back step by step to the key, so a node has a description even if the
 * definition has just a key. An unknown value kind still gives a node, with an empty TYPE and
 * RANGE.
 */
export function createOscQueryControlNode(definition: AutomationDefinition): OscQueryNode {
  const { key, label, title, group, folder, defaultValue } = definition;
  const valueKind = getParameterAutomationControlValueKind(definition);
  return {
    FULL_PATH: `${OSC_CONTROL_PREFIX}${key}`,
    TYPE: getOscQueryType(valueKind),
    ACCESS: 2,
    RANGE: getOscQueryRange(valueKind, definition),
    DESCRIPTION: title || label || key,
    TAGS: createOscQueryTags(valueKind, definition),
    TESSEL_PARAMETER: {
      key,
      label: label || key,
      group: group || folder || null,
      valueKind,
      defaultValue,
    },
  };
}

/** How each kind of endpoint presents itself; an action takes a trigger without data. */
const ENDPOINT_FACES = {
  axis: { TYPE: 'f', ACCESS: 3, tag: 'scalar' },
  slot: { TYPE: 'i', ACCESS: 3, tag: 'slot' },
  action: { TYPE: 'I', ACCESS: 2, tag: 'action' },
} as const;

/**
 * Type and access come from the kind of endpoint, not from its value kind: a slot is a scalar, yet
 * is announced as "i" rather than "f".
 */
export function createEndpointOscQueryNode(endpoint: PerformerEndpointDefinition): OscQueryNode {
  const { key, kind, domain, oscPath, label, title, group, defaultValue } = endpoint;
  const { TYPE, ACCESS, tag } = ENDPOINT_FACES[kind];
  const valueKind = getParameterAutomationControlValueKind(endpoint);
  // An action has no value to report, so it also gets no RANGE: spreading false adds no field.
  const feedback = kind !== 'action';
  return {
    FULL_PATH: oscPath,
    TYPE,
    ACCESS,
    ...(feedback && { RANGE: getOscQueryRange(valueKind, endpoint) }),
    DESCRIPTION: title,
    TAGS: createTags(tag, domain),
    TESSEL_PARAMETER: { key, label, group, valueKind, defaultValue, feedback },
  };
}

function createTree(children: Record<string, OscQueryNode>): OscQueryNode {
  return createOscQueryContainerNode('/', 'Tessel OSC parameter automation address space.', {
    tessel: createOscQueryContainerNode('/tessel', 'Tessel OSC endpoints.', children),
  });
}

/**
 * The children are named by key, in the order the definitions are returned. FULL_PATH of the
 * container and of its controls comes from two constants, OSC_QUERY_CONTROL_ROOT and
 * OSC_CONTROL_PREFIX, which have to agree, or a node would report another path than the one it is
 * found at.
 */
function createControlContainer(
  definitions: readonly AutomationDefinition[],
  surface: AutomationSurface,
): OscQueryNode {
  return createOscQueryContainerNode(
    OSC_QUERY_CONTROL_ROOT,
    'Writable Tessel parameter automation controls.',
    Object.fromEntries(
      getAutomatableControlDefinitions(definitions, { surface }).map((definition) => [
        definition.key,
        createOscQueryControlNode(definition),
      ]),
    ),
  );
}

/**
 * Holds controls alone, without camera or presets, and takes other definitions or another surface
 * where a caller passes them.
 */
export function createParameterAutomationOscQueryTree({
  definitions = CONTROL_DEFINITIONS,
  surface = null,
}: {
  definitions?: readonly AutomationDefinition[];
  surface?: AutomationSurface;
} = {}): OscQueryNode {
  return createTree({ control: createControlContainer(definitions, surface) });
}

/**
 * The name under which an endpoint is found is its axis or else its action, while its FULL_PATH is
 * the oscPath of the definition. The last part of that path therefore has to be the same name, as
 * with 'home' in '/tessel/camera/orbit/home'.
 */
const createEndpointNodes = (endpoints: readonly PerformerEndpointDefinition[]) =>
  Object.fromEntries(
    endpoints.map((endpoint) => [endpoint.axis ?? endpoint.action, createEndpointOscQueryNode(endpoint)]),
  );

/** The whole address space of a show. */
export function createPerformerParameterAutomationOscQueryTree(): OscQueryNode {
  // The order of the fields is the order in which clients see the containers.
  return createTree({
    control: createControlContainer(CONTROL_DEFINITIONS, PERFORMER_AUTOMATION_SURFACE),
    camera: createOscQueryContainerNode('/tessel/camera', 'Tessel camera automation endpoints.', {
      orbit: createOscQueryContainerNode(
        '/tessel/camera/orbit',
        'Writable Tessel orbit camera axes.',
        createEndpointNodes(PERFORMER_CAMERA_AUTOMATION_DEFINITIONS),
      ),
    }),
    preset: createOscQueryContainerNode(
      '/tessel/preset',
      'Recall saved Tessel presets by slot.',
      createEndpointNodes(PERFORMER_PRESET_AUTOMATION_DEFINITIONS),
    ),
  });
}

/** The node at a path, forgiving surplus slashes; null where there is none. */
export function findPerformerParameterAutomationOscQueryNode(path: unknown = '/'): OscQueryNode | null {
  let node: OscQueryNode | null = createPerformerParameterAutomationOscQueryTree();
  // Dropping empty parts makes 'tessel//control/' the names 'tessel' and 'control'. A path that
  // isn't a string gives no names and so leads to the root.
  const names = typeof path === 'string' ? path.trim().split('/').filter(Boolean) : [];
  for (const name of names) {
    // Asks for own fields, since 'toString' would otherwise find an inherited function. Once a
    // name is missing, node stays null for the names that follow.
    node = node?.CONTENTS && Object.hasOwn(node.CONTENTS, name) ? node.CONTENTS[name]! : null;
  }
  return node;
}

/**
 * Each field falls back on its own, so a caller can give the port alone. The default address is
 * the local machine, which clients elsewhere can't reach; for them oscIp has to be passed.
 */
export function createParameterAutomationOscQueryHostInfo({
  name = PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME,
  oscIp = '127.0.0.1',
  oscPort = 9001,
  oscTransport = 'UDP',
}: {
  name?: string;
  oscIp?: string;
  oscPort?: number;
  oscTransport?: string;
} = {}): OscQueryHostInfo {
  return {
    NAME: name,
    OSC_IP: oscIp,
    OSC_PORT: oscPort,
    OSC_TRANSPORT: oscTransport,
    EXTENSIONS: { ACCESS: true, RANGE: true, DESCRIPTION: true, TAGS: true, TESSEL_PARAMETER: true },
  };
}
