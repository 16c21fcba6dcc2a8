// What a desktop shell can do for Tessel, as types alone.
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
