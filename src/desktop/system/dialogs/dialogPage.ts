/*
 * Provides the empty page for dialogs and the function that draws a dialog into it. `showInPage`
 * builds the elements for a `DialogView`, and its promise resolves with the first `DialogAction`.
 * It reads no folders and applies no filters: entering a folder or changing the filter also ends
 * the call, so the caller has to call it again with a new view. Such a call replaces the content
 * and the key handler of the one before.
 */
import type { SchemeAnswer } from '../../contract.ts';

export interface MessageView {
  kind: 'message';
  message: string;
  detail: string;
  buttons: string[];
  /**
   * An index into `buttons`, like `button` in the `press` action.
   */
  defaultId: number;
}

export interface FilesView {
  kind: 'files';
  folder: string;
  entries: { name: string; isFolder: boolean }[];
  chooses: 'files' | 'folders';
  multiple: boolean;
  /** The file name to save under; null when the user chooses an existing file or folder. */
  name: string | null;
  filters: string[];
  filter: number;
  texts: { up: string; accept: string; cancel: string; name: string };
}

export type DialogView = MessageView | FilesView;

/** What the user did in the dialog; null if the dialog was dismissed. */
export type DialogAction =
  | { kind: 'press'; button: number }
  | { kind: 'enter'; folder: string }
  | { kind: 'filter'; filter: number }
  | { kind: 'choose'; names: string[] }
  | null;

/**
 * `min-height: 0` lets `main` shrink and scroll, so a long text or list doesn't push the buttons
 * out of the window.
 */
const STYLE = `
  :root { color-scheme: light dark; font: 14px system-ui, sans-serif; }
  body {
    margin: 0; padding: 16px; height: 100vh; box-sizing: border-box;
    display: flex; flex-direction: column; gap: 12px;
  }
  h1 { font-size: 15px; margin: 0 0 8px; }
  h1, p { white-space: pre-wrap; overflow-wrap: anywhere; }
  p { margin: 0; }
  main { flex: 1; min-height: 0; overflow: auto; }
  header, footer, label { display: flex; gap: 8px; align-items: center; }
  footer { justify-content: flex-end; }
  header span { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  input { flex: 1; }
  button, input, select { font: inherit; padding: 6px 12px; }
  main select { width: 100%; height: 100%; padding: 4px 0; }
  option { padding: 4px 12px; }`;

/**
 * Returns the empty page in which every dialog is shown. Its security policy allows no other scripts and no external
 * content.
 */
export function answerDialogPage(): SchemeAnswer {
  // The inline style needs its own permission in the policy, because `default-src 'none'` would
  // block it too.
  return {
    status: 200,
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
    },
    body: `<!doctype html><meta charset="utf-8"><title></title><style>${STYLE}</style><body></body>`,
  };
}

/**
 * Runs in the page: shows a dialog and waits for the user's action. Names and texts are inserted as text, never as
 * markup.
 */
export function showInPage(view: DialogView): Promise<DialogAction> {
  // Sets properties rather than attributes, so handlers can be given as functions. `append` turns
  // strings into text nodes, so a name like `<b>` appears letter by letter.
  function element<Made extends HTMLElement>(made: Made, properties: Partial<Made>, ...children: (Node | string)[]) {
    Object.assign(made, properties);
    made.append(...children);
    return made;
  }
  const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag) => document.createElement(tag);

  function showMessage({ message, detail, buttons, defaultId }: MessageView, act: (action: DialogAction) => void) {
    const answers = buttons.map((label, button) =>
      element(make('button'), { onclick: () => act({ kind: 'press', button }) }, label),
    );
    const texts = element(make('main'), {}, element(make('h1'), {}, message), element(make('p'), {}, detail));
    document.body.replaceChildren(texts, element(make('footer'), {}, ...answers));
    // Focuses nothing if `defaultId` is outside the list of buttons.
    answers[defaultId]?.focus();
  }

  function showFiles(shown: FilesView, act: (action: DialogAction) => void) {
    const { entries, chooses, filters, texts } = shown;
    const saves = shown.name !== null;
    // The slash marks a folder only in the label. `options` must keep the order of `entries`,
    // because `selected` matches them by index.
    const options = entries.map(({ name, isFolder }) =>
      element(make('option'), { value: name }, isFolder ? `${name}/` : name),
    );
    // A size above 1 makes a list box even without `multiple`. A drop-down would select its first
    // entry by itself, so an empty selection would be impossible.
    const list = element(make('select'), { size: 2, multiple: shown.multiple }, ...options);
    const name = element(make('input'), { value: shown.name ?? '' });
    const filter = element(make('select'), {}, ...filters.map((label) => element(make('option'), {}, label)));
    const selected = () => entries.filter((_, index) => options[index]?.selected);

    // With `folders`, no selected folder means the shown one, '.'. Otherwise a selected folder is
    // entered before a typed name counts, and the name counts before selected files. If nothing
    // applies, the dialog stays open.
    function accept() {
      const folder = selected().find(({ isFolder }) => isFolder);
      const files = selected().filter(({ isFolder }) => !isFolder);
      if (chooses === 'folders') {
        act({ kind: 'choose', names: folder ? selected().map((entry) => entry.name) : ['.'] });
      } else if (folder) act({ kind: 'enter', folder: folder.name });
      else if (saves && name.value.trim()) act({ kind: 'choose', names: [name.value.trim()] });
      else if (files.length > 0) act({ kind: 'choose', names: files.map((entry) => entry.name) });
    }

    list.onchange = () => {
      const [first] = selected();
      if (first && !first.isFolder) name.value = first.name;
    };
    // A double click enters a folder even when folders are being chosen, where `accept` would
    // return it as the answer.
    list.ondblclick = () => {
      const [first] = selected();
      if (first?.isFolder) act({ kind: 'enter', folder: first.name });
      else accept();
    };
    // Typing clears the selection; otherwise `accept` would enter a folder selected earlier
    // instead of saving under the typed name.
    name.oninput = () => {
      list.selectedIndex = -1;
    };
    filter.selectedIndex = shown.filter;
    filter.onchange = () => act({ kind: 'filter', filter: filter.selectedIndex });
    // Enter is handled on these fields only. On the whole document, it would also accept when
    // Cancel has the focus.
    for (const field of [list, name]) {
      field.onkeydown = (event) => {
        if (event.key === 'Enter') accept();
      };
    }

    const up = element(make('button'), { onclick: () => act({ kind: 'enter', folder: '..' }) }, texts.up);
    const cancel = element(make('button'), { onclick: () => act(null) }, texts.cancel);
    document.body.replaceChildren(
      element(make('header'), {}, up, element(make('span'), { title: shown.folder }, shown.folder)),
      element(make('main'), {}, list),
      ...(saves ? [element(make('label'), {}, texts.name, name)] : []),
      element(
        make('footer'),
        {},
        ...(filters.length > 1 ? [filter] : []),
        cancel,
        element(make('button'), { onclick: accept }, texts.accept),
      ),
    );
    (saves ? name : list).focus();
  }

  return new Promise((act) => {
    // Assigning the property replaces the handler of an earlier dialog in the same page, where
    // `addEventListener` would keep both.
    document.onkeydown = (event) => {
      if (event.key === 'Escape') act(null);
    };
    if (view.kind === 'message') showMessage(view, act);
    else showFiles(view, act);
  });
}
