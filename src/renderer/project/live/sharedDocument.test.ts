import { expect, it, onTestFinished, vi } from 'vitest';
import * as Y from 'yjs';
import { commitPlanningChange } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { documentTypes } from '../../../shared/board/collaboration/documentLayout.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { EditDelivery } from './editDelivery.ts';
import { createSharedDocument } from './sharedDocument.ts';
import { createTestDisk } from './testDisk.ts';

it('keeps what a colleague has undone while this window was offline with edits of its own', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const planned = (demolition: number, painting: number) => ({
    ganttTasks: [
      { id: 'demolition', days: demolition },
      { id: 'painting', days: painting },
    ],
  });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const content = toBoardContent({ planning: planned(1, 1) });
  const server = createBoardCollaborationDocument({ boardId: 'house', documentId, content });
  const updates: Uint8Array[] = [];
  const edits: Partial<EditDelivery> = {
    of: () => [],
    isPending: () => updates.length > 0,
    add: (_documentId, update) => void updates.push(update),
  };
  const shared = createSharedDocument({
    boardId: 'house',
    unsent: createTestDisk(),
    edits: edits as EditDelivery,
    scope: () => null,
    onChange() {},
    onBroken() {},
  });
  shared.install(Y.encodeStateAsUpdate(server));
  const { binding } = shared;
  if (!binding) throw new Error('The document is not open.');
  const plan = documentTypes(server).planning;

  commitPlanningChange(binding, planned(1, 2));
  for (const update of updates) Y.applyUpdate(server, update);
  plan.set('ganttTasks', planned(5, 2).ganttTasks);
  shared.take(Y.encodeStateAsUpdate(server));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(binding.snapshot.planning).toEqual(planned(5, 2));
  plan.set('ganttTasks', planned(1, 2).ganttTasks);
  shared.reinstall(Y.encodeStateAsUpdate(server), documentId);
  expect(binding.snapshot.planning).toEqual(planned(1, 2));
});
