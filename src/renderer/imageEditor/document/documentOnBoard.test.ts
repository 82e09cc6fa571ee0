// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { showDocumentOnBoard } from './documentOnBoard.ts';

const node = (id: string, type: string, [x, y, width, height]: readonly number[], parentId?: string) =>
  ({ id, type, position: { x, y }, style: { width, height }, data: {}, ...(parentId && { parentId }) }) as BoardNode;

const preview = { assetId: 'a'.repeat(64), mimeType: 'image/png' };
const save = { docId: 'doc', saveId: 'save', preview, width: 3000, height: 2000, turns: 0 } as const;

/**
 * `nodeOf` reads the back end and not the board's store, so a match proves that the edit was
 * saved. `showDocumentOnBoard` waits for the remote save before it resolves. An id of null, its
 * result on failure, finds no node.
 */
function openBoard(...nodes: BoardNode[]) {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes } });
  const board = createOpenBoard({ boardId: 'board', backEnd, account: () => ({ userId: 'mina' }) });
  return { board, nodeOf: (id: string | null) => backEnd.content.nodes.find((each) => each.id === id) };
}

// The node is 200 wide and the save is 3000 × 2000. Unrotated, the height becomes 200 × 2000 /
// 3000 = 133.3; at 90 degrees the ratio is inverted, which gives 300. The sizes in `data` must
// differ from the save, because an unchanged size leaves the style alone.
test.each([
  ['a cropped document', { width: 6000, height: 2000 }, [200, 133]],
  ['a cropped document whose node is rotated', { width: 3000, height: 4000, rotation: 90 }, [200, 300]],
])('keeps the width of %s', async (_, data, [width, height]) => {
  // Without an `imageDocRef`, the node counts as showing the saved document, so it is updated and
  // no second node is added.
  const { board, nodeOf } = openBoard({ ...node('doc', 'imageDocNode', [0, 0, 200, 400]), data });
  await showDocumentOnBoard(board, save, { nodeId: 'doc', label: 'Room' });
  const { style } = nodeOf('doc') ?? {};
  expect([style?.width, style?.height].map((side) => Math.round(Number(side)))).toEqual([width, height]);
});

test('adds a new document beside its source picture, in the same frame', async () => {
  const { board, nodeOf } = openBoard(
    node('frame', 'frameNode', [2000, 1000, 900, 600]),
    node('photo', 'mediaNode', [50, 50, 300, 200], 'frame'),
    node('far', 'mediaNode', [0, 0, 300, 200]),
  );
  const id = await showDocumentOnBoard(board, save, { nodeId: null, besideNodeId: 'photo', label: 'Room' });
  // The position counts from the frame's corner, like that of the photo: x is 50 + 300 plus a gap
  // of 40. The size is 3000 × 2000 scaled by 0.1 to match the photo.
  expect(nodeOf(id)).toMatchObject({
    type: 'imageDocNode',
    parentId: 'frame',
    position: { x: 390, y: 50 },
    style: { width: 300, height: 200 },
  });
});

test('adds a document that was edited in the rotation of its deleted node with this rotation', async () => {
  const { board, nodeOf } = openBoard();
  const id = await showDocumentOnBoard(board, { ...save, turns: 1 }, { nodeId: 'deleted', label: 'Room' });
  const { style, data } = nodeOf(id) ?? {};
  // The data keeps the unrotated size, and only the style has swapped sides: 3000 / 2000 = 1.5.
  expect(data).toMatchObject({ rotation: 90, width: 3000, height: 2000 });
  expect(Number(style?.height) / Number(style?.width)).toBeCloseTo(1.5, 1);
});

test('keeps another document from whose image this one was made', async () => {
  const original = node('original', 'imageDocNode', [0, 0, 300, 200]);
  // The reference names another `docId` than the save, so this node is no candidate for an update,
  // although its id is passed as `nodeId`.
  const shown = { ...original, data: { imageDocRef: { docId: 'layers', saveId: 'first' } } };
  const { board, nodeOf } = openBoard(shown);
  const id = await showDocumentOnBoard(board, save, { nodeId: 'original', besideNodeId: 'original', label: 'Room' });
  expect(nodeOf('original')).toMatchObject(shown);
  expect(nodeOf(id)?.data).toMatchObject({ imageDocRef: { docId: 'doc' } });
});

test('undoes the resizing of a document that was saved since', async () => {
  const card = node('doc', 'imageDocNode', [0, 0, 300, 200]);
  const stored = { ...card, data: { width: 3000, height: 2000 } };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [stored] } });
  const board = createOpenBoard({ boardId: 'board', backEnd, account: () => ({ userId: 'mina' }) });
  // 213 is rounded from 320 × 2000 / 3000 = 213.33. The stored size equals that of the save, so
  // the later patch must contain no style. Writing 213.33 would hide the resizing from undo.
  board.edit([{ type: 'nodes.patch', patches: [{ id: 'doc', set: { style: { width: 320, height: 213 } } }] }]);
  await showDocumentOnBoard(board, save, { nodeId: 'doc', label: 'Room' });
  board.undo();
  expect(board.store.getState().content.nodes).toMatchObject([{ style: { width: 300, height: 200 } }]);
});

test('undoes the duplication of a document in one step after the duplicate was saved', async () => {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [] } });
  const board = createOpenBoard({ boardId: 'board', backEnd, account: () => ({ userId: 'mina' }) });
  const copy = {
    ...node('copy', 'imageDocNode', [0, 0, 300, 200]),
    data: { imageDocRef: { docId: 'doc', saveId: '1' } },
  };
  board.edit([{ type: 'nodes.add', nodes: [copy] }]);
  await showDocumentOnBoard(board, save, { nodeId: 'copy', label: 'Room' });
  // One undo must remove the copy altogether, not just return it to save 1.
  board.undo();
  expect(backEnd.content.nodes).toEqual([]);
  board.redo();
  // Redo has to restore the reference to the newer save, not the one with which the copy was
  // added.
  expect(backEnd.content.nodes).toMatchObject([{ data: { imageDocRef: { saveId: 'save' } } }]);
});

const card = {
  ...node('card', 'imageDocNode', [0, 0, 300, 200]),
  data: { imageDocRef: { docId: 'doc', saveId: 'first' } },
};

test('adds a document again that was deleted during its save', async () => {
  const { board, nodeOf } = openBoard(card);
  board.edit([{ type: 'nodes.remove', ids: ['card'] }]);
  // The id no longer matches a node, so a new one is added under a generated id. The lookup below
  // therefore uses the returned id.
  const id = await showDocumentOnBoard(board, save, { nodeId: 'card', label: 'Room' });
  expect(nodeOf(id)?.data).toMatchObject({ imageDocRef: { saveId: 'save' } });
});

test('shows a document whose save ends while the window is closing', async () => {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  windowClose.store.setState({ closing: 'window' });
  // The closing state belongs to the imported module, not to this board, so it must be reset even
  // if an assertion fails.
  onTestFinished(windowClose.thaw);
  board.freeze();
  await showDocumentOnBoard(board, save, { nodeId: null, label: 'Room' });
  expect(backEnd.content.nodes).toMatchObject([{ data: { imageDocRef: { saveId: 'save' } } }]);
});
