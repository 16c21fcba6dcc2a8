import type { ParameterAutomationOperations } from './automation';
import type { AudioCapturePageBridge } from './capture';
import type { ChangelogOperations } from './changelog';
import type { ClipboardWriteResult, DemoAudioFile, DesktopWindowControls } from './desktop';
import type { LegalOperations } from './legal';
import type { ProgramMonitor } from './monitor';
import type { OutputBridge } from './stage/outputBridge';
import type { SupportOperations } from './support';
import type { UpdateOperations } from './update';

/**
 * The main window's only way to the main process: the one record that the desktop places in the page, as the
 * global `desktopApi`, before any page script runs. A page outside the desktop, as in tests, has none.
 */
export interface DesktopApi {
  /** Asks the user for one audio file; its path, or null when the user cancels. */
  openFile(): Promise<string | null>;
  demoAudio: { readFile(): Promise<DemoAudioFile> };
  isStored(): Promise<boolean>;
  devPerfProbeEnabled: boolean;
  /** The platform that the application runs as: "darwin", "win32" or "linux". */
  platform: string;
  windowControls: DesktopWindowControls;
  legal: LegalOperations;
  changelog: ChangelogOperations;
  support: SupportOperations;
  clipboard: { writeText(text: string): Promise<ClipboardWriteResult> };
  /** What people see of the program outputs, and the program itself in a canvas. */
  output: OutputBridge & { programMonitor: ProgramMonitor };
  parameterAutomation: ParameterAutomationOperations;
  updates: UpdateOperations;
  audioCapture: AudioCapturePageBridge;
}
