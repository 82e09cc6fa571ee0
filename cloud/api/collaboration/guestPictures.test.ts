/*
 * Builds a board with two nodes and asks `showsPicture` about four ids, of which only those in
 * shown fields may pass.
 */
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { showsPicture } from './guestPictures.ts';

test('lets guests load the pictures of a board, but not the source and the references of AI images', () => {
  const board = new Y.Doc();
  const { records } = documentTypes(board).collections.nodes;
  const generation = { tool: 'create', settings: { references: [{ assetId: 'reference' }] } };
  const image = new Y.Map<unknown>(Object.entries({ assetId: 'result', sourceAssetId: 'source', generation }));
  records.set('image', new Y.Map<unknown>([['data', image]]));
  // Here the data is a plain object, in the other node a `Y.Map`, so both ways of reading a field
  // are covered.
  records.set('link', new Y.Map<unknown>([['data', { previewAssetId: 'preview' }]]));
  const ids = ['result', 'preview', 'source', 'reference'];
  expect(ids.filter((id) => showsPicture(board, id))).toEqual(['result', 'preview']);
});
