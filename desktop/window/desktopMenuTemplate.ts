import type { MenuItem } from '#shell';

/** What the menu's own items do. An item without an action isn't in the menu. */
export interface DesktopMenuActions {
  readonly onOpenLegal?: () => void;
  readonly onOpenChangelog?: () => void;
  readonly onReportBug?: () => void;
  readonly onSendFeedback?: () => void;
  readonly onCopyDiagnostics?: () => void;
  readonly onCapturePerformance?: () => void;
}

interface DesktopMenuOptions extends DesktopMenuActions {
  readonly isMac?: boolean;
  readonly appName?: string;
}

/** The application's menus as data. macOS keeps the legal terms in the application's own menu, others in Help. */
export function createDesktopMenuTemplate({
  isMac = process.platform === 'darwin',
  appName = 'Tessel',
  onOpenLegal,
  onOpenChangelog,
  onReportBug,
  onSendFeedback,
  onCopyDiagnostics,
  onCapturePerformance,
}: DesktopMenuOptions = {}): MenuItem[] {
  const legal = item('Legal…', onOpenLegal);
  const help = joinSections([
    item("What's New…", onOpenChangelog),
    isMac ? [] : legal,
    [
      ...item('Report a Bug…', onReportBug),
      ...item('Send Feedback…', onSendFeedback),
      ...item('Copy Diagnostics', onCopyDiagnostics),
      ...item('Capture Performance (10 seconds)…', onCapturePerformance),
    ],
  ]);
  const application = joinSections([
    [{ role: 'about' }],
    legal,
    [{ role: 'services' }],
    [{ role: 'hide' }, { role: 'hideOthers' }, { role: 'unhide' }],
    [{ role: 'quit' }],
  ]);
  return [
    ...(isMac ? [{ label: appName, submenu: application }] : []),
    { role: 'editMenu' },
    { role: 'viewMenu' },
    { role: 'windowMenu' },
    ...(help.length > 0 ? [{ role: 'help', submenu: help } as const] : []),
  ];
}

function item(label: string, click: (() => void) | undefined): MenuItem[] {
  return click ? [{ label, click }] : [];
}

/** Separators stand only between sections that hold something. */
function joinSections(sections: readonly (readonly MenuItem[])[]): MenuItem[] {
  return sections
    .filter((section) => section.length > 0)
    .flatMap((section, index) => (index > 0 ? [{ type: 'separator' } as const, ...section] : section));
}
