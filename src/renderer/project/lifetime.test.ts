import { beforeEach, expect, it, vi } from 'vitest';
import { setCurrentAccount } from '../bridge/account.ts';
import { registerDraftSenders } from '../platform/drafts/draftSenders.ts';
import { openBoards } from './index.ts';
import { leaveAccount } from './lifetime.ts';
import { listUnsentEdits, removeSyncedDocuments, removeUnsentEdits } from './live/unsentEdits.ts';
import { showUnsyncedWorkNotice } from './savingNotices.ts';
import type { BoardSession } from './session/boardSession.ts';

vi.mock('./live/unsentEdits.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  listUnsentEdits: vi.fn(async () => []),
  removeSyncedDocuments: vi.fn(async () => {}),
  removeUnsentEdits: vi.fn(async () => {}),
}));
vi.mock('./saving/localBodies.ts', () => ({
  localBodies: { list: async () => [], remove: async () => {}, removeSynced: async () => {} },
}));
const drafts = vi.hoisted(() => [] as string[][]);
vi.mock('../platform/drafts/draftDatabase.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  listDrafts: async () => drafts,
}));
vi.mock('./savingNotices.ts', () => ({ showUnsyncedWorkNotice: vi.fn(async () => {}) }));

beforeEach(() => {
  vi.clearAllMocks();
  drafts.length = 0;
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });
  setCurrentAccount({ userId: 'u', signedIn: true, sessionIncarnation: 1 });
});

const unsent = { userId: 'u', boardId: 'b', canvasId: 'kitchen', operationId: 'rug' };

it.each([
  ['reports edits of an open shared board', true, [], 1],
  ['reports edits of a closed shared board', false, [unsent], 1],
  ['says nothing if the server has all edits', false, [], 0],
  [
    'says nothing about edits that stayed here after they were sent',
    false,
    [{ ...unsent, isAcknowledged: true as const }],
    0,
  ],
])('signing out %s', async (_, isOpenUnsynced, closed, notices) => {
  const unsyncedEdits = () => (isOpenUnsynced ? { mine: {}, base: null } : null);
  const session = { saveLocally: async () => true, unsyncedEdits } as unknown as BoardSession;
  vi.spyOn(openBoards, 'all').mockReturnValue([session]);
  vi.mocked(listUnsentEdits).mockResolvedValueOnce(closed);
  await leaveAccount({ reason: 'signout' });
  expect(showUnsyncedWorkNotice).toHaveBeenCalledTimes(notices);
});

it.each([
  ['reports edits of pages and sheets', ['u', 'page', 'p'], false, 1],
  ['reports unfinished uploads of documents', ['u', 'waiting-documents', 'kitchen'], false, 1],
  ['reports edits of slides', null, true, 1],
  ['says nothing about the settings of AI tools', ['u', 'ai-tool', 'upscale'], false, 0],
])('signing out %s', async (_, draft, hasUnsyncedEdits, notices) => {
  registerDraftSenders({ page: vi.fn() });
  vi.spyOn(openBoards, 'all').mockReturnValue([]);
  if (draft) drafts.push(draft);
  await leaveAccount({ reason: 'signout', hasUnsyncedEdits });
  expect(showUnsyncedWorkNotice).toHaveBeenCalledTimes(notices);
});

it.each([
  ['signout', []],
  ['account-deleted', [['u']]],
] as const)('leaves no readable shared boards behind after "%s"', async (reason, removed) => {
  vi.spyOn(openBoards, 'all').mockReturnValue([]);
  await leaveAccount({ reason });
  expect(removeSyncedDocuments).toHaveBeenCalledOnce();
  expect(vi.mocked(removeUnsentEdits).mock.calls).toEqual(removed);
});
