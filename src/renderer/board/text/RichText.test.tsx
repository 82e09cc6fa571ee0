// @vitest-environment jsdom
import { act } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { showUnusedFiles } from '../../platform/errors/fileNotices.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { CanvasContext, useCanvasState } from '../canvas/CanvasContext.ts';
import { type BoardCanvasCore, createCanvas } from '../canvas/canvas.ts';
import type { PointerInput } from '../gestures/pointerInput.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { newText } from '../tools/newNodes.ts';
import { RichText } from './RichText.tsx';

// Runs the text editor in a real canvas with a board in memory, and checks how it works together
// with undo, pasting, saving and zooming. Each test puts a text node on the board, opens its
// editor with `editText`, and renders it through a small component that follows the canvas state.
// The notice about unused files is replaced by a mock, so the tests can see whether the user was
// told. Every test unmounts its root, because the editor is looked up in the whole document, where
// one left open would be found first.
vi.mock('../../platform/errors/fileNotices.ts', () => ({ showUnusedFiles: vi.fn() }));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// Node.js does not have these functions.
Object.assign(document, { execCommand() {} });
Object.assign(Range.prototype, { getBoundingClientRect: () => ({ height: 0 }) });

const { node } = newText({ x: 0, y: 0 });
/**
 * Copies the node, because all tests share it and its id.
 */
const withText = (textHtml: string) => ({ ...node, data: { ...node.data, textHtml } });

/**
 * Reads the node from the scene, so that `RichText` gets the new text after each edit or undo, and
 * disappears with its node.
 */
function Text() {
  const item = useCanvasState(({ scene }) => scene.byId.get(node.id));
  return item ? <RichText node={item.node} /> : null;
}

async function render(canvas: BoardCanvasCore) {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const value = { canvas, pointerInput: {} as PointerInput };
  await act(async () =>
    root.render(
      <CanvasContext value={value}>
        <Text />
      </CanvasContext>,
    ),
  );
  return root;
}

test('keeps a new text and its first words in one undo step after the user’s own undo', async () => {
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const write = (textHtml: string, merge: string) =>
    board.edit([{ type: 'nodes.patch', patches: [{ id: node.id, set: { data: { textHtml } } }] }], { merge });
  // This is the merge key that the editor itself uses for a new, empty text node. The first words
  // below use it too and join this step.
  board.edit([{ type: 'nodes.add', nodes: [node] }], { merge: `text:${node.id}` });
  write('oak', `text:${node.id}`);
  // Another key starts a second step, which is the one that the undo reverts.
  write('oak floor', `words:${node.id}:1`);
  canvas.editText(node.id);
  const root = await render(canvas);
  await act(async () => void board.undo());
  expect(document.querySelector('[role=textbox]')?.textContent).toBe('oak');
  // One step is left, which holds both the new node and `oak`. Two would mean that they weren't
  // merged.
  expect(board.history().undoEntries).toHaveLength(1);
  await act(async () => root.unmount());
});

test.each([
  ['a screenshot', '', [new File([], 'oak.png')]],
  ['an image with its caption', '<img src="https://shop.example/oak.jpg"><p>floor</p>', []],
  ['an image of a website', '<img src="https://shop.example/oak.jpg">', [new File([], 'oak.jpg')]],
  ['a photo of a page', '<img src="data:image/png;base64,AAAA">', []],
  ['a photo of a page that is still loading', '<span data-asset-id="oak">oak.jpg</span>', []],
])('tells the user that %s can’t be pasted into a text', async (_case, html, files) => {
  const backEnd = createMemoryBackEnd({ boardId: 'b', body: { nodes: [withText('oak')] } });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.editText(node.id);
  const root = await render(canvas);
  // Plain text is always empty here, so the notice must result from the HTML or the files.
  const clipboardData = { getData: (type: string) => (type === 'text/html' ? html : ''), files };
  // React listens at the root, so the event has to bubble to reach the paste handler.
  const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  const editor = document.querySelector('[role=textbox]');
  await act(async () => void editor?.dispatchEvent(event));
  expect(showUnusedFiles).toHaveBeenCalledWith('pasted');
  // The editor selects its whole text when it opens, so inserting an empty result would have
  // deleted `oak`.
  expect(editor?.textContent).toBe('oak');
  await act(async () => root.unmount());
  // Otherwise, the call from this case would satisfy the check in the next one.
  vi.mocked(showUnusedFiles).mockClear();
});

test('saves an added empty line when the editor closes', async () => {
  const backEnd = createMemoryBackEnd({ boardId: 'b', body: { nodes: [withText('oak')] } });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.editText(node.id);
  const root = await render(canvas);
  const editor = document.querySelector('[role=textbox]') as HTMLElement;
  // Setting the HTML fires no input event, so nothing is compared or saved until the editor
  // closes.
  editor.innerHTML = 'oak<div><br></div>';
  // Closing unmounts the editor, whose cleanup compares its content with the stored text one last
  // time.
  await act(async () => canvas.editText(null));
  expect(backEnd.content.nodes[0]?.data.textHtml).toBe('oak<div><br></div>');
  await act(async () => root.unmount());
});

test('zooms in on a text while it is edited on a phone, which shows the whole board too small to read', async () => {
  // Every media query matches now, including the one that detects a phone. The stub is global, so
  // it is removed at the end.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  const backEnd = createMemoryBackEnd({ boardId: 'b', body: {} });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.viewport.setFrame({ x: 0, y: 0, width: 390, height: 780 });
  canvas.viewport.set({ x: 0, y: 0, zoom: 0.12 });
  board.edit([{ type: 'nodes.add', nodes: [withText('oak')] }]);
  const root = await render(canvas);
  expect(canvas.viewport.get().zoom).toBe(0.12);
  await act(async () => {
    // `flushSync` renders the editor before the next line runs, so the check sees the zoom between
    // opening and the end of `act`.
    flushSync(() => canvas.editText(node.id));
    // A tap on the text now sets the caret at its position in the window.
    expect(canvas.viewport.get().zoom).toBe(0.12);
  });
  expect(canvas.viewport.get().zoom).toBe(1);
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
});
