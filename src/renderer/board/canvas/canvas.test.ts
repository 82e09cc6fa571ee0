/*
 * Checks how selection, text editing, table cells and drag previews of a canvas react to changes
 * on the board. Each test opens its own canvas over an in-memory back end, so no board content
 * carries over between tests. Local changes go through the canvas, its gestures or `changeTable`,
 * while other users act through `backEnd.adopt` or `setParticipants`. The board store then
 * notifies the canvas, which rebuilds its scene and corrects selection and editing in the same
 * state update. The assertions read the result from `canvas.state` or from the stored content.
 */
import { expect, test, vi } from 'vitest';
import type { LiveDragState } from '../../../shared/board/geometry/liveDrags.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createShapeNode, createTableNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { normalizeTable } from '../../../shared/board/table/tableModel.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { beginMove } from '../gestures/moveGesture.ts';
import { addNode } from '../gestures/placeGesture.ts';
import { changeTable } from '../nodes/table/boardTables.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { type BoardCanvasCore, createCanvas, SELECT_TOOL } from './canvas.ts';

/**
 * Starts unlocked at the origin, so that expected positions equal the drag offsets and `editText`
 * accepts it.
 */
const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: {} };
const keys = { shiftKey: false, altKey: false, ctrlKey: false, metaKey: false };

function open() {
  const publishDrag = vi.fn<(drag: LiveDragState | null) => void>();
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [note] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [], publishDrag });
  return { canvas, backEnd, publishDrag };
}

test.each([
  ['canceled', (gesture: ReturnType<typeof beginMove>) => gesture?.cancel()],
  ['finished as a copy', (gesture: ReturnType<typeof beginMove>) => gesture?.end({ ...keys, altKey: true })],
])('other users see the node at its old place after a drag that was %s', (_case, finish) => {
  const { canvas, publishDrag } = open();
  canvas.select({ nodes: ['note'] });
  // The result can be nullish, hence the optional calls below. A drag that never began would still
  // fail the test, because nothing would have been published.
  const gesture = beginMove(canvas, { x: 0, y: 0 });
  gesture?.move({ x: 50, y: 0 }, keys);
  expect(publishDrag).toHaveBeenLastCalledWith(expect.objectContaining({ released: false }));
  finish(gesture);
  expect(publishDrag).toHaveBeenLastCalledWith(null);
});

test('shows the drag of another user without redrawing when only their pointer moves', () => {
  const { canvas } = open();
  const scene = () => canvas.state.getState().scene;
  const before = scene();
  canvas.setParticipants([{ sessionId: 'jun' }]);
  // Compares identity, not content. A participant without a drag adds nothing to the compared
  // list, so `setParticipants` returns before it builds a new scene.
  expect(scene()).toBe(before);
  const drag = { sequence: 1, released: false, nodes: [{ nodeId: 'note', x: 30, y: 40, baseX: 0, baseY: 0 }] };
  canvas.setParticipants([{ sessionId: 'jun', drag }]);
  expect(scene().byId.get('note')).toMatchObject({ x: 30, y: 40 });
});

test('moves a node by the own drag only, while another user is still dragging it', () => {
  const { canvas } = open();
  canvas.select({ nodes: ['note'] });
  const gesture = beginMove(canvas, { x: 0, y: 0 });
  // The other user has pulled the note to x 200, and the own drag moves it down by 120. The stored
  // result must be (0, 120): an x of 200 would mean that the unfinished remote drag had been saved
  // along with the own one.
  const drag = { sequence: 1, released: false, nodes: [{ nodeId: 'note', x: 200, y: 0, baseX: 0, baseY: 0 }] };
  canvas.setParticipants([{ sessionId: 'jun', drag }]);
  gesture?.move({ x: 0, y: 120 }, { ...keys, ctrlKey: true });
  gesture?.end(keys);
  expect(canvas.content().nodes).toMatchObject([{ position: { x: 0, y: 120 } }]);
});

test('selects the image that replaces a selected placeholder', () => {
  const { canvas } = open();
  canvas.select({ nodes: ['note'] });
  // The image arrives in one edit and the placeholder goes in the next. The canvas swaps in
  // replacements before it drops missing ids. In the opposite order, the selected id would be gone
  // before it could lead to the image.
  canvas.edit([{ type: 'nodes.add', nodes: [{ ...note, id: 'image', data: { placeholderId: 'note' } }] }]);
  canvas.edit([{ type: 'nodes.remove', ids: ['note'] }]);
  expect(canvas.state.getState().selection.nodes).toEqual(new Set(['image']));
});

