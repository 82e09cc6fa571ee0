import { afterEach, describe, expect, it, vi } from 'vitest';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { textBoard } from '../saving/testRow.ts';
import { canvasLists } from '../state/canvasLists.ts';
import { findBoard } from '../state/projectsState.ts';
import { withTeamProjects } from '../teams/withTeamProjects.ts';
import { createTestWindow } from '../testWindow.ts';
import type { ActionParts } from './actionParts.ts';
import { createCanvases } from './canvases.ts';
import { createFolders } from './folders.ts';
import { createLocalCopies } from './localCopies.ts';
import { createProjectLifecycle } from './projectLifecycle.ts';
import { createRowChanges } from './rowChanges.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function setUp() {
  const window = createTestWindow([
    { id: 'p', name: 'P', boards: [{ id: 'b', name: 'B', revision: 4, bodyLoaded: false }] },
    { id: 'q', name: 'Q', boards: [] },
  ]);
  await window.sync.syncSupabaseProjects();
  const parts: ActionParts = {
    projects: window.projects,
    rows: window.rows,
    localBodies: window.localBodies,
    openBoards: { get: () => null, close: async () => {}, unsynced: async () => [] } as never,
    invoke: window.invoke as unknown as InvokeMain,
    sync: window.sync.syncSupabaseProjects,
    changing: (change) => change(),
  };
  const boardNow = () => findBoard(window.projects.store.getState().projects, 'b');
  return { ...window, parts, boardNow };
}

describe('a change of a row', () => {
  it('updates the revision of the open content', async () => {
    const { parts, answers, rows, boardNow } = await setUp();
    const base = rows.trackRevision('b', 4);
    answers['project:update-board-metadata'] = ({ expectedRevision }: { expectedRevision: number }) => ({
      success: true,
      revision: expectedRevision + 1,
    });
    await createRowChanges(parts).starProject('b', true);
    expect([boardNow()?.board.starred, boardNow()?.board.revision, base.revision]).toEqual([true, 5, 5]);
  });

  it('succeeds although another computer has written the row', async () => {
    const { parts, answers, rows, boardNow } = await setUp();
    const base = rows.trackRevision('b', 4);
    answers['project:update-board-metadata'] = ({ expectedRevision }: { expectedRevision: number }) =>
      expectedRevision === 9
        ? { success: true, revision: 10 }
        : { success: false, error: 'board_save_stale', serverRevision: 9 };
    await createRowChanges(parts).renameProject('b', ' New ');
    expect([boardNow()?.board.name, rows.revisionOf('b'), base.revision]).toEqual(['New', 10, 4]);
  });

  it.each([
    [{ success: false, error: 'offline' }, 'offline'],
    [{ success: true, source: 'sqlite-fallback', revision: 5 }, 'project_not_saved_online'],
  ])('is reverted after %o', async (answer, code) => {
    const { parts, answers, boardNow } = await setUp();
    answers['project:update-board-metadata'] = () => answer;
    await expect(createRowChanges(parts).renameProject('b', 'New')).rejects.toThrow(code);
    expect(boardNow()?.board.name).toBe('B');
  });

  it('shows the name on the server again if two changes of it fail', async () => {
    const { parts, answers, boardNow } = await setUp();
    answers['project:update-board-metadata'] = () => ({ success: false, error: 'offline' });
    const { renameProject } = createRowChanges(parts);
    await Promise.allSettled([renameProject('b', 'First'), renameProject('b', 'Second')]);
    expect(boardNow()?.board.name).toBe('B');
  });

  it('stays visible if an earlier list arrives meanwhile', async () => {
    const { parts, projects, answers, boardNow } = await setUp();
    const earlier = projects.store.getState().projects;
    answers['project:update-board-metadata'] = () => {
      projects.commitProjects(earlier);
      return { success: true, revision: 5 };
    };
    await createRowChanges(parts).starProject('b', true);
    expect(boardNow()?.board.starred).toBe(true);
  });

  it('moves the project into another folder', async () => {
    const { parts, answers, boardNow } = await setUp();
    answers['project:update-board-metadata'] = () => ({ success: true, revision: 5 });
    await createRowChanges(parts).moveProject('b', 'q');
    expect(boardNow()).toMatchObject({ project: { id: 'q' }, board: { projectId: 'q', revision: 5 } });
  });

  it('refuses to move a project whose open board cannot be saved', async () => {
    const { parts, boardNow } = await setUp();
    vi.useFakeTimers();
    const saving = { getState: () => ({ status: 'waiting' }) };
    const openBoards = { get: () => ({ saving, saveNow: () => new Promise(() => {}) }) } as never;
    const moved = expect(createRowChanges({ ...parts, openBoards }).moveProject('b', 'q')).rejects.toThrow(
      'board_move_body_not_saved',
    );
    await vi.advanceTimersByTimeAsync(5_000);
    await moved;
    expect(boardNow()?.project.id).toBe('p');
  });
});

