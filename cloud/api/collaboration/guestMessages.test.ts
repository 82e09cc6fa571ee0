/*
 * Links a board with a guest's copy in memory: updates of the board pass through `withoutPlanning`
 * on their way to the copy, and the guest's edits go back unfiltered. After both sides have edited
 * in turns, their nodes must match, and the planning text must be in none of the sent bytes.
 */
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { createBoardCollaborationDocument } from '../../../src/shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../src/shared/board/content/storedForm.ts';
import { withoutPlanning } from './guestMessages.ts';

const node = (id: string, x = 0) => ({ id, type: 'noteNode', position: { x, y: 0 }, data: {} });
const SECRET = 'Client budget';

test('sends guests the board without the planning, and merges their edits with those of others', () => {
  const board = createBoardCollaborationDocument({
    boardId: 'board_a',
    documentId: 'board_collab_0b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c',
    content: toBoardContent({ nodes: [node('a'), node('b')], planning: { notes: [{ text: SECRET }] } }),
  });
  const guest = new Y.Doc();
  const sent: Uint8Array[] = [];
  const send = (update: Uint8Array) => {
    const allowed = withoutPlanning(board, update);
    sent.push(allowed);
    Y.applyUpdate(guest, allowed, 'server');
  };
  send(Y.encodeStateAsUpdate(board));
  // The origins prevent echoes: an edit applied as 'guest' isn't sent back to the guest, and one
  // applied as 'server' isn't returned to the board.
  board.on('update', (update: Uint8Array, origin: unknown) => origin !== 'guest' && send(update));
  guest.on(
    'update',
    (update: Uint8Array, origin: unknown) => origin !== 'server' && Y.applyUpdate(board, update, 'guest'),
  );

  const [ours, theirs] = [documentTypes(board), documentTypes(guest)];
  const move = (types: typeof ours, id: string, x: number) =>
    types.collections.nodes.records.get(id)?.set('position', { x, y: 0 });
  for (let round = 1; round < 20; round += 1) {
    // One transaction makes one update, so the filter has to blank the planning and keep the move
    // beside it.
    board.transact(() => {
      ours.planning.set('notes', [{ text: `${SECRET} ${round}` }]);
      move(ours, 'a', round);
      ours.planning.set(`list ${round}`, SECRET);
      // Rounds 3, 6 and so on up to 18 delete the entry of the round before, so some updates also
      // carry deletions.
      if (round % 3 === 0) ours.planning.delete(`list ${round - 1}`);
    });
    move(theirs, 'b', round);
  }

  expect(Object.values(theirs.planning.toJSON()).every((value) => value === null)).toBe(true);
  expect(sent.every((update) => !Buffer.from(update).includes(SECRET))).toBe(true);
  expect(theirs.collections.nodes.records.toJSON()).toEqual(ours.collections.nodes.records.toJSON());
  expect(ours.collections.nodes.records.toJSON()).toMatchObject({ a: node('a', 19), b: node('b', 19) });
  // After a reconnect, a guest sends everything that the server lacks. This must not change the planning.
  Y.applyUpdate(board, Y.encodeStateAsUpdate(guest), 'guest');
  // The guest's nulls have the ids of items that the board already has, so Yjs skips them and the
  // text of round 19 stays.
  expect(ours.planning.get('notes')).toEqual([{ text: `${SECRET} 19` }]);
});
