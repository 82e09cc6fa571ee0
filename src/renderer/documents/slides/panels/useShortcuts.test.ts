// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { addToast } from '../../../ui/index.ts';
import { setCopiedObjects } from '../editor/clipboard.ts';
import type { Workspace } from '../editor/createWorkspace.ts';
import { keyNameOf, pasteOnSlide, useShortcuts } from './useShortcuts.ts';

// React expects this flag in environments that use act, and logs warnings without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * hasOthers leads to the warning toast, and hasImages makes pasteOnSlide call readImages. Only the
 * HTML "moodboard" counts as copied from a board.
 */
const fromBoard = { text: 'Linen sofa', hasOthers: true, hasImages: true, readImages: () => ['sofa'] };
vi.mock('../../../project/pictures/copiedFromBoard.ts', () => ({
  readCopiedFromBoard: (html: string) => (html === 'moodboard' ? fromBoard : null),
}));
// Replaces only addToast and keeps the rest of the module, so the calls can be counted.
vi.mock('../../../ui/index.ts', async (original) => ({ ...(await original<object>()), addToast: vi.fn() }));

afterEach(() => vi.unstubAllGlobals());

// The Korean letter sorts after "~", so its position KeyV gives a capital "V". The comma on KeyM
// is an ordinary character and keeps its own name, although the code contains a letter.
test.each([
  ['v', 'KeyV', 'v'],
  ['ㅍ', 'KeyV', 'V'],
  ['Process', 'KeyT', 'T'],
  ['}', 'BracketRight', ']'],
  // On a French keyboard, this key is at the place of M on others.
  [',', 'KeyM', ','],
  ['Escape', 'Escape', 'Escape'],
])('%s on %s counts as %s', (key, code, name) => {
  expect(keyNameOf({ key, code })).toBe(name);
});

test('pastes the content that was copied last', async () => {
  // False means that the editor did not take the cells, so pasteOnSlide goes on to insert a table
  // or a text.
  const editor = { pasteCells: vi.fn(() => false) };
  const inserts = { insertPictures: vi.fn(), insertText: vi.fn(), insertTable: vi.fn(), takeFiles: vi.fn() };
  const workspace = { commands: { paste: vi.fn() }, editor, ...inserts };
  const written: Record<string, string>[] = [];
  // Calling Object as a constructor with an object returns that same object. Each written
  // clipboard item is therefore a plain record from type to content.
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
  const paste = (transfer: { files?: File[]; html?: string; text?: string }) => {
    const { files = [], html = '', text = '' } = transfer;
    const texts: Record<string, string> = { 'text/html': html, 'text/plain': text };
    const content = { files: files as unknown as FileList, getData: (type: string) => texts[type] ?? '' };
    pasteOnSlide(workspace as never, content);
  };
  const copied = { documentSpace: { kind: 'personal' as const }, documentId: 'drawing_1', objects: [{ text: 'wall' }] };
  // Not awaited on purpose: the next paste has to work before the clipboard is written.
  void setCopiedObjects(copied);
  // Right after copying, the system clipboard may still have the previous content.
  paste({ text: 'older' });
  // Lets the pending clipboard write finish, so that written has the HTML for the next paste.
  await new Promise((resolve) => setTimeout(resolve));
  paste({ html: written[0]?.['text/html'], text: 'wall' });
  // Both pastes give the copied objects: the first despite the older text on the clipboard, the
  // second from the HTML that copying wrote.
  expect(workspace.commands.paste.mock.calls).toEqual([[copied], [copied]]);

  const picture = new File([], 'room.png', { type: 'image/png' });
  paste({ files: [picture] });
  expect(workspace.takeFiles).toHaveBeenCalledWith([picture]);
  paste({ html: '<b>oak</b>', text: 'oak\n' });
  expect(workspace.insertText).toHaveBeenCalledWith('oak');
  // A single cell is inserted as text and not as a table. The picture that comes with it is
  // ignored, and the line break at the end is trimmed.
  paste({ html: '<table><tr><td>18 mm</td></tr></table>', text: '18 mm\r\n', files: [picture] });
  expect(workspace.insertText).toHaveBeenLastCalledWith('18 mm');

  // Node.js does not have this function yet.
  Object.assign(Uint8Array, { fromBase64: (base64: string) => Uint8Array.from(Buffer.from(base64, 'base64')) });
  // The repeated part has 2400 base64 characters, which decode to 1800 bytes.
  const photo = `<img alt="room.jpg" src="data:image/jpeg;base64,${'AAAA'.repeat(600)}">`;
  paste({ html: `<p>Oak</p>${photo}`, text: 'Oak' });
  // The images are passed on as a promise, because pasteOnSlide does not wait until they are read.
  expect(workspace.insertPictures).toHaveBeenLastCalledWith(expect.any(Promise), { text: 'Oak' });

  // The text comes from the board content and not from the plain text "Oak" on the clipboard.
  paste({ html: 'moodboard', text: 'Oak' });
  expect(workspace.insertPictures).toHaveBeenLastCalledWith(['sofa'], { text: 'Linen sofa' });
  expect(addToast).toHaveBeenCalledOnce();

  const cells = { html: '<table><tr><td>oak</td><td>12</td></tr></table>', text: 'oak\t12', files: [picture] };
  paste(cells);
  expect(workspace.insertTable).toHaveBeenCalledWith(expect.objectContaining({ rows: 1, columns: 2 }));
  // Now the editor takes the cells, so pasteOnSlide returns early and the count of inserted tables
  // stays at one.
  editor.pasteCells.mockReturnValue(true);
  paste(cells);
  expect(workspace.insertTable).toHaveBeenCalledOnce();
  // The only call is from the paste of the picture alone. The pictures that came with cells were
  // never treated as files.
  expect(workspace.takeFiles).toHaveBeenCalledOnce();
});

/**
 * The hook needs a component to run in, so this one renders nothing and only registers the
 * shortcuts.
 */
function Page({ workspace }: { workspace: Workspace }) {
  useShortcuts(workspace);
  return null;
}

// The number is how often undo runs. A radio button and a closed list do not need Ctrl+Z
// themselves, so the canvas gets it, but inside a dialog even a radio button blocks it.
test.each([
  ['a radio button', '<input type="radio">', 1],
  ['a closed list', '<input readonly aria-expanded="false">', 1],
  ['a text field', '<input>', 0],
  ['a radio button in a dialog', '<div role="dialog"><input type="radio"></div>', 0],
])('Ctrl+Z in %s', (_case, html, undone) => {
  const undo = vi.fn();
  // The key of the page equals canvasVersion and isChanging is false, so the page counts as loaded
  // and editable. Otherwise undo would not run in any case.
  const surface = { undo, view: {}, page: () => ({ isReadOnly: false, key: 1 }) };
  const session = { store: createStore(() => ({ canvasVersion: 1, isChanging: false })) };
  const workspace = { surface, session, editor: {}, commands: {} } as unknown as Workspace;
  // The field is outside of the main element, so rendering the React root does not replace it.
  document.body.innerHTML = `${html}<main></main>`;
  const root = createRoot(document.querySelector('main') as Element);
  act(() => root.render(createElement(Page, { workspace })));
  const keys = { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true };
  // The event starts at the field and bubbles to the window, where the hook listens.
  document.querySelector('input')?.dispatchEvent(new KeyboardEvent('keydown', keys));
  expect(undo).toHaveBeenCalledTimes(undone);
  // Unmounting removes the listeners from the window, so this page does not react to the keys of
  // the next case.
  act(() => root.unmount());
});
