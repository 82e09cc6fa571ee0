// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { addToast } from '../../../ui/index.ts';
import { setCopiedObjects } from '../editor/clipboard.ts';
import type { Workspace } from '../editor/createWorkspace.ts';
import { keyNameOf, readPaste, useShortcuts } from './useShortcuts.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const COPIED = { cards: [], isPlain: false, boardId: 'board_1' };
const cardOf = (fileName: string) => ({ type: 'documentFileNode', data: { assetId: fileName, fileName } });
const fromBoard: Record<string, object> = {
  moodboard: COPIED,
  text: { ...COPIED, isPlain: true },
  cards: { ...COPIED, cards: [...['lost.pdf', 'plan.pdf', 'plan.dwg'].map(cardOf), { type: 'shapeNode', data: {} }] },
};
vi.mock('../../../project/pictures/copiedFromBoard.ts', () => ({
  readBoardSelection: (html: string) => fromBoard[html] ?? null,
}));
vi.mock('../../../ui/index.ts', async (original) => ({ ...(await original<object>()), addToast: vi.fn() }));

afterEach(() => vi.unstubAllGlobals());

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
  const editor = { pasteCells: vi.fn(() => false) };
  const inserts = {
    insertPictures: vi.fn(async () => ['image'] as never),
    insertText: vi.fn(() => 'text' as never),
    insertTable: vi.fn(() => 'table' as never),
    insertFromBoard: vi.fn(),
    takeFiles: vi.fn(),
  };
  const surface = { page: () => ({ width: 1684, height: 1191 }) };
  const workspace = { commands: { paste: vi.fn() }, editor, surface, ...inserts };
  const written: Record<string, string>[] = [];
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
  const paste = (transfer: { files?: File[]; html?: string; text?: string }) => {
    const { files = [], html = '', text = '' } = transfer;
    const texts: Record<string, string> = { 'text/html': html, 'text/plain': text };
    readPaste({ files: files as unknown as FileList, getData: (type) => texts[type] ?? '' })(workspace);
  };
  const copied = { documentSpace: { kind: 'personal' as const }, documentId: 'drawing_1', objects: [{ text: 'wall' }] };
  setCopiedObjects(copied);
  // Right after copying, the system clipboard may still have the previous content.
  paste({ text: 'older' });
  await Promise.resolve();
  paste({ html: written[0]?.['text/html'], text: 'wall' });
  expect(workspace.commands.paste.mock.calls).toEqual([[copied], [copied]]);

  const picture = new File([], 'room.png', { type: 'image/png' });
  paste({ files: [picture] });
  expect(workspace.insertPictures).toHaveBeenCalledWith([picture]);
  paste({ html: '<b>oak</b>', text: 'oak\n' });
  const alone = { above: [], undoKey: expect.any(String) };
  expect(workspace.insertText).toHaveBeenCalledWith('oak', alone);
  paste({ html: '<table><tr><td>18 mm</td></tr></table>', text: '18 mm\r\n', files: [picture] });
  expect(workspace.insertText).toHaveBeenLastCalledWith('18 mm', alone);

  // Node.js does not have this function yet.
  Object.assign(Uint8Array, { fromBase64: (base64: string) => Uint8Array.from(Buffer.from(base64, 'base64')) });
  const photo = `<img alt="room.jpg" src="data:image/jpeg;base64,${'AAAA'.repeat(600)}">`;
  paste({ html: `<p>Oak</p>${photo}<img src="data:image/png;base64,AAAA">`, text: 'room.jpg\r\nOak' });
  const above = (textBelow: string) => ({ textBelow, undoKey: expect.any(String) });
  const photos = [expect.objectContaining({ name: 'room.jpeg', size: 1_800 })];
  expect(workspace.insertPictures).toHaveBeenLastCalledWith(expect.any(Promise), undefined, above('Oak'));
  expect(await (workspace.insertPictures.mock.lastCall as unknown[])[0]).toEqual(photos);
  const below = (...above: string[]) => ({ above, undoKey: expect.any(String) });
  await vi.waitFor(() => expect(workspace.insertText).toHaveBeenLastCalledWith('Oak', below('image')));
  paste({ html: `<p>Oak</p>${photo}<p>Ash</p>${photo}`, text: 'Oak\r\nroom.jpg\r\nAsh\r\nroom.jpg' });
  expect(workspace.insertFromBoard).toHaveBeenLastCalledWith(expect.objectContaining({ text: 'Oak\nAsh' }));
  workspace.insertFromBoard.mockClear();
  const table = expect.objectContaining({ rows: 1, columns: 2 });
  paste({
    html: `<p>Oak</p><table><tr><td>Oak</td><td>12</td></tr></table>${photo}`,
    text: 'Oak\r\nOak\t12\r\nroom.jpg',
  });
  await vi.waitFor(() => expect(workspace.insertTable).toHaveBeenLastCalledWith(table, below('image', 'text')));

  for (const html of ['moodboard', 'text']) {
    paste({ html, text: 'Oak' });
    expect(workspace.insertFromBoard).toHaveBeenLastCalledWith(fromBoard[html]);
  }

  // Word also copies hidden text, for example a margin.
  paste({ html: '<p>1,200<span style="mso-hide:all"> 18%</span></p>', text: '1,200 18%' });
  expect(workspace.insertText).toHaveBeenLastCalledWith('1,200', alone);

  const cells = { html: '<table><tr><td>oak</td><td>12</td></tr></table>', text: 'oak\t12', files: [picture] };
  paste(cells);
  expect(workspace.insertTable).toHaveBeenCalledWith(expect.objectContaining({ rows: 1, columns: 2 }));
  inserts.insertTable.mockClear();
  editor.pasteCells.mockReturnValue(true);
  paste(cells);
  expect(editor.pasteCells).toHaveBeenLastCalledWith({
    cells: [[expect.objectContaining({ text: 'oak' }), expect.objectContaining({ text: '12' })]],
    merges: [],
  });
  paste({ html: 'text', text: 'Oak' });
  expect(editor.pasteCells).toHaveBeenLastCalledWith({ cells: [[{ text: 'Oak' }]] });
  expect(workspace.insertTable).not.toHaveBeenCalled();
  expect(workspace.commands.paste).toHaveBeenCalledTimes(2);
  expect(workspace.insertFromBoard).toHaveBeenCalledTimes(2);
});

