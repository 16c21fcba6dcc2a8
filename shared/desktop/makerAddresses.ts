import { readBuildConfig } from './desktopPublicConfig';

const { site, downloadsOrigin, downloadPage, sourcePage, xPage, instagramPage } = readBuildConfig();

/**
 * The maker's hosts, which are settings of each build. These lead nowhere, so that a build without settings of its own
 * can't reach somebody else.
 */
export const MAKER_ADDRESSES = {
  site: site || 'https://tessel.example',
  wwwSite: (site || 'https://tessel.example').replace('://', '://www.'),
  downloads: downloadsOrigin || 'https://downloads.tessel.example',
  api: 'https://api.tessel.example',
} as const;

/** Where the application sends people who want to read on. What this build names no page for is empty, and not shown. */
export const LINKS = {
  docs: site && `${site}/docs`,
  systemAudioGuide: site && `${site}/docs/public/guides/routing-system-audio`,
  /** Where people find an installer by hand. */
  downloadPage,
  sourceCode: sourcePage,
  x: xPage,
  instagram: instagramPage,
} as const;
