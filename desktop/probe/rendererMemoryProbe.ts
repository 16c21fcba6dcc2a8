/*
 * Combines two views of a page's memory: what the page's own performance interface reports, and
 * what the system reports for its process. As the process isn't identified directly, `findProcess`
 * matches it by processor time, and both `sample` and `takeHeapSnapshot` take the process number
 * from there. The window is looked up anew for each use, and a missing or destroyed one makes the
 * call throw. Heap snapshots go to files in a folder per process and run.
 */
import { mkdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AppWindow, ProcessMetrics } from '#shell';

const DEFAULT_ARTIFACT_ROOT = join(tmpdir(), 'tessel-renderer-memory-probe');
const LONGEST_SEGMENT = 80;

/** A part of a path that any text may become, whatever it holds. */
function sanitizePathSegment(value: unknown, fallback: string): string {
  // Dots and slashes are among the characters replaced, so a value can't lead to another folder.
  // `../Run 7!` becomes `-run-7-` and then, with the outer dashes gone, `run-7`.
  const words = String(value ?? '')
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/^-+|-+$/g, '');
  // A value with no usable character, such as `..`, ends up empty here and takes the fallback.
  return words.slice(0, LONGEST_SEGMENT) || fallback;
}

/** Runs in the page, so it holds all that it needs. */
function readPageMemory() {
  const MOST_LISTED = 20;
  const RECENT_MEASURES = 2000;
  type Measure = PerformanceEntryLike & {
    readonly detail?: { readonly devtools?: { readonly properties?: unknown } };
  };
  type PerformanceEntryLike = { readonly name: string };
  // `performance.memory` is not a standard field and is missing in some browsers, hence the
  // optional types and the null for the script heap.
  const timeline = performance as unknown as {
    readonly memory?: { usedJSHeapSize: number; totalJSHeapSize: number; jsHeapSizeLimit: number };
    getEntriesByType?(type: string): readonly Measure[];
  };
  // Undefined means that the page has no such list. Marks and resources then report null, while
  // measures fall back to an empty list and report 0.
  const list = (type: string) => timeline.getEntriesByType?.(type);
  const countNames = (names: readonly string[]) => {
    const counts = new Map<string, number>();
    for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1);
    // The sort is stable, so names with equal counts stay in the order of their first appearance.
    // The names `a`, `b`, `b` give `b` with 2, then `a` with 1.
    return [...counts].sort(([, a], [, b]) => b - a).slice(0, MOST_LISTED);
  };
  const readTrigger = ({ detail }: Measure) => {
    const properties = detail?.devtools?.properties;
    const pairs = Array.isArray(properties) ? (properties as [unknown, unknown][]) : [];
    const find = (key: string) => pairs.find(([name]) => name === key)?.[1];
    // Component `SourcePill` with method `setState` gives `SourcePill:setState`. If one is missing
    // the other stands without a colon.
    return [find('Component name'), find('Method name')].filter(Boolean).join(':') || 'unknown';
  };

  const { memory } = timeline;
  const measures = list('measure') ?? [];
  // The name and trigger lists cover only these last entries, while the tracked components are
  // counted over all. With 5000 measures, the lists start at index 3000.
  const recent = measures.slice(-RECENT_MEASURES);
  const trackedComponentMeasures: Record<string, number> = { ListenerControls: 0, SourcePill: 0 };
  for (const { name } of measures) {
    // Names may carry invisible zero-width characters, which would make an equal-looking name
    // differ. They are dropped for this comparison only; `recentMeasureNames` shows names as they
    // are.
    const plain = name.replace(/\u200b|\u200c|\u200d|\ufeff/g, '');
    if (Object.hasOwn(trackedComponentMeasures, plain)) trackedComponentMeasures[plain]! += 1;
  }
  return {
    scriptHeap: memory
      ? {
          usedBytes: Number(memory.usedJSHeapSize) || null,
          totalBytes: Number(memory.totalJSHeapSize) || null,
          limitBytes: Number(memory.jsHeapSizeLimit) || null,
        }
      : null,
    performanceEntries: {
      marks: list('mark')?.length ?? null,
      measures: measures.length,
      resources: list('resource')?.length ?? null,
      trackedComponentMeasures,
      recentMeasureNames: countNames(recent.map(({ name }) => name)).map(([name, count]) => ({
        name,
        count,
      })),
      recentComponentUpdateTriggers: countNames(
        recent.filter(({ name }) => name === 'Update').map(readTrigger),
      ).map(([trigger, count]) => ({ trigger, count })),
    },
  };
}

