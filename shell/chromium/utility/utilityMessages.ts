import type { PortForUtility } from '../ports/travellingPorts';

/** What passes between this process and its utilities. Node copies it as structured clones. */
export interface ToUtility {
  readonly data: unknown;
  readonly ports: readonly PortForUtility[];
}

/** The first message says where pages find the utility; all others are its own. */
export type FromUtility = { readonly address: string } | { readonly data: unknown };
