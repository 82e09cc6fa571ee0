/*
 * Runs both copy functions against fakes for uploads, drawings, sign-in and the server, and checks
 * what is sent, in which order, and what is refused. The fakes for uploads, server calls and
 * forgotten slide lists add their words to one shared `steps` array, which no hook clears. The
 * first test therefore needs it to be empty, and the last one empties it itself.
 */
import { expect, test, vi } from 'vitest';
import { copyItem } from './boardItems.ts';
import { copyCardDocuments } from './cardDocuments.ts';

const LINK = { type: 'officeFileLink', props: { fileId: 'office_linked' } };

const steps: string[] = [];

vi.mock('../office/officeFileSession.ts', () => ({
  // `push` returns the new length, which is at least 1, so `sendChanges` takes each of these
  // uploads as a success.
  uploadOfficeSaves: async (fileIds?: string[]) => steps.push(`upload ${fileIds ?? 'all'}`),
}));
/**
 * Vitest moves `vi.mock` calls to the top, and the factory below reads this mock as soon as it
 * runs, so the mock must be hoisted too. `steps` is read only when a fake is called.
 */
const unsynced = vi.hoisted(() => vi.fn(async (): Promise<object[]> => []));
vi.mock('../office/workingCopies.ts', () => ({ findUnsyncedCopies: unsynced }));
vi.mock('../drawing/drawingDocuments.ts', () => ({
  drawingDocuments: async () => ({ copyDocument: async () => ({ ok: true, item: { id: 'copy', boardId: 'other' } }) }),
  sendSlideChanges: async () => {},
  forgetSlideLists: async (boardId: string) => steps.push(`forget the slides of ${boardId}`),
}));
vi.mock('../../supabase/auth/authSessionProvider.ts', () => ({
  authSessionProvider: { captureAccountScope: () => ({ userId: 'mina' }), isAccountScopeCurrent: () => true },
}));
vi.mock('../../supabase/userDataClient.ts', () => ({
  getUserScopedDataContext: async () => ({
    client: {
      rpc: async (name: string) => {
        steps.push(name);
        return { data: { success: true, newIds: {} }, error: null };
      },
      from: () => ({
        // Whatever ids the query names, it finds one page that links to `office_linked`.
        select: () => ({ in: () => ({ neq: async () => ({ data: [{ content: [LINK] }], error: null }) }) }),
      }),
    },
  }),
}));

test('uploads the saves of office files before the server copies pages that link to them', async () => {
  await copyItem({ kind: 'page', itemId: 'page', targetBoardId: 'other' });
  const boards = { sourceBoardId: 'own', targetBoardId: 'other' };
  await copyCardDocuments({ ...boards, expectedUserId: 'mina', documentIds: ['page'], key: 'key' });
  expect(steps).toEqual(['upload all', 'rpc_board_item_copy', 'upload page', 'upload all', 'rpc_board_documents_copy']);
});

test('copies no older version of an office file that a page links to', async () => {
  const boards = { sourceBoardId: 'own', targetBoardId: 'other', expectedUserId: 'mina' };
  for (const [fileId, answer] of [
    ['office_other', { success: true }],
    ['office_linked', { success: false, error: 'item_copy_unsent' }],
  ]) {
    // `office_other` isn't in the page's content, so the copy goes ahead. `office_linked` is, so
    // both functions refuse.
    unsynced.mockResolvedValue([{ fileId }]);
    expect(await copyItem({ kind: 'page', itemId: 'page_1', targetBoardId: 'other' })).toMatchObject(answer as object);
    const cards = { ...boards, documentIds: ['page_1'], key: 'key' };
    expect(await copyCardDocuments(cards)).toMatchObject(answer as object);
  }
  unsynced.mockResolvedValue([]);
});

test('lists copied slides in their new project at once', async () => {
  steps.length = 0;
  await copyItem({ kind: 'slides', itemId: 'drawing_a', targetBoardId: 'other' });
  expect(steps).toEqual(['forget the slides of other']);
  const boards = { sourceBoardId: 'own', targetBoardId: 'other', expectedUserId: 'mina' };
  await copyCardDocuments({ ...boards, documentIds: ['drawing_a'], key: 'key' });
  // Only the end is compared, because the uploads before it add steps too.
  expect(steps.slice(-2)).toEqual(['rpc_board_documents_copy', 'forget the slides of other']);
});
