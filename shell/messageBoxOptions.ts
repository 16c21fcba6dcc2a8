/** A question to people with a few answers. It crosses into pages, where it is drawn. */
export interface MessageBoxOptions {
  readonly type: 'info' | 'warning' | 'error';
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  /** The button that has the focus, and answers Enter. */
  readonly defaultId: number;
  /** The answer when people press Escape or close the box. */
  readonly cancelId: number;
}
