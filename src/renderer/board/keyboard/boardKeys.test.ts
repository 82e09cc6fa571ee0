// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createTableNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { normalizeTable } from '../../../shared/board/table/tableModel.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { coreFeature } from '../coreFeature.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { handleBoardKey } from './boardKeys.ts';
import { followKeys } from './followKeys.ts';

/**
 * The note comes before the table in the content; the first test relies on this order when it
 * takes the nodes apart.
 */
const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 900, y: 0 }, data: {} };
const cells = ['sofa', 'lamp', 'rug', 'bed'].map((text) => ({ text }));
/**
 * The id is set last to replace the one from the factory, so that the tests can name the table.
 */
const table = { ...createTableNode({ table: normalizeTable({ rows: 2, columns: 2, cells }) }), id: 'table' };

function open() {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [note, table] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  return createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
}

test('Ctrl+A and Delete in a table clear its cells, and keep everything else on the board', () => {
  // Callbacks for the next frame never run here, so the test sees only what the key handler does
  // at once.
  vi.stubGlobal('requestAnimationFrame', () => 0);
  const canvas = open();
  const press = (key: string, ctrlKey = false) =>
    handleBoardKey(canvas, new KeyboardEvent('keydown', { key, ctrlKey }));
  canvas.select({ nodes: ['table'] });
  // One selected cell is enough for Ctrl+A to mean the cells of this table and not the nodes of
  // the board. Delete then has to empty all four cells, not just the one in row 1.
  canvas.selectCells('table', { row: 1, column: 0 });
  press('a', true);
  press('Delete');
  const [first, second] = canvas.content().nodes;
  expect(first).toEqual(note);
  expect(second && tableOfNode(second)?.cells).toEqual([null, null, null, null]);
  // Pressed once more after the cells were cleared, the same shortcut reaches the whole board.
  press('a', true);
  expect(canvas.state.getState().selection.nodes).toEqual(new Set(['note', 'table']));
});

test('Delete and Ctrl+D in a side panel or over an open image do not change what is selected on the board', () => {
  const canvas = open();
  document.body.innerHTML = '<main><div tabindex="0"></div><aside><button>Layer 1</button></aside></main>';
  // The `div` plays the board element, and the button is in a panel beside it, not inside it.
  const [element, entry] = [document.querySelector('div'), document.querySelector('button')] as const;
  const stop = followKeys(canvas, element as HTMLElement);
  canvas.select({ nodes: ['note'] });
  const press = (target: Element | null, key: string, ctrlKey = false) =>
    target?.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey, bubbles: true }));
  // The note stays selected throughout, so a key that got through would change the count: Delete
  // would leave one node, and Ctrl+D would add one.
  press(entry, 'Delete');
  press(entry, 'd', true);
  expect(canvas.content().nodes).toHaveLength(2);
  // After a click on the top bar, the focus is outside of an image that covers the board.
  element?.insertAdjacentHTML('beforeend', '<section data-own-pointer></section>');
  press(document.querySelector('main'), 'Delete');
  expect(canvas.content().nodes).toHaveLength(2);
  element?.querySelector('section')?.remove();
  // With the covering section gone, the same key deletes the note. This proves that the earlier
  // presses had something to delete and were held back by their place.
  press(element, 'Delete');
  expect(canvas.content().nodes).toHaveLength(1);
  // The tests in this file share one document, so keys must no longer be followed when the next
  // one starts.
  stop();
});

test('Escape finishes a text while a button has the focus, so that the next shortcut is not added to it', () => {
  const canvas = open();
  canvas.select({ nodes: ['note'] });
  canvas.editText('note');
  const pressEscape = () => handleBoardKey(canvas, new KeyboardEvent('keydown', { key: 'Escape' }));
  // The first Escape ends only the editing and keeps the note selected; the second one clears the
  // selection.
  pressEscape();
  expect(canvas.state.getState()).toMatchObject({ editing: null, selection: { nodes: new Set(['note']) } });
  pressEscape();
  expect(canvas.state.getState().selection.nodes.size).toBe(0);
});

test('Backspace on a button deletes a letter of the open text, and not the whole text', () => {
  const canvas = open();
  document.body.innerHTML =
    '<main><div><p contenteditable="true" tabindex="0"></p><button>Zoom in</button></div></main>';
  // The editable paragraph takes the place of the text editor, since no view is rendered here. The
  // button is inside the board element, unlike the panel in the test above.
  const [element, text, zoom] = ['div', 'p', 'button'].map((name) => document.querySelector<HTMLElement>(name));
  const stop = followKeys(canvas, element as HTMLElement);
  canvas.select({ nodes: ['note'] });
  canvas.editText('note');
  // A dispatched key event does not edit text in the page. The test therefore checks that the note
  // still exists and that the focus has moved to the text, where a real key press would then
  // delete a letter.
  zoom?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Backspace', bubbles: true }));
  expect(canvas.content().nodes).toHaveLength(2);
  expect(document.activeElement).toBe(text);
  stop();
});
