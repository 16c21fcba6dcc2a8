import type { SupportReportCategory, SupportReportKind } from '#shared';

export const SUPPORT_KIND_TEXTS = {
  bug: {
    option: 'Bug report',
    hint: 'Something broke or misbehaved',
    title: 'Report a bug',
    lede: 'Tell us what happened — diagnostics are attached automatically.',
    descriptionLabel: 'What’s the bug?',
    descriptionPlaceholder: 'What happened, and what did you expect instead?',
    successTitle: 'Report sent',
    successBody: 'Thanks — your report was sent.',
    successDetail: 'We’ll use this to track down the issue. No further action needed.',
  },
  feedback: {
    option: 'Feedback',
    hint: 'Ideas, requests, impressions',
    title: 'Share feedback',
    lede: 'Ideas, requests, or anything that would make Tessel better.',
    descriptionLabel: 'What’s on your mind?',
    descriptionPlaceholder: 'A feature you’re missing, a workflow that feels rough, or something you love…',
    successTitle: 'Feedback sent',
    successBody: 'Thanks — your feedback was sent.',
    successDetail: 'We read every note. No further action needed.',
  },
} as const satisfies Record<SupportReportKind, Record<string, string>>;

export const SUPPORT_CATEGORY_LABELS: Readonly<Record<SupportReportCategory, string>> = {
  startup: 'Startup',
  rendering: 'Rendering',
  output: 'Output',
  update: 'Update',
  'audio-input': 'Audio input',
  performance: 'Performance',
  other: 'Other',
};