test('does not repaint the board with every pointer event while a drawn stroke is dragged', () => {
  const { canvas } = open();
  const points = [
    { x: 0, y: 0 },
    { x: 9, y: 9 },
  ];
  canvas.edit([{ type: 'strokes.add', strokes: [{ id: 'line', points }] }]);
  canvas.select({ nodes: ['note'], strokes: ['line'] });
  const gesture = beginMove(canvas, { x: 0, y: 0 });
  const movedTo = (x: number) => {
    gesture?.move({ x, y: 0 }, keys);
    return canvas.state.getState().draft?.moving?.ids;
  };
  const ids = movedTo(50);
  expect(ids).toEqual(new Set(['note', 'line']));
  // `toBe` requires the very same Set object as in the previous move. Only the offset may change
  // between 50 and 60, so that code comparing `ids` by identity sees no change.
  expect(movedTo(60)).toBe(ids);
});

test('sends keys to table cells only while the table exists and is the only selected node', () => {
  const { canvas } = open();
  const table = createTableNode({});
  // The table is selected first, because a later `select` keeps the cells only if their table is
  // the single selected node.
  const cellsAfter = (change: () => void) => {
    canvas.select({ nodes: [table.id] });
    canvas.selectCells(table.id, { row: 0, column: 0 });
    change();
    return canvas.state.getState().cells;
  };
  canvas.edit([{ type: 'nodes.add', nodes: [table] }]);
  expect(cellsAfter(() => canvas.select({ nodes: [table.id] }))).not.toBeNull();
  expect(cellsAfter(() => canvas.select({ nodes: [table.id, 'note'] }))).toBeNull();
  // Undo takes back the edit that added the table, so this case must come last: afterwards
  // `selectCells` would find no table and return early.
  expect(cellsAfter(canvas.board.undo)).toBeNull();
});

// The last column is the id that still awaits text, or null. Undo clears it because the node is
// missing from the new scene, and the pen clears it because it is a drawing tool.
test.each<[string, (canvas: ReturnType<typeof open>['canvas']) => void, string | null]>([
  ['is selected again', (canvas) => canvas.select({ nodes: ['drawn'] }), 'drawn'],
  ['is undone', (canvas) => canvas.board.undo(), null],
  ['is no longer selected', (canvas) => canvas.select({}), null],
  ['is followed by another tool', (canvas) => canvas.setTool('pen'), null],
])('lets the first letter go into a new shape, which then %s', (_case, change, expected) => {
  const { canvas } = open();
  const shape = createShapeNode({ position: { x: 0, y: 0 }, shape: 'rectangle' });
  addNode(canvas, { ...shape, id: 'drawn' }, { awaitsText: true });
  // Returning to the select tool must keep the awaited text. `setTool` clears it for tools other
  // than select and hand.
  canvas.setTool(SELECT_TOOL);
  expect(canvas.state.getState().awaitingText).toBe('drawn');
  change(canvas);
  expect(canvas.state.getState().awaitingText).toBe(expected);
});

test('leaves the edited table cell when the board stops accepting edits, because its text would be lost', () => {
  const { canvas } = open();
  const table = createTableNode({});
  canvas.edit([{ type: 'nodes.add', nodes: [table] }]);
  canvas.select({ nodes: [table.id] });
  canvas.selectCells(table.id, { row: 0, column: 0, mode: 'editing' });
  // The canvas handles the loss of editability before it checks whether the content changed, so
  // the cell closes even if the content stays the same.
  canvas.board.freeze();
  expect(canvas.state.getState().cells).toBeNull();
});

test('stops editing a text that another user locks, because the next letters would still be saved', () => {
  const { canvas } = open();
  canvas.editText('note');
  // A local edit can stand in for the other user here, since `editing` is checked against the lock
  // in the new scene, whoever made the change.
  canvas.edit([{ type: 'nodes.patch', patches: [{ id: 'note', set: { data: { locked: true } } }] }]);
  expect(canvas.state.getState().editing).toBeNull();
});

test('goes on editing a table cell or a text when a dropped image appears', () => {
  const { canvas } = open();
  const table = createTableNode({});
  canvas.edit([{ type: 'nodes.add', nodes: [table, { ...note, id: 'image' }] }]);
  canvas.select({ nodes: [table.id] });
  canvas.selectCells(table.id, { row: 0, column: 0, mode: 'editing' });
  canvas.selectAdded({ nodes: ['image'] });
  expect(canvas.state.getState().cells?.selection.mode).toBe('editing');
  // Selecting the note also closes the table cell, so the last check depends on `editing` alone.
  canvas.select({ nodes: ['note'] });
  canvas.editText('note');
  canvas.selectAdded({ nodes: ['image'] });
  expect(canvas.state.getState().editing).toBe('note');
});