it.each([
  ['createBoard', 'project:create-board-canvas', 4],
  ['renameBoard', 'project:rename-board-canvas', 4],
  ['orderBoards', 'project:reorder-board-canvases', 4],
  ['restoreBoard', 'project:restore-board-canvas', 4],
  ['trashBoard', 'project:trash-board-canvas', 5],
] as const)('%s does not count a save by another computer as its own revision', async (action, channel, standsOn) => {
  const { parts, answers, rows } = await setUp();
  const base = rows.trackRevision('b', 4);
  answers[channel] = () => ({ success: true, revision: 5, canvases: [] });
  await createCanvases(parts)[action]('b', 'c' as never, 'Hall');
  expect([base.revision, rows.revisionOf('b')]).toEqual([standsOn, 5]);
});

it('deletes a board although another computer has saved meanwhile, because it can be restored', async () => {
  const { parts, answers, rows } = await setUp();
  rows.noteRevision('b', 4);
  const expected: unknown[] = [];
  answers['project:trash-board-canvas'] = ({ expectedRevision }: { expectedRevision: number }) => {
    expected.push(expectedRevision);
    if (expectedRevision === 6) return { success: true, revision: 7, canvases: [] };
    return { success: false, error: 'board_canvas_stale', revision: 6, canvases: [] };
  };
  await createCanvases(parts).trashBoard('b', 'c');
  expect(expected).toEqual([4, 6]);
});

it('updates the list of boards when the server refuses a change because the list is outdated', async () => {
  const { parts, answers } = await setUp();
  const canvases = [{ id: 'cv_new', name: 'Hall', position: 0, backupOfCanvasId: null }];
  answers['project:reorder-board-canvases'] = () => ({
    success: false,
    error: 'board_canvas_order_stale',
    revision: 4,
    canvases,
  });
  await expect(createCanvases(parts).orderBoards('b', ['cv_old'])).rejects.toThrow('board_canvas_order_stale');
  expect(canvasLists.getState().b).toEqual(canvases);
});

it('saves the content of a project again if the server has lost its folder as well', async () => {
  const { parts, answers, server, sync, localBodies, projects } = await setUp();
  const copy = { userId: 'u', boardId: 'b', canvasId: 'b', name: 'B', projectId: 'p', revision: 4, keptAt: 1 };
  await localBodies.save({ ...copy, lifecycleVersion: 0, ancestors: [], unsaved: false }, textBoard('mine'));
  server.folders = [];
  await sync.syncSupabaseProjects();
  answers['project:create-catalog'] = ({ projectId, name }: { projectId: string; name: string }) => ({
    success: true,
    catalog: { projectId, name, isDefault: true },
  });
  answers['board:create'] = () => ({ success: true, revision: 0 });
  const life = createProjectLifecycle(parts, { ...createFolders(parts), ...createLocalCopies(parts) });
  const id = await life.createProject({ name: 'Mine', folderId: 'p', content: textBoard('mine') });
  expect(findBoard(projects.store.getState().projects, id)?.project).toMatchObject({ name: '__default__' });
});

