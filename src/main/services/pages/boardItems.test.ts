import { expect, test, vi } from 'vitest';
import { copyItem } from './boardItems.ts';
import { copyCardDocuments } from './cardDocuments.ts';

const steps: string[] = [];

vi.mock('../office/officeFileSession.ts', () => ({
  uploadOfficeSaves: async (fileIds?: string[]) => steps.push(`upload ${fileIds ?? 'all'}`),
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
    },
  }),
}));

test('uploads the saves of office files before the server copies pages that link to them', async () => {
  await copyItem({ kind: 'page', itemId: 'page', targetBoardId: 'other' });
  const boards = { sourceBoardId: 'own', targetBoardId: 'other' };
  await copyCardDocuments({ ...boards, expectedUserId: 'mina', documentIds: ['page'], cutDocumentIds: [], key: 'key' });
  expect(steps).toEqual(['upload all', 'rpc_board_item_copy', 'upload all', 'rpc_board_documents_copy']);
});