test.each([
  [
    'selects the last of several pastes',
    (canvas: BoardCanvasCore) => canvas.selectAdded({ nodes: ['first'] }),
    'pasted',
  ],
  [
    'keeps what the user has selected since a paste',
    (canvas: BoardCanvasCore) => canvas.select({ nodes: ['note'] }),
    'note',
  ],
])('%s', (_case, change, expected) => {
  const { canvas } = open();
  const selectedBefore = canvas.selectedIds();
  change(canvas);
  // `selectedBefore` is empty here. After the first paste the selection is `first`, which equals
  // the remembered last addition, so `pasted` replaces it. The selected `note` matches neither
  // value and stays.
  canvas.selectAdded({ nodes: ['pasted'] }, selectedBefore);
  expect([...canvas.state.getState().selection.nodes]).toEqual([expected]);
});

test('selects no other cell when another user deletes or merges the edited one, because the next letter would replace it', () => {
  vi.stubGlobal('requestAnimationFrame', () => 0);
  const { canvas, backEnd } = open();
  // The fixed id makes every adopted table a new state of the same node, so the cell selection can
  // be carried over.
  const tableOf = (...texts: string[]) => {
    const table = normalizeTable({ rows: texts.length, columns: 1, cells: texts.map((text) => ({ text })) });
    return { ...createTableNode({ table }), id: 'table' };
  };
  backEnd.adopt({ nodes: [tableOf('sofa', 'lamp', 'rug')] });
  canvas.select({ nodes: ['table'] });
  canvas.selectCells('table', { row: 1, column: 0, mode: 'editing' });
  backEnd.adopt({ nodes: [tableOf('bed', 'sofa', 'lamp', 'rug')] });
  // `bed` was inserted above, so the edited `lamp` moved from row 1 to row 2.
  expect(canvas.state.getState().cells?.selection).toMatchObject({ row: 2, mode: 'editing' });
  // One row was added and another one deleted, so their number is the same.
  backEnd.adopt({ nodes: [tableOf('sofa', 'lamp', 'rug', 'desk')] });
  expect(canvas.state.getState().cells?.selection).toMatchObject({ row: 1, mode: 'editing' });
  // This replaces `lamp` by `x`. For an own change that keeps the table size, the selection stays
  // put without comparing texts. Otherwise the row would seem to have been deleted.
  changeTable(canvas, 'table', { action: 'change-cells', payload: { text: 'x' } });
  expect(canvas.state.getState().cells?.selection).toMatchObject({ row: 1, mode: 'editing' });
  backEnd.adopt({ nodes: [tableOf('sofa', 'rug', 'desk', 'vase')] });
  // No row contains `x` any more. Row 1 now holds `rug`, which the next letter would overwrite if
  // the cell stayed open.
  expect(canvas.state.getState().cells).toBeNull();
  canvas.selectCells('table', { row: 1, column: 0, mode: 'editing' });
  const merged = normalizeTable({
    ...tableOfNode(tableOf('sofa\nrug', '', 'desk', 'vase')),
    merges: [{ row: 0, column: 0, rowSpan: 2, columnSpan: 1 }],
  });
  backEnd.adopt({ nodes: [{ ...createTableNode({ table: merged }), id: 'table' }] });
  // The merge spans rows 0 and 1, so the edited row 1 is no longer a cell of its own.
  expect(canvas.state.getState().cells).toBeNull();
});

