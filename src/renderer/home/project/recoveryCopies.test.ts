/*
 * Checks that saving edits as a new project can be repeated without creating a second one, and
 * what becomes of the documents on its cards. The first test goes through keepAsNewProject twice
 * with the same session, the second calls createRecoveryCopy directly. Images, drafts, navigation
 * and toasts are mocked, while the code that creates the copy and replaces its cards is real.
 */
import { expect, it, vi } from 'vitest';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import type { NewProject } from '../../project/actions/projectLifecycle.ts';
import { openBoards, projectActions, projects } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { keepAsNewProject } from './boardCommands.ts';
import { createRecoveryCopy } from './recoveryCopies.ts';

const { addToast, keepFilesOfOthers, openPage, removeDraft } = vi.hoisted(() => ({
  addToast: vi.fn(),
  removeDraft: vi.fn(async () => {}),
  keepFilesOfOthers: vi.fn(async () => {}),
  openPage: vi.fn(),
}));
vi.mock('../../ui/index.ts', async (readOriginal) => ({ ...(await readOriginal<object>()), addToast }));
vi.mock('../../board/clipboard/clipboardDocuments.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  keepFilesOfOthers,
}));
vi.mock('../../platform/drafts/draftSenders.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  // The only draft on this computer belongs to 'page_plan', and its copy gets the id 'page_copy'.
  listLostDrafts: async () => [
    { documentId: 'page_plan', title: 'Plan', copyTo: async () => ({ id: 'page_copy' }), remove: removeDraft },
  ],
}));
vi.mock('../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => openPage, openPage }));
vi.mock('../../project/commands/changeFailure.ts', () => ({ isRetryable: () => true, showChangeFailure: vi.fn() }));

const boardWith = (boardId: string, body: unknown) =>
  createOpenBoard({ boardId, backEnd: createMemoryBackEnd({ boardId, body }), account: () => ({ userId: null }) });

function listNewProjects() {
  return vi.spyOn(projectActions, 'createProject').mockImplementation(async ({ id = '' }: NewProject) => {
    // The new project must be in the store, because createRecoveryCopy returns an earlier project
    // only while it is listed there. Otherwise the second attempt would create another one.
    projects.store.setState({ projects: [{ id: 'folder', boards: [{ id }] }] as never });
    return id;
  });
}

// The number is how often the local copy is removed in two attempts. If an image fails, the first
// attempt skips the removal and only the second makes it, which gives 1. If the removal itself
// fails, it is tried both times, which gives 2.
it.each([
  ['an image could not be copied', () => keepFilesOfOthers.mockRejectedValueOnce(new Error('timeout')), 1],
  ['the old copy could not be deleted', () => {}, 2],
])('keeps the edits and creates no second project at the next attempt if %s', async (place, fail, removals) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const createProject = listNewProjects();
  createProject.mockClear();
  const removeLocalCopy = vi.spyOn(projectActions, 'removeLocalCopy').mockReset().mockResolvedValue({ removed: true });
  if (removals > 1) removeLocalCopy.mockRejectedValueOnce(new Error('disk'));
  fail();
  // The name of the case serves as the board id. The created projects are remembered by board id
  // and content for as long as the module lives, so a shared id would let the second case find the
  // project of the first.
  const session = {
    boardId: place,
    canvasId: 'canvas',
    board: boardWith(place, {}),
    saving: { getState: () => ({ status: 'deleted-elsewhere' }) },
    projectName: () => 'House',
  } as unknown as BoardSession;
  await keepAsNewProject(session);
  await keepAsNewProject(session);
  expect([createProject.mock.calls.length, removeLocalCopy.mock.calls.length]).toEqual([1, removals]);
  expect(openPage).toHaveBeenLastCalledWith('board', { id: createProject.mock.lastCall?.[0].id });
});

it('brings the documents that are on this computer from a lost project, and reports the missing ones', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  listNewProjects();
  // Documents are copied from this computer only for a deleted project. Those of a project that
  // still exists stay where they are.
  vi.spyOn(projects, 'isDeleted').mockReturnValue(true);
  // Answers for the main process: it has a copy of 'drawing_offer' and refuses the other id.
  const invoke = vi.fn(async (_channel: string, { id }: { id: string }) =>
    id === 'drawing_offer' ? { ok: true, copyId: 'drawing_copy' } : { ok: false, error: 'not_found' },
  );
  globalThis.tarvexbrdBridge = { invoke, flags: {} } as never;
  const card = (type: string, data: Record<string, string>) => ({
    id: JSON.stringify(data),
    type,
    position: { x: 0, y: 0 },
    data,
  });
  const nodes = [
    card('slideDocumentNode', { documentId: 'drawing_offer' }),
    card('slideDocumentNode', { documentId: 'drawing_gone' }),
    card('noteNode', { pageId: 'page_plan' }),
  ];
  // This board plays two parts. Its content is the lost edits, and it is also what openBoards.open
  // returns as the new project's board, so the replaced cards can be read from its store.
  const board = boardWith('new', { nodes });
  vi.spyOn(openBoards, 'open').mockResolvedValue({ ok: true, session: { board } as BoardSession });
  await createRecoveryCopy({ boardId: 'lost', projectName: 'House', content: board.store.getState().content });
  const shown = board.store.getState().content.nodes.map(({ data }) => data.documentId ?? data.pageId);
  // Two of the three documents were copied, one by the main process and one from the draft.
  // 'drawing_gone' keeps its old id, so 3 - 2 = 1 is missing, which causes the warning below.
  expect(shown).toEqual(['drawing_copy', 'drawing_gone', 'page_copy']);
  // The draft is removed once its copy exists.
  expect(removeDraft).toHaveBeenCalledOnce();
  expect(addToast.mock.lastCall?.[0].type).toBe('warning');
});
