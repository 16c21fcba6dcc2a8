import type { NoticeRecord } from '../../operator/sources/SourceNotice';
import type { DisplayLoss } from '../status/displayLoss';
import { describeInputError, type PerformerInputModel } from './inputModel';
import type { OutputTrouble } from './outputFault';
import type { OutputLamp } from './outputRoutingModel';

const SHOW_BAR_NOTICE_ACTIONS = Object.freeze({
  retryInput: 'retry-input',
  chooseInput: 'choose-input',
  chooseOutput: 'choose-output',
  restartOutput: 'restart-output',
} as const);
export type ShowBarNoticeAction = (typeof SHOW_BAR_NOTICE_ACTIONS)[keyof typeof SHOW_BAR_NOTICE_ACTIONS];
export type ShowBarNotice = NoticeRecord<ShowBarNoticeAction>;

const DISPLAY_LOSSES: Readonly<Record<DisplayLoss, string>> = {
  'display-removed': 'The display was disconnected',
  'operator-window': 'This window was moved onto the display',
  'display-back': 'A display is back',
};
const isDisplayLoss = (trouble: OutputTrouble | null): trouble is DisplayLoss =>
  trouble !== null && Object.hasOwn(DISPLAY_LOSSES, trouble);

/** The one thing that the operator should know now: what the audience would notice first comes first. */
export function resolveShowBarNotice({
  status,
  inputMissing,
  inputWaiting,
  inputLabel,
  selectionIssue,
  output,
  outputTrouble,
}: {
  status: Pick<PerformerInputModel['status'], 'active' | 'phase' | 'errorCode'>;
  inputMissing: boolean;
  inputWaiting: boolean;
  inputLabel: string;
  /** Why the chosen program can't be heard, in words for people. */
  selectionIssue: string | null;
  output: { readonly title: string; readonly lamp: OutputLamp };
  outputTrouble: OutputTrouble | null;
}): ShowBarNotice | null {
  const say = (id: string, message: string, action: ShowBarNotice['action'] = null): ShowBarNotice => ({
    id,
    message,
    action,
    timeoutMs: null,
  });
  if (outputTrouble === 'silent')
    return say('output:silent', "The output doesn't answer. If it stays so, it restarts by itself");
  if (outputTrouble === 'refused')
    return say('output:refused', "This browser can't perform: try another one");
  if (isDisplayLoss(outputTrouble)) {
    const action = { id: 'choose-output', label: 'Choose output' } as const;
    const message = `${DISPLAY_LOSSES[outputTrouble]}: the audience sees nothing`;
    return say(`output:${outputTrouble}`, message, action);
  }
  if (output.lamp === 'stalled' || output.lamp === 'fault' || outputTrouble === 'failed') {
    const what = output.lamp === 'stalled' ? 'stalled' : 'failed';
    const which = output.lamp === 'off' ? 'The output' : `${output.title} output`;
    const action = { id: 'restart-output', label: 'Restart output' } as const;
    return say(`output:${what}`, `${which} ${what}`, action);
  }
  const choose = { id: 'choose-input', label: 'Choose input' } as const;
  // Whatever has ended the show, trying again would not help.
  if (selectionIssue) return say('input:missing', selectionIssue, choose);
  // While a program that has quit is waited for, nothing is analysed: that is no failure of its own.
  if (status.phase === 'error' && !inputWaiting) {
    // On air, trying again would mean to end the show first.
    const canRetry = !status.active && status.errorCode !== 'permission-denied';
    const action = canRetry ? ({ id: 'retry-input', label: 'Retry' } as const) : null;
    return say(`input:${status.errorCode}`, describeInputError(status.errorCode), action);
  }
  if (inputWaiting) return say('input:waiting', `Reconnecting to ${inputLabel || 'your input'}…`);
  return inputMissing ? say('input:missing', `${inputLabel || 'Your input'} isn't connected`, choose) : null;
}
