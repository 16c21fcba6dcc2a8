/*
 * Turns a support probe into plain text, one fact to a line. Summary, raw error, steps and note
 * drop out when missing, while a missing failure code is written as 'none'.
 */
import type { WebGpuSupportProbe } from './webGpuSupportProbe';

/** What people send when they ask why they see no picture. */
export function formatWebGpuDiagnosticsReport(probe: WebGpuSupportProbe | null): string {
  if (!probe) return 'Tessel WebGPU diagnostics are unavailable.';
  const { guidance, rawError } = probe;
  const lines = [
    'Tessel WebGPU diagnostics',
    '',
    ...(guidance ? [`Summary: ${guidance.summary}`] : []),
    `Status: ${probe.status}`,
    `Failure code: ${probe.failureCode ?? 'none'}`,
    `Platform: ${probe.platform}`,
    `Browser family: ${probe.browserFamily}`,
    ...(rawError ? [`Raw error: ${rawError}`] : []),
    ...probe.diagnostics,
  ];
  if (guidance?.steps.length) {
    // The index starts at 0, so the first step is written as '1.'.
    lines.push('', 'Suggested next steps:', ...guidance.steps.map((step, index) => `${index + 1}. ${step}`));
  }
  if (guidance?.caveat) lines.push('', `Note: ${guidance.caveat}`);
  return `${lines.join('\n')}\n`;
}
