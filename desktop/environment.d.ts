/** The pure rooms name this type as pages and workers do; Node declares only its value. */
type MessagePort = import('node:worker_threads').MessagePort;
