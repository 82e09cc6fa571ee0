// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { coreFeature } from '../coreFeature.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { followClipboard } from './boardClipboard.ts';
import { copyInPlace, duplicateSelection } from './copies.ts';

// Vitest hoists this mock above the imports, so the clipboard code under test also calls it. It is
// one shared function whose calls add up across tests, so each test that checks notices clears it
// first.
vi.mock('../canvas/notices.ts', () => ({ showBoardNotice: vi.fn() }));

// Covers three copies in a row: text that was selected before the board opened, text selected in
// the comment afterwards, and the board item again after a click on the board.
test('copies selected words of a comment, but the selected item after a click or another page', () => {
  // Node.js does not have this function yet.
  Object.assign(Object.getPrototypeOf(new TextEncoder().encode()), { toBase64: () => 'clip' });
  const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: { textHtml: 'Oak' } };
  const board = createOpenBoard({
    boardId: 'board',
    backEnd: createMemoryBackEnd({ boardId: 'board', body: { nodes: [note] } }),
  });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  document.body.innerHTML = '<main><div tabindex="0"></div><p tabindex="0">Comment</p></main>';
  const [element, comment] = [...document.querySelectorAll<HTMLElement>('div, p')] as [HTMLElement, HTMLElement];
  // Ctrl+A on the previous page.
  getSelection()?.selectAllChildren(document.body);
  const stop = followClipboard(canvas, element);
  canvas.select({ nodes: ['note'] });
  // A plain event with this object attached is enough, because the copy handler reads only its
  // type, target and `clipboardData`. It must bubble, since the handler listens on the document.
  const setData = vi.fn();
  const copy = () =>
    comment.dispatchEvent(Object.assign(new Event('copy', { bubbles: true }), { clipboardData: { setData } }));
  // The selection made on the whole body is gone by now: `followClipboard` removes ranges that
  // start outside the board element as soon as it is called. Otherwise the sticker would not be
  // copied.
  copy();
  expect(setData).toHaveBeenCalledWith('text/plain', 'Oak');
  setData.mockClear();
  // The key press has already moved the focus to the board.
  element.focus();
  // Selected after `followClipboard` has done its initial clearing, so this range stays and the
  // copy is left to the browser, although the sticker is still selected on the board.
  getSelection()?.selectAllChildren(comment);
  copy();
  expect(setData).not.toHaveBeenCalled();
  // The capture listener on the element drops the comment's range, because its anchor lies outside
  // the board. The next copy therefore takes the sticker again.
  element.dispatchEvent(new Event('pointerdown'));
  copy();
  expect(setData).toHaveBeenCalledWith('text/plain', 'Oak');
  // Removes the listeners on the document. They would outlive the replaced page content, and this
  // canvas would then also answer the events of later tests.
  stop();
});

// Each row pairs an event type with the property from which its handler reads the data. Both
// handlers end in `receive`, which checks whether the board is editable before it reads any
// content.
test.each([
  ['drop', 'dataTransfer'],
  ['paste', 'clipboardData'],
])('shows a notice after a %s on a board that cannot be edited', (type, transfer) => {
  const board = createOpenBoard({
    boardId: 'board',
    backEnd: createMemoryBackEnd({ boardId: 'board', body: { nodes: [] } }),
    readOnly: true,
  });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  document.body.innerHTML = '<main><div tabindex="0"></div></main>';
  const element = document.querySelector('div') as HTMLElement;
  const stop = followClipboard(canvas, element);
  vi.mocked(showBoardNotice).mockClear();
  // The paste handler goes through `types` to see whether there are only files, so the list is
  // needed even though the content is never inserted.
  const data = { types: ['text/plain'], getData: () => 'Oak' };
  element.dispatchEvent(Object.assign(new Event(type, { bubbles: true }), { [transfer]: data }));
  // No waiting is needed: both handlers reach the notice before their first `await`, so it is
  // shown by the time `dispatchEvent` returns.
  expect(showBoardNotice).toHaveBeenCalledOnce();
  stop();
});