/** Measures the memory of the main window's page, for whoever looks for a leak. */
export function createDevRendererMemoryProbe({
  getWindow,
  getAppMetrics = async () => [],
  artifactRoot = DEFAULT_ARTIFACT_ROOT,
  now = () => new Date(),
}: {
  readonly getWindow: () => AppWindow | null;
  readonly getAppMetrics?: () => Promise<readonly ProcessMetrics[]>;
  readonly artifactRoot?: string;
  readonly now?: () => Date;
}) {
  // The window may be closed or replaced between calls, so callers shouldn't keep a page for
  // later.
  function requireRendererPage() {
    const window = getWindow();
    if (!window || window.isDestroyed())
      throw new Error('Desktop renderer memory probe window is unavailable.');
    if (window.page.isDestroyed())
      throw new Error("Desktop renderer memory probe window's page contents are unavailable.");
    return window.page;
  }

  /** The browser doesn't say which process is whose: the page's has computed for as long as the page says. */
  async function findProcess(): Promise<ProcessMetrics | null> {
    const seconds = await requireRendererPage().inspection.readProcessSeconds();
    // If the page reports 12.4 seconds and two renderers show 3.1 and 12.6, the second wins with a
    // distance of 0.2. Processes without a time count as 0. This is the nearest match, not proof,
    // when several have similar times.
    const distance = ({ cpuSeconds }: ProcessMetrics) => Math.abs((cpuSeconds ?? 0) - seconds);
    const renderers = (await getAppMetrics()).filter(({ type }) => type === 'renderer');
    // Null when no renderer is listed, as with the default metrics, which are empty. The process
    // fields of the results are then null.
    return renderers.toSorted((a, b) => distance(a) - distance(b))[0] ?? null;
  }

  return {
    async sample() {
      const page = requireRendererPage();
      // The process figures are taken before the page measures itself, so the two sets don't
      // describe exactly the same moment.
      const found = await findProcess();
      const measured = await page.run(readPageMemory);
      const memory = found?.memory;
      return {
        sampledAt: now().toISOString(),
        rendererPid: found?.pid ?? null,
        // Tools that somebody opened from outside are not ours to see.
        devToolsOpen: false,
        ...measured,
        processMemory: memory
          ? {
              workingSetSizeKb: memory.workingSetSize || null,
              peakWorkingSetSizeKb: memory.peakWorkingSetSize || null,
              privateBytes: memory.privateBytes || null,
            }
          : null,
      };
    },
    async takeHeapSnapshot(params: unknown) {
      const { runId, label } = (params ?? {}) as Readonly<Record<string, unknown>>;
      const { inspection } = requireRendererPage();
      // A missing run or label becomes `run` or `snapshot`. Calls with equal names in one process
      // lead to the same path, so distinct labels are needed to keep several snapshots.
      const folder = join(artifactRoot, String(process.pid), sanitizePathSegment(runId, 'run'));
      const path = join(folder, `${sanitizePathSegment(label, 'snapshot')}.heapsnapshot`);
      mkdirSync(folder, { recursive: true });
      // Collecting first keeps objects that nothing refers to any more out of the snapshot, where
      // they could pass for a leak.
      await inspection.collectGarbage();
      await inspection.writeHeapSnapshot(path);
      const rendererPid = (await findProcess())?.pid ?? null;
      return { rendererPid, path, sizeBytes: statSync(path).size, forcedGarbageCollection: true };
    },
    closeDevTools() {
      requireRendererPage();
      return { wasOpen: false, isOpen: false };
    },
  };
}