test('imports copied PDFs like dropped ones, and tells the user what is left out', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const loadAsset = async (_channel: string, { assetId }: { assetId: string }) =>
    assetId === 'lost.pdf' ? {} : { address: 'data:application/pdf;base64,AA==' };
  globalThis.tarvexbrdBridge = { invoke: loadAsset, flags: {} } as never;
  const insertFromBoard = vi.fn();
  const takeFiles = vi.fn(async (files: Promise<readonly File[]>) => (await files).map(({ name }) => name));
  const editor = { pasteCells: () => false };
  const workspace = { editor, takeFiles, insertFromBoard } as unknown as Parameters<ReturnType<typeof readPaste>>[0];
  const paste = (html: string, files: File[]) =>
    readPaste({ files: files as unknown as FileList, getData: (type) => (type === 'text/html' ? html : '') })(
      workspace,
    );
  paste('', [new File([], 'offer.pdf', { type: 'application/pdf' })]);
  expect(await takeFiles.mock.results[0]?.value).toEqual(['offer.pdf']);
  expect(addToast).not.toHaveBeenCalled();
  paste('cards', []);
  expect(addToast).toHaveBeenCalledOnce();
  expect(await takeFiles.mock.results[1]?.value).toEqual(['plan.pdf']);
  expect(addToast).toHaveBeenCalledTimes(2);
});

function Page({ workspace }: { workspace: Workspace }) {
  useShortcuts(workspace);
  return null;
}

test.each([
  ['a radio button', '<input type="radio">', 1],
  ['a closed list', '<input readonly aria-expanded="false">', 1],
  ['a text field', '<input>', 0],
  ['a radio button in a dialog', '<div role="dialog"><input type="radio"></div>', 0],
])('Ctrl+Z in %s', (_case, html, undone) => {
  const undo = vi.fn();
  const surface = { undo, view: {}, page: () => ({ isReadOnly: false, key: 1 }) };
  const session = { store: createStore(() => ({ canvasVersion: 1, isChanging: false })) };
  const whenLoaded = (action: () => void) => action();
  const workspace = { surface, session, editor: {}, commands: {}, whenLoaded } as unknown as Workspace;
  document.body.innerHTML = `${html}<main></main>`;
  const root = createRoot(document.querySelector('main') as Element);
  act(() => root.render(createElement(Page, { workspace })));
  const keys = { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true };
  document.querySelector('input')?.dispatchEvent(new KeyboardEvent('keydown', keys));
  expect(undo).toHaveBeenCalledTimes(undone);
  act(() => root.unmount());
});

