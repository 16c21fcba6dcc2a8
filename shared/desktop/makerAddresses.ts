import { readBuildConfig } from './desktopPublicConfig';

/**
 * Where the application sends people who want to read on. The maker's hosts are settings of each build; these
 * lead nowhere, so that a build without settings of its own can't reach somebody else.
 */
export const MAKER_ADDRESSES = {
  site: 'https://tessel.example',
  wwwSite: 'https://www.tessel.example',
  downloads: readBuildConfig().downloadsOrigin || 'https://downloads.tessel.example',
  api: 'https://api.tessel.example',
} as const;

/** Where people find an installer by hand, if this build names a page for that. */
export const DOWNLOAD_PAGE_ADDRESS: string | null = readBuildConfig().downloadPage || null;

/** Outside sites on which the maker has pages that the interface links to. */
export const OUTSIDE_ADDRESSES = {
  sourceCode: 'https://github.com',
  x: 'https://x.com',
  instagram: 'https://www.instagram.com',
} as const;