test.each([
  ['gives an image its own layers when it is pasted on another board, because undo brings back the original', false],
  ['keeps the layers of an image that is cut and pasted on the same board', true],
])('%s', async (_case, isSameBoard) => {
  // `pasteClip` refuses a clip whose `userId` is not that of the current account, so the account
  // is set before anything is cut.
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const imageDocRef = { docId: 'layers', saveId: 's' };
  const image: BoardNode = { id: 'image', type: 'imageDocNode', position: { x: 0, y: 0 }, data: { imageDocRef } };
  // Locked items are only copied.
  const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: { locked: true } };
  // Both boards get the id `project`, so the cases differ in the board object, not in its id.
  // Which items count as cut is looked up for that object.
  const open = (nodes: BoardNode[]) => {
    const backEnd = createMemoryBackEnd({ boardId: 'project', body: { nodes: [note, ...nodes] } });
    const board = createOpenBoard({ boardId: 'project', backEnd });
    return createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  };
  const first = open([image]);
  const second = isSameBoard ? first : open([]);
  const clipboardData = createClipboard();
  document.body.innerHTML = '<main><div tabindex="0"></div></main>';
  const element = document.querySelector('div') as HTMLElement;
  // Follows the clipboard for one event only. Both canvases share the element, so a listener left
  // behind would let the first board also take the paste. It stops only after the node count shows
  // that the asynchronous work is done.
  const press = async (canvas: typeof first, type: 'cut' | 'paste', count: number) => {
    const stop = followClipboard(canvas, element);
    element.dispatchEvent(Object.assign(new Event(type, { bubbles: true }), { clipboardData }));
    await vi.waitFor(() => expect(canvas.content().nodes).toHaveLength(count));
    stop();
  };
  first.select({ nodes: ['image', 'note'] });
  // The clip holds both items, but only the image is removed: 2 nodes become 1, the locked note.
  await press(first, 'cut', 1);
  // The target has its own locked note and receives both items of the clip: 1 + 2 = 3.
  await press(second, 'paste', 3);
  // Brings the cut image back on the first board, so both boards now show it. They must not share
  // one set of layers.
  if (!isSameBoard) first.board.undo();
  const imageOn = ({ content }: typeof first) => content().nodes.find(({ type }) => type === 'imageDocNode');
  expect(imageOn(first)).toMatchObject({ id: 'image', data: { imageDocRef } });
  if (!isSameBoard) expect(imageOn(second)).not.toMatchObject({ data: { imageDocRef } });
});

test('pastes a table that is larger than the window so that its first cells are visible', async () => {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  canvas.viewport.setFrame({ x: 0, y: 0, width: 1000, height: 600 });
  // At zoom 1 this shows the board from x 5000 to 6000 and from y 3000 to 3600.
  canvas.viewport.set({ x: -5000, y: -3000, zoom: 1 });
  document.body.innerHTML = '<main><div tabindex="0"></div></main>';
  const element = document.querySelector('div') as HTMLElement;
  const stop = followClipboard(canvas, element);
  // 50 rows of 21 cells each.
  const table = `${'oak\t'.repeat(20)}oak\n`.repeat(50);
  const clipboardData = { types: ['text/plain'], getData: (type: string) => (type === 'text/plain' ? table : '') };
  element.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), { clipboardData }));
  // Without a pointer the table is centered on (5500, 3300). Its start would then lie outside the
  // window, so it is moved to the visible corner plus a margin: 5000 + 72 and 3000 + 72. The node
  // appears only after an `await` in `receive`, hence the waiting.
  await vi.waitFor(() => expect(canvas.content().nodes).toMatchObject([{ position: { x: 5072, y: 3072 } }]));
  stop();
});

test('pastes a table between texts as a table beside the text', async () => {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  document.body.innerHTML = '<main><div tabindex="0"></div></main>';
  const element = document.querySelector('div') as HTMLElement;
  const stop = followClipboard(canvas, element);
  vi.mocked(showBoardNotice).mockClear();
  // The words around the table make it one part of the content. The paragraphs are joined into a
  // single text, and the table becomes a node of its own.
  const html = '<p>Floor</p><table><tr><td>Oak</td><td>12</td></tr></table><p>End</p>';
  const clipboardData = { types: ['text/html'], getData: (type: string) => (type === 'text/html' ? html : '') };
  element.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), { clipboardData }));
  const nodes = () => canvas.content().nodes;
  // The order matters: `pasteTogether` adds the text first and then places the tables to its
  // right.
  await vi.waitFor(() => expect(nodes().map(({ type }) => type)).toEqual(['textNode', 'tableNode']));
  expect(nodes()[0]?.data.textHtml).toBe('Floor<br>End');
  const [text, table] = canvas.state.getState().scene.items;
  expect(table?.x).toBeGreaterThan((text?.x ?? 0) + (text?.width ?? 0));
  expect(showBoardNotice).not.toHaveBeenCalled();
  // One step removes both nodes, because they were added with the same `merge` value.
  board.undo();
  expect(nodes()).toEqual([]);
  stop();
});

