// What an operator would do in the main window, as functions that run in its page. They are sent there as text, so
// each holds all that it needs.

/** The little of a page that the steps touch: this room knows no documents. */
interface PageElement {
  readonly textContent: string | null;
  getAttribute(name: string): string | null;
  matches(selector: string): boolean;
  click(): void;
}
declare const document: {
  querySelector(selector: string): PageElement | null;
  querySelectorAll(selector: string): ArrayLike<PageElement>;
};

/** The live button at one moment. A missing one counts as disabled. */
export interface LiveButtonReading {
  readonly state: string | null;
  readonly disabled: boolean;
  readonly missing: boolean;
}

export function readLiveButtonState(): LiveButtonReading {
  const button = document.querySelector('[data-testid="source-live-button"]');
  if (!button) return { state: null, disabled: true, missing: true };
  const disabled = button.matches(':disabled, [aria-disabled="true"]');
  return { state: button.getAttribute('data-state'), disabled, missing: false };
}

/** Whether anybody else already reports a live source: the main process, or the output stage itself. */
export async function readLiveConvergenceDiagnostics(): Promise<{
  sourceLive: boolean;
  authoritativeLive: boolean;
}> {
  const page = globalThis as {
    desktopApi?: {
      output?: {
        getOutputStatus?(): Promise<{ diagnostics?: { sourceLiveState?: { isLive?: unknown } } } | null>;
      };
    };
    __tesselOutputMetrics?: {
      authoritativeStageStatus?: { sinkSessionId?: unknown; canonicalLive?: { phase?: unknown } } | null;
    };
  };
  const status = await page.desktopApi?.output?.getOutputStatus?.();
  const stage = page.__tesselOutputMetrics?.authoritativeStageStatus;
  const hasSession = typeof stage?.sinkSessionId === 'string' && stage.sinkSessionId !== '';
  return {
    sourceLive: status?.diagnostics?.sourceLiveState?.isLive === true,
    authoritativeLive: hasSession && stage.canonicalLive?.phase === 'live',
  };
}

/** A show is ended by two clicks. The second follows only where an end was asked for: anybody may have gone live since. */
export async function clickLiveButton(mayEndShow: boolean): Promise<void> {
  const button = document.querySelector('[data-testid="source-live-button"]');
  if (!button) throw new Error('LIVE button not found.');
  button.click();
  await new Promise<void>((resolve) => setTimeout(resolve, 0));
  if (mayEndShow && button.getAttribute('data-stop-armed') === 'true') button.click();
}

export function clickConfirmGoLiveButton(): boolean {
  const buttons = Array.from(document.querySelectorAll('button'));
  const confirm = buttons.find(({ textContent }) => textContent?.includes('Confirm go live'));
  confirm?.click();
  return confirm !== undefined;
}

/** Chooses the system's sound, or else an input device, where nothing is chosen yet. */
export async function selectSystemSource(): Promise<boolean> {
  const find = (testId: string, condition = '') =>
    document.querySelector(`[data-testid="${testId}"]${condition}`);
  if (find('source-live-button')) return true;
  const opener = find('source-sheet-toggle') ?? find('source-pill');
  if (!opener) return false;
  if (!find('sources-sheet')) opener.click();
  for (let wait = 0; wait < 30 && !find('sources-sheet'); wait++) {
    await new Promise<void>((resolve) => setTimeout(resolve, 16));
  }
  const option = find('source-option-system', ':not([data-needs-setup])') ?? find('source-option-device');
  option?.click();
  return option !== null;
}
