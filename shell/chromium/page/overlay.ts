// Menus and questions that the shell draws over a page. They stand in a closed tree, above everything the page can
// show, and while one is open no key reaches the page.

/** A key as `readKey` names it. */
export type OverlayKey = Pick<KeyboardEvent, 'key' | 'shiftKey'>;

interface OverlayOptions {
  readonly content: HTMLElement;
  /** Hears every key that is pressed while it is the topmost one. */
  readonly pressKey: (key: OverlayKey) => void;
  /** People clicked beside it. */
  readonly dismiss: () => void;
}

const STYLE = `
  :host { all: initial; }
  dialog {
    all: unset; position: fixed; inset: 0; display: block; color-scheme: dark; color: #eef1f6;
    font: 400 13px/1.4 Inter, "SF Pro Text", "Segoe UI", "Noto Sans", "Helvetica Neue", Arial, sans-serif;
    user-select: none; cursor: default;
  }
  dialog::backdrop { background: none; }
  * { box-sizing: border-box; }
  button { all: unset; box-sizing: border-box; white-space: nowrap; }

  .bar { display: flex; gap: 2px; padding: 3px 6px; background: #101218; border-bottom: 1px solid rgb(255 255 255 / 9%); }
  .bar > div { position: relative; }
  .bar button { padding: 4px 10px; border-radius: 6px; }
  .bar button.current { background: #20242e; }
  .menu {
    position: absolute; top: calc(100% + 4px); left: 0; min-width: 220px; padding: 5px; background: #181b23;
    border: 1px solid rgb(255 255 255 / 18%); border-radius: 10px; box-shadow: 0 12px 36px rgb(0 0 0 / 45%);
  }
  .menu button { display: flex; justify-content: space-between; gap: 32px; width: 100%; }
  .menu span { color: #767e8e; }
  .menu hr { margin: 5px 8px; border: 0; border-top: 1px solid rgb(255 255 255 / 9%); }

  .veil { position: absolute; inset: 0; display: grid; place-items: center; padding: 16px; background: rgb(0 0 0 / 55%); }
  .box {
    width: 440px; max-width: 100%; max-height: 100%; overflow: auto; padding: 24px; background: #181b23;
    border: 1px solid rgb(255 255 255 / 18%); border-radius: 14px; box-shadow: 0 12px 36px rgb(0 0 0 / 45%);
  }
  .box h1 { margin: 0 0 8px; font-size: 15px; font-weight: 600; }
  .box.warning h1::before, .box.error h1::before {
    content: "!"; display: inline-grid; place-items: center; width: 18px; height: 18px; margin-right: 10px;
    border-radius: 50%; background: #f5b95c; color: #181b23; font-size: 13px; font-weight: 800;
  }
  .box.error h1::before { background: #ff7d76; }
  .box p { margin: 0; color: #a9b0be; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
  .buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 24px; }
  .buttons button { padding: 8px 16px; border-radius: 8px; background: #20242e; }
  .buttons button:hover { background: #2b303c; }
  .buttons button:focus { outline: 2px solid #5be3f4; outline-offset: 2px; }

  @media (forced-colors: active) {
    .current { forced-color-adjust: none; background: Highlight !important; color: HighlightText; }
    .current span { color: inherit; }
    .buttons button { border: 1px solid ButtonText; }
  }
`;

const open: OverlayOptions[] = [];

/** The topmost overlay, which every key belongs to; none most of the time. */
export const topOverlay = (): OverlayOptions | undefined => open.at(-1);

/** Shows it and gives the operation that takes it away, which puts the page's focus back. */
export function openOverlay(overlay: OverlayOptions): () => void {
  const host = document.createElement('tessel-shell');
  const root = host.attachShadow({ mode: 'closed' });
  const style = new CSSStyleSheet();
  style.replaceSync(STYLE);
  root.adoptedStyleSheets = [style];
  const dialog = document.createElement('dialog');
  dialog.append(overlay.content);
  dialog.addEventListener('mousedown', (event) => event.target === dialog && overlay.dismiss());
  dialog.addEventListener('cancel', (event) => event.preventDefault());
  root.append(dialog);
  document.documentElement.append(host);
  dialog.showModal();
  open.push(overlay);
  return () => {
    if (!open.includes(overlay)) return;
    open.splice(open.indexOf(overlay), 1);
    dialog.close();
    host.remove();
  };
}

/** An element with its attributes and children in one go. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Readonly<Record<string, string>>,
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value);
  made.append(...children);
  return made;
}
