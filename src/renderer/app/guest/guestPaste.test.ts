/*
 * Checks which copied items `clipForGuest` lets a guest paste. One fixed set of nodes and edges is
 * offered to the same target under different origins: the same board, another board and another
 * project. What the target already contains decides the rest, and the last test adds documents
 * that others have removed.
 */
import { expect, test } from 'vitest';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { snapshotAssetImportScope } from '../../board/clipboard/assetImportScope.ts';
import { clipForGuest } from './guestPaste.ts';

/**
 * Each ID is one hexadecimal digit repeated 64 times, because `clipForGuest` recognises assets
 * only by runs of exactly 64 lowercase hexadecimal digits.
 */
const [here, elsewhere] = ['a', 'b'].map((digit) => digit.repeat(64));
const node = (id: string, type: string, data: object) => ({ id, type, position: { x: 0, y: 0 }, data });

const { nodes, edges } = toBoardContent({
  nodes: [
    node('text', 'textNode', { textHtml: '600*1200' }),
    node('photo', 'referenceNode', { assetId: here }),
    node('foreignPhoto', 'referenceNode', { assetId: elsewhere }),
    node('page', 'noteNode', { pageId: 'page_here' }),
    node('foreignPage', 'noteNode', { pageId: 'page_elsewhere' }),
  ],
  edges: [
    { id: 'kept', source: 'text', target: 'photo' },
    { id: 'dangling', source: 'text', target: 'foreignPhoto' },
  ],
});
/**
 * This board already shows `here` and `page_here`, so both may also come in from elsewhere. The
 * node IDs differ from those in the clip, since only asset and document IDs count.
 */
const target = {
  boardId: 'house',
  canvasId: 'first',
  content: toBoardContent({
    nodes: [node('p', 'referenceNode', { assetId: here }), node('n', 'noteNode', { pageId: 'page_here' })],
  }),
  removedDocuments: new Set<string>(),
};

test.each([
  ['the same board', { boardId: 'house', canvasId: 'first' }, nodes.map(({ id }) => id), ['kept', 'dangling']],
  ['another board', { boardId: 'house', canvasId: 'second' }, ['text', 'photo', 'page'], ['kept']],
  ['another project', { boardId: 'office', canvasId: 'third' }, ['text', 'photo', 'page'], ['kept']],
])('keeps the items that a guest may paste from %s', (_case, { boardId, canvasId }, nodeIds, edgeIds) => {
  // The scope's canvas, not `boardId`, decides whether the items count as copied here. Only
  // "first" matches the target.
  const clip = { userId: null, boardId, scope: snapshotAssetImportScope({ canvasId }), nodes, edges, strokes: [] };
  const allowed = clipForGuest(clip, target);
  expect(allowed.boardId).toBe('house');
  expect(allowed.nodes.map(({ id }) => id)).toEqual(nodeIds);
  expect(allowed.edges.map(({ id }) => id)).toEqual(edgeIds);
});

test('leaves out cards of documents that others have removed from the board', () => {
  const clip = { userId: null, boardId: 'house', scope: snapshotAssetImportScope({ canvasId: 'first' }), strokes: [] };
  const removedDocuments = new Set(['page_here', 'page_elsewhere']);
  // `page` stays although it is listed as removed, because `page_here` is still in the target's
  // content. `foreignPage` goes, while `foreignPhoto` stays because images copied on the same
  // board aren't checked.
  const allowed = clipForGuest({ ...clip, nodes, edges }, { ...target, removedDocuments });
  expect(allowed.nodes.map(({ id }) => id)).toEqual(['text', 'photo', 'foreignPhoto', 'page']);
});
