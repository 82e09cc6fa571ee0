import { beforeEach, expect, it, vi } from 'vitest';
import * as Y from 'yjs';
import { createCollaborationBinding } from '../../../shared/board/collaboration/collaborationBinding.ts';
import {
  commitCollaborationEnvelope,
  undoCollaborationStep,
} from '../../../shared/board/collaboration/collaborationCommits.ts';
import { documentTypes } from '../../../shared/board/collaboration/documentLayout.ts';
import { createDocumentTrial } from '../../../shared/board/collaboration/documentTrial.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { BoardEdit } from '../../board/store/openBoard.ts';
import { createEditDelivery, type EditLink } from './editDelivery.ts';
import { createTestDisk } from './testDisk.ts';

const identity = { expectedUserId: 'mina', boardId: 'house', connectionId: 'one' };

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

/** A main process that rejects edits for which `refuse` returns a reason, and the storage of the computer. */
function createDelivery(refuse: (texts: string[]) => string | null = () => null) {
  const disk = createTestDisk();
  const taken: string[][] = [];
  const world: { link: EditLink | null } = { link: { identity, documentId: 'doc' } };
  const state = { isUnsaved: false, isUnsafe: false };
  const onRefused = vi.fn();
  const edits = createEditDelivery({
    unsent: disk,
    invoke: (async (_channel: string, { update }: { update: Uint8Array }) => {
      const texts = textsOf(update);
      const refusal = refuse(texts);
      if (refusal) return { success: false, status: refusal, error: `board_collaboration_${refusal}` };
      taken.push(texts);
      return {
        success: true,
        status: 'accepted',
        error: null,
        acceptedSequence: taken.length,
        durableSequence: 0,
        pendingChanges: 1,
      };
    }) as never,
    link: () => world.link,
    onChange: (change) => Object.assign(state, change),
    onRefused,
  });
  const author = new Y.Doc();
  author.on('update', (update: Uint8Array) => edits.add('doc', update));
  const write = (text: string) => void author.getMap('texts').set(text, text);
  return { edits, disk, taken, world, state, onRefused, write };
}

function textsOf(update: Uint8Array): string[] {
  const document = new Y.Doc();
  Y.applyUpdate(document, update);
  return [...document.getMap('texts').keys()].sort();
}

it('saves offline edits, sends them together, and deletes them after the server has stored them', async () => {
  const { edits, disk, taken, world, state, write } = createDelivery();
  world.link = null;
  for (const text of ['a', 'b']) {
    write(text);
    await edits.push();
  }
  expect([taken, (await disk.pending()).length, state]).toEqual([[], 2, { isUnsaved: true, isUnsafe: false }]);
  world.link = { identity, documentId: 'doc' };
  edits.beginAnew(null);
  await edits.push();
  expect(taken).toEqual([['a', 'b']]);
  edits.confirm(1, 7);
  const kept = (await disk.pending()).map(({ isAcknowledged }) => isAcknowledged);
  expect([state.isUnsaved, kept]).toEqual([false, [true, true]]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await disk.pending()).toEqual([]);
});

it.each([
  ['the server has them', true],
  ['there is space again', false],
])('reports edits as unsafe beside a full disk until %s', async (_, isOnline) => {
  const { edits, disk, world, state, write } = createDelivery();
  if (!isOnline) world.link = null;
  const stage = vi.spyOn(disk, 'stage').mockRejectedValueOnce(new Error('full'));
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  write('a');
  const savedLocally = edits.savedLocally();
  await edits.push();
  expect(state).toEqual({ isUnsaved: true, isUnsafe: true });
  if (isOnline) edits.confirm(1, 7);
  else await vi.advanceTimersByTimeAsync(10_000);
  await savedLocally;
  expect([state, stage.mock.calls.length]).toEqual([{ isUnsaved: !isOnline, isUnsafe: false }, isOnline ? 1 : 2]);
});

it('never sends an edit before the previous one', async () => {
  let isBack = false;
  const { edits, taken, onRefused, write } = createDelivery(() => (isBack ? null : 'reconnecting'));
  write('a');
  await edits.push();
  isBack = true;
  write('b');
  await edits.push();
  expect([taken, onRefused.mock.lastCall]).toEqual([
    [['a', 'b']],
    [expect.objectContaining({ status: 'reconnecting' })],
  ]);
});

it('sends edits one by one if they are rejected together', async () => {
  const { edits, taken, world, onRefused, write } = createDelivery((texts) => (texts.length > 1 ? 'invalid' : null));
  world.link = null;
  write('a');
  await edits.push();
  world.link = { identity, documentId: 'doc' };
  write('b');
  await edits.push();
  expect(taken[0]).toEqual(['a']);
  expect(onRefused).not.toHaveBeenCalled();
});

it('sends the changes of a quick cut and paste one by one', async () => {
  const boardId = 'house';
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const nodes = ['sofa', 'lamp'].map((id) => ({ id, type: 'textNode', position: { x: 0, y: 0 }, data: {} }));
  const stored = createBoardCollaborationDocument({ boardId, documentId, content: toBoardContent({ nodes }) });
  const trial = createDocumentTrial(stored);
  const onRefused = vi.fn();
  const edits = createEditDelivery({
    unsent: createTestDisk(),
    invoke: (async (_channel: string, { update }: { update: Uint8Array }) => {
      try {
        trial.check(update, { boardId });
      } catch (error) {
        return { success: false, status: 'invalid', error: codeOf(error) };
      }
      Y.applyUpdate(stored, update);
      return { success: true, status: 'accepted', acceptedSequence: 1, durableSequence: 0, pendingChanges: 1 };
    }) as never,
    link: () => ({ identity, documentId }),
    onChange: () => {},
    onRefused,
  });
  const binding = createCollaborationBinding({ boardId, state: Y.encodeStateAsUpdate(stored) });
  binding.doc.on('update', (update: Uint8Array) => edits.add(documentId, update));
  const commit = (command: BoardEdit) =>
    commitCollaborationEnvelope(binding, { boardId, commands: [{ ...command, commandId: crypto.randomUUID() }] });
  const order = () => documentTypes(stored).collections.nodes.order.toArray();

  commit({ type: 'nodes.remove', ids: ['sofa'] });
  commit({ type: 'nodes.add', nodes: nodes.slice(0, 1) });
  await edits.push();
  expect(order()).toEqual(['lamp', 'sofa']);
  undoCollaborationStep(binding);
  undoCollaborationStep(binding);
  await edits.push();
  expect(order()).toEqual(['sofa', 'lamp']);
  expect(onRefused).not.toHaveBeenCalled();
});
