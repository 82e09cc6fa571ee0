import { expect, it, vi } from 'vitest';
import { setCurrentAccount } from '../bridge/account.ts';
import { addToast } from '../ui/index.ts';
import { createUnsentEdits, type UnsentEdit } from './live/unsentEdits.ts';
import { showUnsentEditsNotice } from './savingNotices.ts';

vi.mock('../ui/index.ts', () => ({ addToast: vi.fn(), dismissToast: vi.fn() }));
vi.mock('./live/unsentEdits.ts', () => ({ createUnsentEdits: vi.fn() }));

const edit: UnsentEdit = { operationId: 'rug', documentId: 'd', update: new Uint8Array() };

it.each([
  ['reports edits that the server lacks', [{ ...edit, isAcknowledged: true as const }, edit], 1],
  ['says nothing about edits that stayed here after they were sent', [{ ...edit, isAcknowledged: true as const }], 0],
])('%s', async (_, pending, notices) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.mocked(addToast).mockClear();
  vi.mocked(createUnsentEdits).mockReturnValue({ pending: async () => pending } as never);
  await showUnsentEditsNotice({ boardId: 'b', canvasId: 'kitchen' }, 'House');
  expect(addToast).toHaveBeenCalledTimes(notices);
});
