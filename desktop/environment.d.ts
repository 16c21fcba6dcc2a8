/** True in the build that developers' tools and tests use, false in what people start; fixed when the program is built. */
declare const DEV_BUILD: boolean;

/** The pure rooms name this type as pages and workers do; Node declares only its value. */
type MessagePort = import('node:worker_threads').MessagePort;