it('copies the images of a recovery copy from the copied board, whatever tab is open', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const { parts, answers } = await setUp();
  const sources: string[] = [];
  answers['asset:materialize-shared-to-board'] = ({ sourceBoardId }: { sourceBoardId: string }) => {
    sources.push(sourceBoardId);
    return { assets: [{ assetId: 'sofa', assetObjectId: 'object' }] };
  };
  answers['board:create'] = () => ({ success: true, revision: 0 });
  const life = createProjectLifecycle(parts, { ...createFolders(parts), ...createLocalCopies(parts) });
  const nodes = [{ id: 'n', type: 'referenceNode', position: { x: 0, y: 0 }, data: { assetId: 'sofa' } }] as never;
  const content = { ...textBoard('mine'), nodes };
  await life.createProject({ name: 'Copy', folderId: 'q', content, copiedFrom: 'deleted' });
  expect(sources).toEqual(['deleted']);
});

it('marks unsent edits of a deleted project until it is restored', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const { parts, answers, localBodies } = await setUp();
  const copy = { userId: 'u', boardId: 'b', name: 'B', projectId: 'p', revision: 4, lifecycleVersion: 0, keptAt: 1 };
  for (const [canvasId, isTrashed] of [
    ['b', false],
    ['cv_deleted', true],
  ] as const) {
    await localBodies.save({ ...copy, canvasId, ancestors: [], unsaved: true, isTrashed }, textBoard('mine'));
  }
  answers['project:delete-board'] = () => ({ success: true });
  answers['personal-board-trash:restore'] = () => ({ success: true });
  const life = createProjectLifecycle(parts, { ...createFolders(parts), ...createLocalCopies(parts) });
  const marks = async () => (await localBodies.list('u')).map(({ isTrashed }) => Boolean(isTrashed));
  await life.trashProject('b');
  expect(await marks()).toEqual([true, true]);
  await life.restoreProject({ boardId: 'b', lifecycleVersion: 1 });
  expect(await marks()).toEqual([false, true]);
});

it('deletes a project or board only after it was copied', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const { parts, answers } = await setUp();
  const { promise: saved, resolve } = Promise.withResolvers<boolean>();
  const openBoards = { ...parts.openBoards, saveProject: () => saved };
  const requests: string[] = [];
  const changes = [
    'project:duplicate',
    'project:copy-board-canvas',
    'project:trash-board-canvas',
    'project:delete-board',
  ] as const;
  for (const channel of changes) {
    answers[channel] = () => {
      requests.push(channel);
      return { success: true, revision: 5, canvases: [] };
    };
  }
  const copying = { ...parts, openBoards };
  const life = createProjectLifecycle(copying, { ...createFolders(copying), ...createLocalCopies(copying) });
  const canvases = createCanvases(copying);
  const copy = { boardId: 'b', canvasId: 'c', targetBoardId: 'b', name: 'C', copySuffix: ' copy', newCanvasId: 'd' };
  const done = [
    life.copyProject('b', 'B copy', 'r'),
    canvases.copyBoard(copy),
    canvases.trashBoard('b', 'c'),
    life.trashProject('b'),
  ];
  resolve(true);
  await Promise.all(done);
  expect(requests.slice(0, 2)).toEqual(changes.slice(0, 2));
  expect(requests.toSorted()).toEqual(changes.toSorted());
});

it.each([
  ['reports a copy whose answer was lost once as complete', 1, [true]],
  ['says that a copy can lack the latest edits if only a later attempt could confirm it', 3, ['fetch failed', false]],
])('%s', async (_, lostAnswers, outcomes) => {
  const { parts, answers } = await setUp();
  const openBoards = { ...parts.openBoards, saveProject: async () => true };
  const { copyProject } = createProjectLifecycle({ ...parts, openBoards } as never, {} as never);
  const copies: unknown[] = [];
  answers['project:duplicate'] = ({ newBoardId }: { newBoardId: string }) => {
    const replay = copies.includes(newBoardId);
    return copies.push(newBoardId) > lostAnswers
      ? { success: true, replay }
      : { success: false, error: 'fetch failed' };
  };
  vi.useFakeTimers();
  const id = crypto.randomUUID();
  for (const outcome of outcomes) {
    const copied = copyProject('b', 'Copy', id).then(({ isWhole }) => isWhole, messageOf);
    await vi.runAllTimersAsync();
    expect(await copied).toBe(outcome);
  }
  expect(new Set(copies).size).toBe(1);
});

