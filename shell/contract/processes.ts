/** Why a process is no more, as far as the system told. */
export interface ProcessGoneDetails {
  readonly type: string;
  readonly reason: 'crashed' | 'killed' | 'oom' | 'abnormal-exit' | 'launch-failed';
  readonly exitCode?: number;
  /** What it is known by: a page's process by its address. */
  readonly name?: string;
  readonly serviceName?: string;
}

/** One process of the application, and the memory it holds in kilobytes as far as the system tells. */
export interface ProcessMetrics {
  readonly pid: number;
  readonly type: string;
  /** For how long it has computed, as far as the browser tells. */
  readonly cpuSeconds: number | null;
  readonly memory: {
    readonly workingSetSize: number;
    readonly peakWorkingSetSize: number;
    readonly privateBytes: number;
  } | null;
}
