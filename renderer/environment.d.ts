/** True in the build that page tests use, false in what people start; fixed when the pages are built. */
declare const DEV_BUILD: boolean;

/** The page's only way to the main process; missing where no desktop stands behind the page, as in tests. */
declare var desktopApi: import('#shared').DesktopApi | undefined;

declare module '*.css';

/** The address of a script that is built on its own, for a worker or an audio worklet. */
declare module '*?worker&url' {
  const address: string;
  export default address;
}

/** A style sheet as text, for components that bring it along themselves. */
declare module '*.css?inline' {
  const text: string;
  export default text;
}