test('a held key turns no further pages after it is released', () => {
  const whenLoaded = vi.fn();
  const store = createStore(() => ({ canvasVersion: 1, isChanging: true }));
  const surface = { page: () => ({ isReadOnly: false, key: 1 }) };
  const workspace = { surface, session: { store }, editor: {}, commands: {}, whenLoaded } as unknown as Workspace;
  const root = createRoot(document.createElement('main'));
  act(() => root.render(createElement(Page, { workspace })));
  for (const repeat of [false, true, true]) dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown', repeat }));
  expect(whenLoaded).toHaveBeenCalledTimes(1);
  act(() => root.unmount());
});

test('copies the objects of the new page right after a page turn', () => {
  const waiting: (() => void)[] = [];
  const calls: string[] = [];
  const commands = { selectAll: () => calls.push('select'), copy: () => calls.push('copy') };
  const store = createStore(() => ({ canvasVersion: 2, isChanging: false }));
  const surface = { page: () => ({ isReadOnly: true, key: 1 }), view: {} };
  const whenLoaded = (action: () => void) => void waiting.push(action);
  const workspace = { surface, session: { store }, editor: {}, commands, whenLoaded } as unknown as Workspace;
  const root = createRoot(document.createElement('main'));
  act(() => root.render(createElement(Page, { workspace })));
  for (const key of ['a', 'c']) dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true }));
  expect(calls).toEqual([]);
  for (const run of waiting) run();
  expect(calls).toEqual(['select', 'copy']);
  act(() => root.unmount());
});

test('shows why letters have no effect on a page that has just become read-only', () => {
  const surface = { page: () => ({ isReadOnly: true }) };
  const workspace = { surface, editor: { focusOpenText: () => false } } as unknown as Workspace;
  const root = createRoot(document.createElement('main'));
  act(() => root.render(createElement(Page, { workspace })));
  dispatchEvent(new KeyboardEvent('keydown', { key: 'e' }));
  expect(addToast).toHaveBeenLastCalledWith(expect.objectContaining({ replaceKey: 'view-only' }));
  vi.mocked(addToast).mockClear();
  const button = document.body.appendChild(document.createElement('button'));
  button.dispatchEvent(new KeyboardEvent('keydown', { key: ' ', bubbles: true }));
  expect(addToast, 'Space presses the button').not.toHaveBeenCalled();
  button.remove();
  act(() => root.unmount());
});

test.each([
  ['a letter', 'e', true, []],
  ['Backspace', 'Backspace', true, []],
  ['Backspace without an open text', 'Backspace', false, ['remove']],
  ['an arrow key', 'ArrowLeft', true, []],
  ['an arrow key without an open text', 'ArrowLeft', false, ['nudge']],
])('%s after a click on a zoom button', (_case, key, isTextOpen, expected) => {
  const calls: string[] = [];
  const commands = { remove: () => calls.push('remove'), nudge: () => calls.push('nudge') };
  const editor = {
    store: createStore(() => ({ cells: null })),
    chooseTool: () => calls.push('tool'),
    focusOpenText: () => isTextOpen,
  };
  const store = createStore(() => ({ canvasVersion: 1, isChanging: false }));
  const surface = {
    page: () => ({ isReadOnly: false, key: 1 }),
    selected: () => [{}],
  };
  const whenLoaded = (action: () => void) => action();
  const workspace = { surface, session: { store }, editor, commands, whenLoaded } as unknown as Workspace;
  document.body.innerHTML = '<button>100%</button><main></main>';
  const root = createRoot(document.querySelector('main') as Element);
  act(() => root.render(createElement(Page, { workspace })));
  document.querySelector('button')?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  expect(calls).toEqual(expected);
  act(() => root.unmount());
});