test('shows after each way of copying a card that it opens the same document', async () => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const card: BoardNode = { id: 'sheet', type: 'sheetNode', position: { x: 0, y: 0 }, data: { sheetId: 'estimate' } };
  const backEnd = createMemoryBackEnd({ boardId: 'project', body: { nodes: [card] } });
  const board = createOpenBoard({ boardId: 'project', backEnd });
  const sheetNode = { View: () => null, paint: () => {}, open: () => {} };
  const features = [coreFeature, { id: 'sheets', nodeViews: { sheetNode } }];
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features });
  document.body.innerHTML = '<main><div tabindex="0"></div></main>';
  const element = document.querySelector('div') as HTMLElement;
  const stop = followClipboard(canvas, element);
  const clipboardData = createClipboard();
  const press = (type: string) =>
    element.dispatchEvent(Object.assign(new Event(type, { bubbles: true }), { clipboardData }));
  // The first two ways call the copying functions directly. The third goes through the clipboard
  // events and reaches the notice in `pasteClip`, which shows it only for a clip of the same board
  // that was not cut.
  const ways = [
    () => duplicateSelection(canvas),
    () => copyInPlace(canvas, { x: 9, y: 9 }),
    () => ['copy', 'paste'].forEach(press),
  ];
  for (const copy of ways) {
    // Without this, the notice of the previous way would already satisfy the check.
    vi.mocked(showBoardNotice).mockClear();
    // Selects the original card again, so that each way copies the same item, whatever the
    // previous one left selected.
    canvas.select({ nodes: ['sheet'] });
    copy();
    await vi.waitFor(() =>
      expect(showBoardNotice).toHaveBeenCalledWith('canvas:notices.sameDocument', { type: 'info' }),
    );
  }
  stop();
});

test('shows a notice if an image is copied before it is generated', () => {
  const image: BoardNode = { id: 'image', type: 'mediaNode', position: { x: 0, y: 0 }, data: { isGhost: true } };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [image] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  document.body.innerHTML = '<main><div tabindex="0"></div></main>';
  const element = document.querySelector('div') as HTMLElement;
  const stop = followClipboard(canvas, element);
  const copy = () =>
    element.dispatchEvent(Object.assign(new Event('copy', { bubbles: true }), { clipboardData: createClipboard() }));
  vi.mocked(showBoardNotice).mockClear();
  canvas.select({ nodes: ['image'] });
  copy();
  duplicateSelection(canvas);
  copyInPlace(canvas, { x: 9, y: 9 });
  const notices = vi.mocked(showBoardNotice).mock.calls.map(([text]) => text);
  // One notice for each of the three ways, and no other: the whole list is compared.
  expect(notices).toEqual(Array.from({ length: 3 }, () => 'canvas:notices.notCopiedYet'));
  stop();
});

test('puts each copy of the same item at another place', () => {
  const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: {} };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [note] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  for (let copies = 0; copies < 3; copies += 1) {
    canvas.select({ nodes: ['note'] });
    duplicateSelection(canvas);
  }
  // The original is duplicated each time, so a fixed offset alone would stack the copies at 24.
  // Each one moves on to the next free place instead: 24, 48, 72.
  expect(canvas.content().nodes.map(({ position }) => position.x)).toEqual([0, 24, 48, 72]);
});

/**
 * A clipboard that keeps its content between events, so that a cut or copy can be followed by a
 * paste, even on another canvas.
 */
function createClipboard() {
  // Node.js does not have these functions yet.
  Object.assign(Object.getPrototypeOf(new TextEncoder().encode()), {
    // Set on the prototype of a real encoder result, so that the arrays from `TextEncoder` have
    // it. It also replaces the constant `clip` that the first test puts there, which could not be
    // decoded again.
    toBase64(this: Uint8Array) {
      return Buffer.from(this).toString('base64');
    },
  });
  Object.assign(Uint8Array, { fromBase64: (text: string) => Buffer.from(text, 'base64') });
  const content = new Map<string, string>();
  return {
    types: ['text/html'],
    // Returns an empty string for a format that was not set, as a browser's `DataTransfer` does.
    getData: (type: string) => content.get(type) ?? '',
    setData: (type: string, text: string) => content.set(type, text),
  };
}
