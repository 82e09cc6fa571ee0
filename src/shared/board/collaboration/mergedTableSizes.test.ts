/*
 * Opens two bindings on one encoded document, changes the same table differently in each and
 * exchanges their full states. Both must end with the same row heights and a node height that fits
 * them. The edits go through commitCollaborationEnvelope and the exchange through
 * applyRemoteUpdate, so the merge is tested as a whole.
 */
import { expect, it } from 'vitest';
import * as Y from 'yjs';
import { createTable, type TableModel } from '../table/tableModel.ts';
import { BOARD_ID, board, node } from '../testBoards.ts';
import { applyRemoteUpdate, createCollaborationBinding } from './collaborationBinding.ts';
import { commitCollaborationEnvelope } from './collaborationCommits.ts';
import { createBoardCollaborationDocument } from './documentWriting.ts';

const documentId = 'board_collab_3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';

function openWindow(state: Uint8Array) {
  const binding = createCollaborationBinding({ boardId: BOARD_ID, documentId, state });
  return {
    binding,
    changeTable: (height: number, table: TableModel) =>
      commitCollaborationEnvelope(binding, {
        boardId: BOARD_ID,
        commands: [
          {
            commandId: crypto.randomUUID(),
            type: 'nodes.patch',
            patches: [{ id: 'table', set: { style: { width: 360, height }, data: { table } } }],
          },
        ],
      }),
  };
}

it('keeps the rows as high as their text when one user adds a row while another one makes a row higher', () => {
  const table = createTable(3, 3);
  const content = board({
    nodes: [node('table', { type: 'tableNode', style: { width: 360, height: 120 }, data: { table } })],
  });
  const state = Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId: BOARD_ID, documentId, content }));
  const [mina, jun] = [openWindow(state), openWindow(state)];
  mina.changeTable(160, createTable(4, 3));
  jun.changeTable(240, { ...table, rowHeights: [1, 4, 1] });
  // The third pass brings mina's merged result back to jun, in case merging jun's state made her
  // document change again.
  for (const [from, to] of [
    [mina, jun],
    [jun, mina],
    [mina, jun],
  ] as const) {
    applyRemoteUpdate(to.binding, Y.encodeStateAsUpdate(from.binding.doc));
  }
  for (const { binding } of [mina, jun]) {
    // Three rows share 120 at first, so one unit is 40. The merged units 1 + 4 + 1 + 1 make 7, and
    // 7 × 40 = 280.
    expect(binding.snapshot.nodes[0]).toMatchObject({
      style: { width: 360, height: 280 },
      data: { table: { rowHeights: [1, 4, 1, 1] } },
    });
  }
});
