/*
 * Deletes four of five nodes in a copy of a team board's document and passes that update through
 * `createDocumentTrial` and `keepPlaceholders`, the way the server does. The result is applied to
 * the server's document and to the copy that made the deletion. Both must end with the awaited
 * placeholder, while the other deletions stand.
 */
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { createDocumentTrial } from '../../../src/shared/board/collaboration/documentTrial.ts';
import {
  createBoardCollaborationDocument,
  writeChangeSet,
} from '../../../src/shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../src/shared/board/content/storedForm.ts';
import { keepPlaceholders } from './placeholders.ts';

/**
 * `keepPlaceholders` returns the update unchanged unless `namesTeamBoard` accepts this id.
 */
const boardId = 'teamboard_a';
const documentId = 'board_collab_0b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c';

test('puts back only the placeholders that others are waiting for, and keeps the rest of the edit', async () => {
  const node = (id: string, data = {}) => ({ id, type: 'mediaNode', position: { x: 0, y: 0 }, data });
  // `finished` is a placeholder whose job nobody awaits, and `picture` has the awaited job but no
  // `isGhost`, so both stay deleted.
  const nodes = [
    { ...node('awaited', { isGhost: true, jobId: 'job_awaited' }), parentId: 'frame' },
    node('finished', { isGhost: true, jobId: 'job_finished' }),
    node('picture', { jobId: 'job_awaited' }),
    { ...node('frame'), type: 'frameNode', position: { x: 300, y: 200 } },
    node('last'),
  ];
  const document = createBoardCollaborationDocument({ boardId, documentId, content: toBoardContent({ nodes }) });
  const sent = new Y.Doc();
  Y.applyUpdate(sent, Y.encodeStateAsUpdate(document));
  const before = Y.encodeStateVector(sent);
  const deleteIds = ['frame', 'awaited', 'finished', 'picture'];
  sent.transact(() => writeChangeSet(documentTypes(sent).collections.nodes, { upsert: [], patches: [], deleteIds }));
  const update = Y.encodeStateAsUpdate(sent, before);

  const { removedNodeIds } = createDocumentTrial(document).check(update, { boardId });
  // Ignores the query and answers that others await one job only.
  const sql = async () => [{ id: 'job_awaited' }] as never;
  const place = { boardId, canvasId: null };
  const kept = await keepPlaceholders({ sql }, document, { place, userId: 'colleague', update, removedNodeIds });
  // The program that has deleted the placeholder receives it again.
  for (const board of [document, sent]) {
    Y.applyUpdate(board, kept);
    const { records, order } = documentTypes(board).collections.nodes;
    expect(order.toArray()).toEqual(['awaited', 'last']);
    const data = { isGhost: true, jobId: 'job_awaited' };
    // `parentId` is gone, because the frame was deleted too and isn't put back.
    expect(records.get('awaited')?.toJSON()).toEqual(node('awaited', data));
  }
});