it('detects that a creation succeeded although the answer was lost', async () => {
  const { parts, answers, projects } = await setUp();
  answers['board:create'] = () => {
    throw new Error('lost');
  };
  answers['project:get-board-detail'] = ({ boardId }: { boardId: string }) => ({ id: boardId, revision: 0, nodes: [] });
  const life = createProjectLifecycle(parts, { ...createFolders(parts), ...createLocalCopies(parts) });
  const id = await life.createProject({ name: 'New', folderId: 'q', open: true });
  expect(findBoard(projects.store.getState().projects, id)?.project.id).toBe('q');
  expect(projects.store.getState().currentBoardId).toBe(id);

  answers['project:get-board-detail'] = () => null;
  await expect(life.createProject({ name: 'Other', folderId: 'q' })).rejects.toThrow('project_change_failed');
});

it('creates the general folder for the projects of a deleted folder, instead of using another folder', async () => {
  const { parts, answers, invoke } = await setUp();
  const created: string[] = [];
  answers['project:create-catalog'] = ({ projectId, name }: { projectId: string; name: string }) => {
    created.push(projectId);
    return { success: true, catalog: { projectId, name, isDefault: true } };
  };
  answers['project:delete'] = () => ({ success: true });
  await createFolders(parts).deleteFolder('q');
  const [targetProjectId] = created;
  expect(invoke).toHaveBeenCalledWith('project:delete', { expectedUserId: 'u', projectId: 'q', targetProjectId });
  expect(targetProjectId).toBeDefined();
});

it('sends two names of a folder one after the other', async () => {
  const { parts, projects, answers } = await setUp();
  const received: string[] = [];
  answers['project:update-project-metadata'] = async ({ name }: { name: string }) => {
    // The first request takes longer than the second one.
    if (name === 'First') await new Promise((resolve) => setTimeout(resolve, 5));
    received.push(name);
    return { success: true };
  };
  const { renameFolder } = withTeamProjects(projects, createFolders(parts) as never, {} as never);
  await Promise.all([renameFolder('q', 'First'), renameFolder('q', 'Second')]);
  expect(received).toEqual(['First', 'Second']);
  expect(projects.store.getState().projects.find(({ id }) => id === 'q')?.name).toBe('Second');
});

it('deletes unsent slides and images together with their project, but no others', async () => {
  const { parts, answers } = await setUp();
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const removed: unknown[] = [];
  answers['drawing-document:list-unsent'] = () => ({
    ok: true,
    documents: [
      { id: 'slides_b', boardId: 'b', documentSpace: { kind: 'personal' } },
      { id: 'slides_c', boardId: 'c', documentSpace: { kind: 'personal' } },
    ],
  });
  answers['image-editor-draft:list'] = () => ({
    ok: true,
    drafts: [
      { docId: 'new', boardId: null },
      { docId: 'image_b', boardId: 'b' },
    ],
  });
  answers['drawing-document:remove-unsent'] = ({ id }: { id: string }) => removed.push(id);
  answers['image-editor-draft:discard'] = ({ docId }: { docId: string }) => removed.push(docId);
  await createLocalCopies(parts, async () => {}).dropKept(['b']);
  expect(removed).toEqual(['slides_b', 'image_b']);
});

it('does not report an emptied trash as a failure if the local copies could not be deleted', async () => {
  const { parts } = await setUp();
  const localBodies = { ...parts.localBodies, list: () => Promise.reject(new Error('disk error')) };
  await expect(createLocalCopies({ ...parts, localBodies }).dropKept(['b'])).resolves.toBeUndefined();
});
