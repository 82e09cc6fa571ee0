// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { PAGE_REVISION_CONFLICT_CODE } from '../../shared/pages/pageSaveConflict.ts';
import { UNTITLED } from '../../shared/records/untitled.ts';
import { createUnsyncedBoards } from '../project/session/unsyncedBoards.ts';
import { addToast, dismissToast } from '../ui/index.ts';
import { leavePage } from './pages/pageCommands.ts';
import { pages } from './pages/state/index.ts';
import { showConflicts, useUnsentDrafts } from './useUnsentDrafts.ts';

let answer: unknown;
let selectedPageId: string | null = 'left';
vi.mock('../bridge/index.ts', async (original) => ({
  ...(await original<typeof import('../bridge/index.ts')>()),
  invokeMain: async (channel: string) =>
    channel === 'office-files:unsynced-edits' ? { success: true, edits: [] } : answer,
}));
vi.mock('../platform/drafts/draftDatabase.ts', async (original) => ({
  ...(await original<typeof import('../platform/drafts/draftDatabase.ts')>()),
  listDrafts: async () => [['user', 'page', 'p']],
}));
vi.mock('./pages/state/index.ts', () => ({
  pages: {
    detail: {
      sendDraft: async () => false,
      hasDraftConflict: () => false,
      async closePage() {
        selectedPageId = null;
        return { success: false, error: PAGE_REVISION_CONFLICT_CODE };
      },
    },
    store: { getState: () => ({ activeBoardId: 'b', selectedPageId, pagesByBoard: {} }) },
  },
}));

vi.mock('../ui/index.ts', () => ({ addToast: vi.fn(), dismissToast: vi.fn() }));

type Options = Parameters<typeof createUnsyncedBoards>[0];

test.each([
  { page: 'belongs to the project', isSent: false, read: { success: true, page: { boardId: 'b' } } },
  { page: 'belongs to another project', isSent: true, read: { success: true, page: { boardId: 'other' } } },
  { page: 'was deleted', isSent: true, read: { success: true, page: null } },
  { page: 'can’t be looked up', isSent: false, read: { success: false, error: 'network_unavailable' } },
])('reports whether a project was sent completely if an unsent page $page', async ({ read, isSent }) => {
  answer = read;
  const options: Partial<Options> = {
    localBodies: { list: async () => [] } as Partial<Options['localBodies']> as Options['localBodies'],
    sessionOf: () => undefined,
    isShared: () => false,
  };
  expect(await createUnsyncedBoards(options as Options).saveProject('b')).toBe(isSent);
});

test('reports a conflict of a closed document once, until its changes are sent or discarded', async () => {
  const draft = { kind: 'page', documentId: 'p', readProjectId: async () => 'b', readTitle: async () => 'Materials' };
  for (const hasConflict of [false, true, true, false]) await showConflicts([{ ...draft, hasConflict }]);
  expect(vi.mocked(addToast).mock.calls).toMatchObject([[{ title: 'Materials', duration: 0 }]]);
  expect(dismissToast).not.toHaveBeenCalled();
  await showConflicts([]);
  expect(dismissToast).toHaveBeenCalledTimes(1);
});

test('reports no conflict of a sheet that is open, but reports it after the user has left', async () => {
  vi.mocked(addToast).mockClear();
  const draft = { kind: 'sheet', documentId: 'open', readProjectId: async () => 'b', readTitle: async () => UNTITLED };
  location.hash = '#/sheets?id=b&sheet=open';
  await showConflicts([{ ...draft, hasConflict: true }]);
  expect(addToast).not.toHaveBeenCalled();
  location.hash = '#/home';
  await showConflicts([{ ...draft, hasConflict: true }]);
  // The stored name is English in all languages.
  expect(addToast).toHaveBeenCalledExactlyOnceWith(expect.not.objectContaining({ title: UNTITLED }));
});

test('lets the user open a page again that was left with a conflict, and reports it once', async () => {
  vi.mocked(addToast).mockClear();
  await leavePage();
  const draft = { kind: 'page', documentId: 'left', readProjectId: async () => 'b', readTitle: async () => '' };
  await showConflicts([{ ...draft, hasConflict: true }]);
  expect(vi.mocked(addToast).mock.calls).toMatchObject([[{ actions: [{ onClick: expect.any(Function) }] }]]);
});

function AccountWindow() {
  useUnsentDrafts('user');
  return null;
}

test('removes the notice of a conflict when the user opens the document in another way', async () => {
  const root = createRoot(document.createElement('div'));
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  await act(async () => root.render(createElement(AccountWindow)));
  const draft = { kind: 'sheet', documentId: 's', readProjectId: async () => 'b', readTitle: async () => 'Budget' };
  await showConflicts([{ ...draft, hasConflict: true }]);
  vi.mocked(dismissToast).mockClear();
  location.hash = '#/sheets?id=b&sheet=s';
  await vi.waitFor(() => expect(dismissToast).toHaveBeenCalledTimes(1));
  await act(async () => root.unmount());
});

test('sends the changes of an earlier session as soon as the window opens', async () => {
  const sendDraft = vi.spyOn(pages.detail, 'sendDraft');
  const root = createRoot(document.createElement('div'));
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  await act(async () => root.render(createElement(AccountWindow)));
  await vi.waitFor(() => expect(sendDraft).toHaveBeenCalledWith('p'));
  await act(async () => root.unmount());
});