test.each([
  ['in the row that another user has added meanwhile', ['sofa|', 'lamp|', '|2'], ['sofa|', 'lamp|', 'rug|2']],
  ['below the text that another user has added', ['sofa|', 'lamp|', 'bed|2'], ['sofa|', 'lamp|', 'bed|2', 'rug|']],
])('writes the next text after Enter in the last row %s', (_case, arrived, expected) => {
  vi.stubGlobal('requestAnimationFrame', () => 0);
  const { canvas, backEnd } = open();
  const tableOf = (lines: string[]) => {
    // Each line becomes one row of two cells: `bed|2` gives `bed` and `2`, and `sofa|` gives
    // `sofa` and an empty text.
    const cells = lines.flatMap((line) => line.split('|').map((text) => ({ text })));
    return { ...createTableNode({ table: normalizeTable({ rows: lines.length, columns: 2, cells }) }), id: 'table' };
  };
  backEnd.adopt({ nodes: [tableOf(['sofa|', 'lamp|'])] });
  canvas.select({ nodes: ['table'] });
  canvas.selectCells('table', { row: 1, column: 0 });
  changeTable(canvas, 'table', { action: 'enter' });
  backEnd.adopt({ nodes: [tableOf(arrived)] });
  // The paste names no cell, so the place where `rug` lands shows which cell was selected after
  // the remote edit.
  changeTable(canvas, 'table', { action: 'paste-cells', payload: { cells: [[{ text: 'rug' }]] } });
  const { cells = [] } = tableOfNode(canvas.content().nodes[0] ?? note) ?? {};
  const texts = cells.map((cell) => cell?.text ?? '');
  // Both sides are flattened to one list of cell texts, so a surplus row fails the test as well.
  expect(texts.join()).toBe(expected.join('|').split('|').join());
});

// In the first case the empty row 2 disappears and no free cell is left, so the mode is `entered`
// on the filled row 1. In the second, `lamp` fills the selected row 1, and the selection moves on
// to the empty row 2.
test.each([
  ['deleted the selected row', ['sofa', 'lamp', ''], ['sofa', 'lamp'], { row: 1, mode: 'entered' }],
  ['written in the selected cell', ['sofa', '', ''], ['sofa', 'lamp', ''], { row: 2, mode: 'cell' }],
])('selects a free cell after another user has %s, because the next letter replaces a text', (...row) => {
  const [, before, after, expected] = row;
  const { canvas, backEnd } = open();
  const tableOf = (texts: string[]) => {
    const table = normalizeTable({ rows: texts.length, columns: 1, cells: texts.map((text) => ({ text })) });
    return { ...createTableNode({ table }), id: 'table' };
  };
  backEnd.adopt({ nodes: [tableOf(before)] });
  // `selectCells` does not require the table to be selected. The index of the first empty text is
  // the selected row: 2 in the first case, 1 in the second.
  canvas.selectCells('table', { row: before.indexOf(''), column: 0 });
  backEnd.adopt({ nodes: [tableOf(after)] });
  expect(canvas.state.getState().cells?.selection).toMatchObject(expected);
});

test('selects the last cell of a table again when undo removes the row that Tab has added', () => {
  vi.stubGlobal('requestAnimationFrame', () => 0);
  const { canvas } = open();
  const cells = ['sofa', '1', 'lamp', '2'].map((text) => ({ text }));
  const table = createTableNode({ table: normalizeTable({ rows: 2, columns: 2, cells }) });
  canvas.edit([{ type: 'nodes.add', nodes: [table] }]);
  canvas.select({ nodes: [table.id] });
  canvas.selectCells(table.id, { row: 1, column: 1 });
  changeTable(canvas, table.id, { action: 'next' });
  // When Tab enlarged the table, the canvas stored cell (1, 1) under the old size of 2 by 2. Undo
  // brings back that size, and with it the stored cell.
  canvas.board.undo();
  expect(canvas.state.getState().cells?.selection).toMatchObject({ row: 1, column: 1 });
});

test('undoes the typing in a table cell without the earlier typing in the same cell', () => {
  vi.stubGlobal('requestAnimationFrame', () => 0);
  const { canvas, backEnd } = open();
  const table = createTableNode({ table: normalizeTable({ rows: 1, columns: 1, cells: [{ text: 'rug' }] }) });
  // Adopting the table replaces the note, so it becomes the first node that `textAfterUndo` reads.
  backEnd.adopt({ nodes: [table] });
  canvas.select({ nodes: [table.id] });
  canvas.selectCells(table.id, { row: 0, column: 0 });
  // Each call is one visit to the cell: open it, set its whole text once per argument, then leave
  // it.
  const write = (...texts: string[]) => {
    changeTable(canvas, table.id, { action: 'edit' });
    for (const text of texts) changeTable(canvas, table.id, { action: 'change-cells', payload: { text } });
    changeTable(canvas, table.id, { action: 'cancel' });
  };
  write('s', 'so', 'sofa');
  write('sofa bed');
  const textAfterUndo = () => {
    canvas.board.undo();
    return tableOfNode(canvas.content().nodes[0] ?? note)?.cells[0]?.text;
  };
  // The first undo removes the second visit, the next one all three changes of the first visit. A
  // result of `so` would mean that single letters were undone.
  expect([textAfterUndo(), textAfterUndo()]).toEqual(['sofa', 'rug']);
});
