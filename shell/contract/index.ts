// What a desktop shell can do for Tessel, as types alone. Behind it, whoever needs a new kind of window takes a browser
// of its own from `createBrowsers`, and a page's control line from `LivePage.target`; scripts of the shell join the
// others in `page/isolatedWorld.ts`, and its workers those that `pageScripts.ts` serves.
export type * from './application';
export type * from './channels';
export type * from './dialogs';
export type * from './displays';
export type * from './events';
export type * from './menus';
export type * from './offscreen';
export type * from './pages';
export type * from './ports';
export type * from './processes';
export type * from './services';
export type * from './sessions';
export type * from './shell';
export type * from './textures';
export type * from './utilities';
export type * from './windows';
