/*
 * Checks how open boards behave when local copies, the server's row and a shared document
 * disagree: offline, after a conflict, when sharing starts or ends, and when a board is closed,
 * copied or deleted. Tests build a window with two locally edited boards, set what the main
 * process answers per channel, act through `openBoards`, then read the session's content, the
 * local copies or the callbacks. An answer has to be set before the call that asks for it, and
 * `setMode` or `patchBoard` changes the list of projects, after which `followSharing` or another
 * opening makes the board follow.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import * as Y from 'yjs';
import { pause } from '../../../shared/async/pause.ts';
import {
  TEAM_BOARD_ACCESS_MODE,
  TEAM_EXTERNAL_BOARD_ACCESS_MODE,
} from '../../../shared/board/access/boardAccessMode.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import { primaryBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { node } from '../../../shared/board/testBoards.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { createCanvases } from '../actions/canvases.ts';
import { createLocalCopies } from '../actions/localCopies.ts';
import { createProjectLifecycle } from '../actions/projectLifecycle.ts';
import { openLiveStorage } from '../live/liveStorage.ts';
import { createTestDisk } from '../live/testDisk.ts';
import { createBoardRows } from '../saving/boardRows.ts';
import { fingerprintOf } from '../saving/bodyFingerprints.ts';
import { saveBody } from '../saving/bodySave.ts';
import type { LocalBody } from '../saving/localBodies.ts';
import { createTestLocalBodies, labelsOf, textBoard } from '../saving/testRow.ts';
import { canvasLists, isDeletedCanvas, noteCanvases } from '../state/canvasLists.ts';
import { findBoard } from '../state/projectsState.ts';
import { createTestWindow } from '../testWindow.ts';
import { type BoardStorage, createRowStorage } from './boardSession.ts';
import { createOpenBoards } from './openBoards.ts';

// Vitest hoists this above the imports, so the code under test gets the mock too. It returns
// undefined until a test gives it a result, so a test that connects to a shared board has to set
// one first.
vi.mock('../live/liveStorage.ts', () => ({ openLiveStorage: vi.fn() }));
// With `spy`, the real `saveBody` still runs. A test can replace the outcome of a single call and
// leave the others as they are.
vi.mock('../saving/bodySave.ts', { spy: true });

beforeEach(() => {
  // The store belongs to its module and outlives a test. The second argument replaces the whole
  // state; merging an empty object would leave the lists of the previous test in place.
  canvasLists.setState({}, true);
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
});
afterEach(() => {
  // Done here rather than at the end of the tests, so that a failed expectation does not leave
  // fake timers to the next test.
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A project with two boards that were edited here, the second one last. */
async function setUp() {
  const window = createTestWindow([{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'House', revision: 4 }] }]);
  await window.sync.syncSupabaseProjects();
  const copy = { userId: 'u', boardId: 'b', name: 'House', projectId: 'p', revision: 4, lifecycleVersion: 0 };
  // The index becomes `keptAt`: Kitchen gets 0 and Bath gets 1, so Bath is the most recent copy.
  // Several tests rely on this when they open the project without naming a board.
  for (const [keptAt, canvasName] of ['Kitchen', 'Bath'].entries()) {
    const board = { ...copy, canvasId: canvasName, canvasName, ancestors: [], unsaved: true, keptAt };
    await window.localBodies.save(board, textBoard(canvasName));
  }
  // Kept apart so that tests can build other actions, such as copying or deleting, on the same
  // stores and the same local copies as `openBoards`.
  const parts = {
    projects: window.projects,
    rows: window.rows,
    localBodies: window.localBodies,
    invoke: window.invoke as unknown as InvokeMain,
  };
  const unsent = createTestDisk();
  const told = { onUnsynced: vi.fn(), onConflict: vi.fn(), onSaved: vi.fn() };
  // The server's side is reduced to fixed replies: the client finds nothing, and the registry and
  // the freeze hand out objects that can just be closed or released. What a test wants the server
  // to say goes through `answers` instead.
  const openBoards = createOpenBoards({
    ...parts,
    ...told,
    client: { rpc: async () => ({ data: { status: 'not_found' }, error: null }) },
    registry: { open: () => ({ close() {} }) as never },
    freeze: { freezeExactBoardSession: () => ({ release() {} }) as never, registerForcePreserve: vi.fn() },
    readListAgain: () => {},
    // The same disk is returned whatever is asked for, so a test can stage unsent updates on
    // `unsent` before the board opens and look at what is left afterwards.
    unsentOf: () => unsent,
  });
  // Its timers would go on saving in the next test.
  onTestFinished(() => openBoards.drop('b'));
  return { ...window, ...told, parts, openBoards, unsent };
}

it('lists the local copies offline and opens the most recent one', async () => {
  const { openBoards, answers } = await setUp();
  vi.useFakeTimers();
  // This answer never settles, so reading can end only by giving up on the server. Advancing the
  // clock by two seconds has to be enough for that, here and again for the opening below.
  answers['project:get-board-detail'] = () => new Promise(() => {});
  const read = openBoards.readCanvases('b');
  await vi.advanceTimersByTimeAsync(2_000);
  expect(await read).toBe(true);
  // The order follows `keptAt`, latest first: Bath with 1, then Kitchen with 0.
  expect(canvasLists.getState().b?.map(({ name }) => name)).toEqual(['Bath', 'Kitchen']);
  // Otherwise, unsent edits of boards without a copy would be offered for discarding.
  expect(isDeletedCanvas({ boardId: 'b', canvasId: 'Hall' })).toBe(false);
  // No board is named, so the choice falls on the most recent copy, Bath. The server is still
  // silent, which means that the name House has to be known here already.
  const opening = openBoards.open('b');
  await vi.advanceTimersByTimeAsync(2_000);
  const opened = await opening;
  expect(opened.ok && [opened.session.canvasId, opened.session.projectName()]).toEqual(['Bath', 'House']);
});

it('keeps a new board in the list if an earlier read is answered late', async () => {
  const { openBoards, answers } = await setUp();
  const entry = (id: string, position: number) => ({ id, name: id, position, backupOfCanvasId: null });
  const read = Promise.withResolvers<object>();
  answers['project:get-board-detail'] = () => read.promise;
  const reading = openBoards.readCanvases('b');
  // The new board is noted while the read is still waiting. The answer below was made without it
  // and lists Kitchen alone; taking that answer as the whole truth would remove the new board from
  // the list.
  noteCanvases('b', [entry('Kitchen', 0), entry('New', 1)]);
  read.resolve({ id: 'b', name: 'House', revision: 4, canvases: [entry('Kitchen', 0)], ...textBoard('sofa') });
  await reading;
  expect(canvasLists.getState().b?.map(({ id }) => id)).toEqual(['Kitchen', 'New']);
});

it('keeps the time of this opening, which the server does not store for projects of others', async () => {
  const { openBoards, answers, projects } = await setUp();
  // The answer to the opening carries `lastOpenedAt: null`. Copying that field into the project
  // unchecked would erase the time set here.
  projects.patchBoard({ id: 'b', lastOpenedAt: '2030-01-01' });
  const board = { id: 'b', name: 'House', revision: 4, lastOpenedAt: null, ...textBoard('sofa') };
  answers['project:get-board-detail'] = () => board;
  await openBoards.open('b', primaryBoardCanvasId('b'));
  expect(findBoard(projects.store.getState().projects, 'b')?.board.lastOpenedAt).toBe('2030-01-01');
});

it('shows the server content if the response arrives while the board is opening', async () => {
  const { openBoards, answers, localBodies } = await setUp();
  const canvasId = primaryBoardCanvasId('b');
  const [copy] = await localBodies.list('u');
  // Stored under the id of the first board and marked as having no unsaved edits, so nothing in
  // this copy has to be protected from the server's revision 5.
  if (copy) await localBodies.save({ ...copy, canvasId, unsaved: false }, textBoard('Older'));
  const newer = { id: 'b', name: 'House', revision: 5, canvasId, ...textBoard('Newer') };
  answers['project:get-board-detail'] = () => pause(2_500).then(() => newer);
  const { read } = localBodies;
  // The original `read` is taken out first, because the replacement would otherwise call itself.
  // The local copy arrives after 1,000 ms and the server's answer after 2,500 ms, so the older
  // content is at hand first and must still give way to the newer one.
  localBodies.read = (key) => pause(1_000).then(() => read(key));
  vi.useFakeTimers();
  const opening = openBoards.open('b', canvasId);
  await vi.advanceTimersByTimeAsync(10_000);
  const opened = await opening;
  expect(opened.ok && labelsOf(opened.session.board.store.getState().content)).toEqual(['Newer']);
});

it('shows the edits of another computer when the user returns to an open board', async () => {
  const { openBoards, answers } = await setUp();
  const canvasId = primaryBoardCanvasId('b');
  const row = { id: 'b', name: 'House', canvasId };
  answers['project:get-board-detail'] = () => ({ ...row, revision: 4, ...textBoard('Older') });
  await openBoards.open('b', canvasId);
  answers['project:get-board-detail'] = () => ({ ...row, revision: 5, ...textBoard('Newer') });
  // The board is open already, so this call returns to the existing session. The newer row may
  // arrive after the call has resolved, which is why the content is awaited below instead of being
  // read at once.
  await openBoards.open('b', canvasId);
  const shown = () => openBoards.get('b')?.board.store.getState().content ?? textBoard();
  await vi.waitFor(() => expect(labelsOf(shown())).toEqual(['Newer']));
});

it.each([
  ['the last open board of a project', false, 'Bath'],
  ['another board if the last one was deleted here with unsynced edits', true, 'Kitchen'],
])('opens %s', async (_, isTrashed, canvasId) => {
  const { openBoards, invoke, localBodies } = await setUp();
  const bath = (await localBodies.list('u')).find((copy) => copy.canvasId === 'Bath');
  // Bath has the higher `keptAt` and would win. Once its copy is marked as trashed, the choice has
  // to pass to Kitchen even though Bath still has unsynced edits.
  if (bath) await localBodies.update({ ...bath, isTrashed });
  await openBoards.open('b');
  const question = expect.objectContaining({ boardId: 'b', canvasId });
  // The question to the server shows which board was chosen, whatever the answer to it is.
  expect(invoke).toHaveBeenCalledWith('project:get-board-detail', question);
});

it.each([
  ['keeps the thumbnail', 'cv_bathroom', 'a'],
  ['updates the thumbnail', primaryBoardCanvasId('b'), 'c'],
])('%s of a project after its board %s was open', async (_, canvasId, expected) => {
  const { openBoards, answers, projects, server, sync } = await setUp();
  // The project is listed with the thumbnail of 64 times "a", while the opened board holds an
  // image with the asset of 64 times "c". Only the first board may replace the project's
  // thumbnail, so opening `cv_bathroom` has to leave "a" in place.
  const [listed, shown] = ['a'.repeat(64), 'c'.repeat(64)];
  const row = { id: 'b', name: 'House', revision: 4, bodyLoaded: false, catalogThumbnailAssetId: listed };
  server.folders = [{ id: 'p', name: 'P', boards: [row] }];
  await sync.syncSupabaseProjects();
  const nodes = [{ ...node('image'), type: 'mediaNode', data: { assetId: shown } }];
  const canvases = [primaryBoardCanvasId('b'), 'cv_bathroom'].map((id, position) => ({ id, name: id, position }));
  answers['project:get-board-detail'] = () => ({ id: 'b', name: 'House', revision: 4, canvasId, canvases, nodes });
  await openBoards.open('b', canvasId);
  // The thumbnail is read after the session has gone, so the result has to be in the list of
  // projects and not just in the open board.
  openBoards.drop('b');
  const { board } = findBoard(projects.store.getState().projects, 'b') ?? {};
  expect(board?.catalogThumbnailAssetId).toBe(expected.repeat(64));
});

it('sends unsynced edits after another board of the project was opened', async () => {
  const { openBoards, onUnsynced } = await setUp();
  await openBoards.open('b', 'Bath');
  expect(onUnsynced).not.toHaveBeenCalled();
  // Kitchen takes the place of Bath, whose edits are still unsynced. From then on no open session
  // sends them, so the callback has to be told, and just once.
  await openBoards.open('b', 'Kitchen');
  expect(onUnsynced).toHaveBeenCalledOnce();
});

it.each([
  ['shows unsynced edits of the schedule on the other boards of the project', 'demolition', true],
  ['lets the user choose if another computer has changed the same task', 'painting', false],
])('%s', async (_, changedElsewhere, isTaken) => {
  const { openBoards, localBodies } = await setUp();
  // Both tasks take one day unless `changed` names one of them: `scheduleOf('painting', 3)` gives
  // 1 and 3 days, `scheduleOf(null)` gives 1 and 1.
  const scheduleOf = (changed: string | null, days = 1) => ({
    ganttTasks: ['demolition', 'painting'].map((id) => ({ id, days: id === changed ? days : 1 })),
  });
  const [bath, kitchen] = ['Bath', 'Kitchen'].map((id) => localBodies.held.get(id) as LocalBody);
  const stored = { ...textBoard(), planning: scheduleOf(null) };
  // The fingerprint marks Kitchen's copy as edited from the stored schedule. Compared with that
  // schedule of 1 and 1 days, its 1 and 3 days mean that painting was changed here and demolition
  // was not.
  const ancestors = [fingerprintOf('b', stored)];
  if (bath) await localBodies.save(bath.copy, { ...textBoard('Bath'), planning: scheduleOf(changedElsewhere, 2) });
  if (kitchen)
    await localBodies.save({ ...kitchen.copy, ancestors }, { ...stored, planning: scheduleOf('painting', 3) }, stored);
  // Opening Bath brings in Kitchen's edit. If Bath differs in demolition (2, 1), the changes do
  // not touch and give 2, 3, and Kitchen returns to 1, 1. If Bath differs in painting (1, 2), both
  // sides changed the same task, so the two copies stay as they are.
  await openBoards.open('b', 'Bath');
  const daysOf = (planning: unknown) => (planning as typeof stored.planning).ganttTasks.map(({ days }) => days);
  const plans = ['Bath', 'Kitchen'].map((id) => daysOf(localBodies.held.get(id)?.content.planning));
  // The edits are sent only with the open board, so that the user can revert them there.
  expect(plans).toEqual(
    isTaken
      ? [
          [2, 3],
          [1, 1],
        ]
      : [
          [1, 2],
          [1, 3],
        ],
  );
  // The open board has to show the same schedule as its local copy, in both cases.
  expect(daysOf(openBoards.get('b')?.board.store.getState().content.planning)).toEqual(plans[0]);
});

it('refuses late edits of a closed board once it is open again, because they would overwrite newer ones', async () => {
  const { openBoards } = await setUp();
  const first = await openBoards.open('b', 'Bath');
  // Keeps hold of the board object of the first session, as a slow component or a pending callback
  // might do.
  const late = first.ok ? first.session.board : null;
  const add = (id: string) => late?.edit([{ type: 'nodes.add', nodes: [node(id)] }]).ok;
  await openBoards.close('b');
  // Between closing and the next opening, nothing newer exists, so the old board object still
  // takes edits. The next opening starts from a session of its own, and from then on the old
  // object has to refuse.
  expect(add('while closed')).toBe(true);
  await openBoards.open('b', 'Bath');
  expect(add('after opening')).toBe(false);
});

it('reports a conflict of a closed board and keeps its edits', async () => {
  const { openBoards, answers, server, sync, localBodies, onConflict } = await setUp();
  const canvasId = primaryBoardCanvasId('b');
  // Moves one of the two copies to the id of the first board, so that the server's answer below
  // applies to it. The other one, Bath, keeps an id which that answer does not contain.
  for (const copy of (await localBodies.list('u')).slice(0, 1)) {
    await localBodies.remove(copy);
    await localBodies.save({ ...copy, canvasId }, textBoard('Mine'));
  }
  const stamps = { collaborationSharingMetadataStatus: 'confirmed', collaborationSharingMode: 'private' } as const;
  server.folders = [{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'House', revision: 5, ...stamps }] }];
  await sync.syncSupabaseProjects();
  // The same answer is given for both boards. It names the first one at revision 5 with other
  // content, while the copy was edited from revision 4, hence `newer-elsewhere`. Bath is not in
  // it, hence `deleted-elsewhere`.
  answers['project:get-board-detail'] = () => ({ id: 'b', revision: 5, canvasId, ...textBoard('Theirs') });
  for (const copy of await openBoards.unsynced('u')) await openBoards.saveUnsynced(copy);
  expect(onConflict.mock.calls.flat()).toMatchObject([
    { canvasId: 'Bath', name: 'House', status: 'deleted-elsewhere' },
    { canvasId, name: 'House', status: 'newer-elsewhere' },
  ]);
  // Reporting a conflict must not use up the edits: both copies still count as unsynced until the
  // user has decided.
  expect(await openBoards.unsynced('u')).toHaveLength(2);

  // The user has deleted the board here, so there is nothing to decide.
  onConflict.mockClear();
  const [bath] = await openBoards.unsynced('u');
  if (bath) await localBodies.update({ ...bath, isTrashed: true });
  // `saveUnsynced` is passed without its object, so it must not depend on `this`. Bath comes first
  // and has nothing left to send; the other board stays pending and is reported once more.
  const results = await Promise.all((await openBoards.unsynced('u')).map(openBoards.saveUnsynced));
  expect(results.map(({ status }) => status)).toEqual(['unchanged-confirmed', 'pending']);
  expect(onConflict.mock.calls.flat()).toMatchObject([{ canvasId }]);
});

it.each([
  ['its board', () => ({ id: 'b', revision: 5, ...textBoard('Another') }), true],
  ['its project', () => null, false],
])('opens unsynced edits after %s was deleted elsewhere', async (_, detail, isListed) => {
  const { openBoards, answers, projects } = await setUp();
  answers['project:get-board-detail'] = detail;
  // With the project gone from the list and `null` as the server's answer, the local copy is the
  // remaining source for both the name House and the content.
  if (!isListed) projects.removeBoard('b');
  const opened = await openBoards.open('b', 'Bath');
  const session = opened.ok ? opened.session : null;
  expect(session && [session.projectName(), labelsOf(session.board.store.getState().content)]).toEqual([
    'House',
    ['Bath'],
  ]);
});

it('keeps the edits in other boards of a deleted project when one is removed', async () => {
  const { parts, openBoards, localBodies, projects } = await setUp();
  const { removeLocalCopy } = createLocalCopies({ ...parts, openBoards } as never, async () => {});
  const left = async () => (await localBodies.list('u')).map(({ canvasId }) => canvasId);
  const isListed = () => findBoard(projects.store.getState().projects, 'b') !== null;
  // The elements are evaluated from left to right, so the copies and the list are read after the
  // removal has finished. Removing Bath leaves Kitchen, and the project has to stay listed for its
  // sake.
  expect([await removeLocalCopy('b', 'Bath'), await left(), isListed()]).toEqual([
    { removed: true },
    ['Kitchen'],
    true,
  ]);
  // Without the name of a board, the remaining copies go, and the project leaves the list with
  // them.
  expect([await removeLocalCopy('b'), await left(), isListed()]).toEqual([{ removed: true }, [], false]);
});

it('opens a project that only this computer has, and reports the conflict', async () => {
  const { openBoards, server, sync, localBodies } = await setUp();
  // The copies hold no unsynced edits here, so the conflict cannot come from sending any. It has
  // to come from the server's list, in which the project has no entry.
  for (const copy of await localBodies.list('u')) await localBodies.update({ ...copy, unsaved: false });
  server.folders = [{ id: 'p', name: 'P', boards: [] }];
  await sync.syncSupabaseProjects();
  const opened = await openBoards.open('b');
  // The session opens from the local copy first, and its status follows later.
  await vi.waitFor(() =>
    expect(opened.ok && opened.session.saving.getState()).toEqual({ status: 'deleted-elsewhere' }),
  );
});

/** A project whose first board holds a sofa, and can be shared and taken back. */
async function setUpSharing() {
  const window = await setUp();
  const canvasId = primaryBoardCanvasId('b');
  const row = { id: 'b', name: 'House', revision: 4, canvasId, ...textBoard('sofa') };
  window.answers['project:get-board-detail'] = () => row;
  // Changes the list of projects and nothing else. An open board takes notice when `followSharing`
  // is called, so a test can place edits between the change and the move.
  const setMode = (collaborationSharingMode: 'private' | 'shared') =>
    window.projects.patchBoard({ id: 'b', collaborationSharingMetadataStatus: 'confirmed', collaborationSharingMode });
  return { ...window, canvasId, setMode };
}

/** A shared document whose server stores nothing. */
function sharedDocument(canvasId: string, content: BoardContent): BoardStorage {
  // A row storage stands in for the document. It has local copies of its own, so what it keeps
  // never shows up in the `localBodies` of the test, and `mayWrite` returns false, so it does not
  // save to a row.
  const storage = createRowStorage({
    rows: createBoardRows(),
    localBodies: createTestLocalBodies(),
    place: { boardId: 'b', canvasId },
    row: () => ({}),
    mayWrite: () => false,
    isListed: () => true,
    onSharingUnknown() {},
    opened: { content, revision: 4, ancestors: [] },
  } as never);
  // `people` tells the two kinds of storage apart: the session of a board that is not shared has
  // null there, as the test of ending sharing checks.
  return { ...storage, people: {} as never };
}

it('shows new edits in a board of a newer program, which can only be viewed', async () => {
  const { openBoards, answers, canvasId, parts } = await setUpSharing();
  // A new revision takes two steps: the server has to answer with it, and the rows have to hear of
  // it. `followRow` can then tell that the board shown is behind.
  const store = (revision: number, label: string) => {
    answers['project:get-board-detail'] = () => ({
      ...{ id: 'b', name: 'House', revision, canvasId, schemaVersion: 1_000 },
      ...textBoard(label),
    });
    parts.rows.noteRevision('b', revision);
  };
  store(5, 'sofa');
  await openBoards.open('b', canvasId);
  const session = openBoards.get('b');
  store(6, 'lamp');
  await session?.followRow();
  // Being view-only must block edits but not updates: the sofa of revision 5 has to give way to
  // the lamp of revision 6.
  expect([session?.viewOnly, session && labelsOf(session.board.store.getState().content)]).toEqual([
    'newer-format',
    ['lamp'],
  ]);
});

it.each([
  ['board_collaboration_connect_timed_out', 'unreachable'],
  ['collaboration-access-denied', 'shared'],
])('handles the connection error "%s" of a shared board with "%s"', async (code, outcome) => {
  const { openBoards, canvasId, setMode } = await setUpSharing();
  setMode('shared');
  vi.mocked(openLiveStorage).mockRejectedValueOnce(codedError(code));
  const opened = await openBoards.open('b', canvasId);
  // Covers both ways this can end: a session that opened with a limit, and an opening that was
  // refused with a reason.
  expect(opened.ok ? opened.session.viewOnly : opened.reason).toBe(outcome);
});

it.each([
  ['sharing has started', 'shared'],
  ['sharing has ended', 'private'],
  ['another board of the project was open', null],
] as const)('can undo and redo after %s, without removing the work of others', async (_, mode) => {
  const { openBoards, answers, canvasId, setMode } = await setUpSharing();
  const theirs = () => textBoard('sofa', 'lamp');
  vi.mocked(openLiveStorage).mockImplementation(async () => sharedDocument(canvasId, theirs()));
  // `mockImplementation` lasts beyond the test, and `afterEach` does not reset mocks, so without
  // this later tests would get this document as well.
  onTestFinished(() => void vi.mocked(openLiveStorage).mockReset());
  // Starts in the opposite mode, so that the change further down is a real one. The case without a
  // mode begins as a private board.
  setMode(mode === 'private' ? 'shared' : 'private');
  await openBoards.open('b', canvasId);
  const labels = () => labelsOf(openBoards.get('b')?.board.store.getState().content as BoardContent);
  // The sofa is removed by this user, while the lamp is the work of others. Undo may therefore
  // bring back the sofa but must not take away the lamp.
  openBoards.get('b')?.board.edit([{ type: 'nodes.remove', ids: ['sofa'] }]);
  await openBoards.get('b')?.saveLocally();
  if (mode) {
    setMode(mode);
    await openBoards.followSharing();
  } else {
    await openBoards.open('b', 'Bath');
    answers['project:get-board-detail'] = () => ({ id: 'b', name: 'House', revision: 5, canvasId, ...theirs() });
    await openBoards.open('b', canvasId);
  }
  const board = openBoards.get('b')?.board;
  const before = labels();
  board?.undo();
  // Undo has to add the sofa to what was shown and change nothing else: from the lamp alone to
  // lamp and sofa. Both sides are sorted because the sofa may return at another position.
  expect(labels().toSorted()).toEqual([...new Set([...before, 'sofa'])].toSorted());
  board?.redo();
  expect([labels(), board?.store.getState().canUndo]).toEqual([before, true]);
  // The history survives a change of sharing and a visit to another board of the project, but
  // closing the board ends it.
  await openBoards.close('b');
  await openBoards.open('b', canvasId);
  expect(openBoards.get('b')?.board.store.getState().canUndo).toBe(false);
});

it('uploads images as a member after a guest has joined the team', async () => {
  const { openBoards, canvasId, projects } = await setUpSharing();
  // Also clears the recorded calls. The expectation at the end compares the whole list of
  // connections, so those of earlier tests would break it.
  vi.mocked(openLiveStorage).mockReset();
  onTestFinished(() => void vi.mocked(openLiveStorage).mockReset());
  vi.mocked(openLiveStorage).mockImplementation(async () => sharedDocument(canvasId, textBoard('sofa')));
  projects.patchBoard({ id: 'b', accessRole: 'external_editor', accessMode: TEAM_EXTERNAL_BOARD_ACCESS_MODE });
  await openBoards.open('b', canvasId);
  // Opening the board again with the same rights must not connect again; the list of rights below
  // would otherwise hold "external_editor" twice.
  await openBoards.open('b', canvasId);
  projects.patchBoard({ id: 'b', accessRole: 'editor', accessMode: TEAM_BOARD_ACCESS_MODE });
  await openBoards.followSharing();
  // The counter says that the open board has moved to another storage once.
  expect(openBoards.moved.getState()).toEqual({ b: 1 });
  await openBoards.open('b', canvasId);
  const rights = vi.mocked(openLiveStorage).mock.calls.map(([{ teamAuthority }]) => teamAuthority);
  expect(rights).toEqual(['external_editor', 'team_member']);
});

it('keeps all edits when sharing starts and ends, also during an outage', async () => {
  const { openBoards, canvasId, setMode, localBodies } = await setUpSharing();
  vi.useFakeTimers();
  await openBoards.open('b', canvasId);
  const session = openBoards.get('b');
  const add = (label: string) =>
    session?.board.edit([{ type: 'nodes.add', nodes: [node(label, { data: { label } })] }]);
  const shown = () => session && labelsOf(session.board.store.getState().content);
  const joining = Promise.withResolvers<BoardStorage>();
  // The results are used up in this order: the first attempt to join fails, and the next one waits
  // for `joining`. The rug is added after the failure and the lamp while the second attempt is
  // under way.
  vi.mocked(openLiveStorage).mockRejectedValueOnce(codedError('collaboration-unavailable'));
  vi.mocked(openLiveStorage).mockReturnValueOnce(joining.promise);
  setMode('shared');
  await openBoards.followSharing();
  add('rug');
  await vi.advanceTimersByTimeAsync(2_000);
  add('lamp');

  const document = sharedDocument(canvasId, textBoard('sofa'));
  joining.resolve(document);
  // The document knows only the sofa when it arrives. The desk is added after the move through the
  // same session, which shows that the session itself has been carried over and not replaced.
  await vi.waitFor(() => expect(openBoards.moved.getState()).toEqual({ b: 1 }));
  add('desk');
  const all = ['sofa', 'rug', 'lamp', 'desk'];
  // The four nodes have to be on the screen and in the document. The local copy of the row must be
  // gone by then, since the document now holds its edits.
  expect([shown(), labelsOf(document.backEnd.content), localBodies.held.has(canvasId)]).toEqual([all, all, false]);

  setMode('private');
  await openBoards.followSharing();
  expect([shown(), session?.people]).toEqual([all, null]);
  // After sharing has ended, the document no longer takes edits, so the four nodes have to be in a
  // local copy that is marked for sending to the row.
  expect(localBodies.held.get(canvasId)).toMatchObject({ copy: { unsaved: true }, content: { nodes: { length: 4 } } });
});

it.each([
  ['closed', false],
  ['open again without a connection', true],
])('merges offline edits with the work of others if the board is shared while it is %s', async (_, isReopened) => {
  const { openBoards, answers, canvasId, setMode } = await setUpSharing();
  answers['project:get-board-detail'] = () => ({ id: 'b', revision: 4, canvasId, ...textBoard('sofa', 'chair') });
  setMode('private');
  const offline = await openBoards.open('b', canvasId);
  const session = offline.ok ? offline.session : null;
  // The common starting point is sofa and chair. Offline, the user removes the chair and adds a
  // rug.
  session?.board.edit([
    { type: 'nodes.remove', ids: ['chair'] },
    { type: 'nodes.add', nodes: [node('rug', { data: { label: 'rug' } })] },
  ]);
  await session?.saveLocally();
  await openBoards.close('b');
  // From here on the server cannot be reached, so the board can be opened again only from the copy
  // saved before.
  answers['project:get-board-detail'] = () => Promise.reject(new Error('offline'));
  if (isReopened) await openBoards.open('b', canvasId);

  // Keeps the id of the sofa and changes its label, so it counts as an edit by others and not as a
  // new node. The merge takes their label, the chair's removal and the rug, which leaves armchair
  // and rug.
  const armchair = node('sofa', { data: { label: 'armchair' } });
  const content = { ...textBoard(), nodes: [armchair, ...textBoard('chair').nodes] };
  vi.mocked(openLiveStorage).mockResolvedValueOnce(sharedDocument(canvasId, content));
  setMode('shared');
  await openBoards.followSharing();
  const opened = await openBoards.open('b', canvasId);
  expect(opened.ok && labelsOf(opened.session.board.store.getState().content)).toEqual(['armchair', 'rug']);
});

it('opens a board offline that was not opened since sharing has started, and merges its edits later', async () => {
  const { openBoards, answers, canvasId, setMode } = await setUpSharing();
  setMode('private');
  await openBoards.open('b', canvasId);
  // Makes the local copy from which the board opens later, when neither the row nor the document
  // can be reached.
  await openBoards.get('b')?.saveLocally();
  await openBoards.close('b');
  setMode('shared');
  answers['project:get-board-detail'] = () => Promise.reject(new Error('offline'));
  vi.mocked(openLiveStorage).mockRejectedValueOnce(codedError('board_collaboration_connect_timed_out'));
  await openBoards.open('b', canvasId);
  const board = openBoards.get('b')?.board;
  board?.edit([{ type: 'nodes.add', nodes: [node('rug', { data: { label: 'rug' } })] }]);
  vi.mocked(openLiveStorage).mockResolvedValueOnce(sharedDocument(canvasId, textBoard('sofa', 'lamp')));
  await openBoards.followSharing();
  // `board` was taken before the document could be joined and is still the one in use. The sofa is
  // on both sides and must appear once; the rug comes from here and the lamp from the others.
  expect(board && labelsOf(board.store.getState().content)).toEqual(['sofa', 'rug', 'lamp']);
});

it('adds only what was edited here to a board that somebody has shared meanwhile', async () => {
  const { openBoards, canvasId, setMode, localBodies } = await setUpSharing();
  const stored = textBoard('sofa');
  const planning = { ganttTasks: [{ id: 'painting' }] };
  // The copy keeps the fingerprint of the content it was edited from, but not that content. The
  // row still holds the same sofa, so it can serve for the comparison.
  const copy = { userId: 'u', boardId: 'b', canvasId, ancestors: [fingerprintOf('b', stored)], unsaved: true };
  await localBodies.save(copy as never, { ...stored, planning });
  setMode('shared');
  const takeEdits = vi.fn();
  // Saving fails, yet the edits still have to be handed to the document.
  const saveLocally = () => Promise.reject(codedError('collaboration-unavailable'));
  const storage = { body: { takeEdits, saveLocally, close() {} }, backEnd: { dispose() {} } };
  vi.mocked(openLiveStorage).mockResolvedValueOnce(storage as never);
  await openBoards.open('b', canvasId);
  // The sofa matches the stored content, so it is left out and the schedule alone is passed on.
  // Sending the sofa as well could bring back a node that somebody has removed from the document.
  expect(takeEdits).toHaveBeenCalledWith({ mine: { ...textBoard(), planning }, base: null });
});

it('moves unsynced edits of a shared document to the row after sharing has ended', async () => {
  const { openBoards, canvasId, setMode, unsent, localBodies } = await setUpSharing();
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const document = createBoardCollaborationDocument({ boardId: 'b', documentId, content: textBoard('old', 'rug') });
  // Yjs encodes the whole document as one update, so the same bytes can serve as the kept document
  // and as the unsent update.
  const state = Y.encodeStateAsUpdate(document);
  // `stored` is what the server is known to have. Compared with old and rug in the document, the
  // rug is the user's own edit.
  await unsent.keepDocument({ state, scope: 'read-write', stored: textBoard('old') });
  await unsent.stage({ operationId: 'rug', documentId, update: state });
  setMode('private');
  await openBoards.open('b', canvasId);
  // The unsent updates and the kept document have to leave the disk once their edits are in the
  // row's copy; otherwise they would be moved again at the next opening.
  await vi.waitFor(async () => expect([await unsent.pending(), await unsent.readDocument()]).toEqual([[], null]));
  const unsynced = localBodies.held.get(canvasId);
  // The rug is added to the row's current sofa. The old node was no edit of this user, so it must
  // not return.
  expect(unsynced && [unsynced.copy.unsaved, labelsOf(unsynced.content)]).toEqual([true, ['sofa', 'rug']]);
});

/** The first board was closed here with a rug that the server has not got. */
async function setUpUnsyncedRug() {
  const window = await setUpSharing();
  const { localBodies, canvasId } = window;
  // The row holds the same sofa, so the rug is recognised as the one thing that was added here.
  const ancestors = [fingerprintOf('b', textBoard('sofa'))];
  // Both copies are moved to the same id, and the second replaces the first. One copy remains,
  // with sofa and rug.
  for (const copy of await localBodies.list('u')) {
    await localBodies.remove(copy);
    await localBodies.save({ ...copy, canvasId, ancestors }, textBoard('sofa', 'rug'));
  }
  return window;
}

it.each([
  ['temporarily opens with its edits the next time', { lasts: false, unsaved: true }, 'unreadable', ['sofa', 'rug']],
  ['permanently can be deleted by the user', { lasts: true, unsaved: true }, 'unreadable', ['sofa']],
  ['is ignored if it has no unsynced edits', { lasts: true, unsaved: false }, true, ['sofa']],
])('a local copy that cannot be read %s', async (_, { lasts, unsaved }, first, labels) => {
  const { openBoards, canvasId, localBodies } = await setUpUnsyncedRug();
  for (const copy of await localBodies.list('u')) await localBodies.update({ ...copy, unsaved });
  // Reading the content fails while listing the copies still works. The opening can therefore know
  // that there are unsynced edits it cannot show, and has to refuse instead of showing the
  // server's content without them.
  const read = vi.spyOn(localBodies, 'read').mockRejectedValue(new Error('disk'));
  const opened = await openBoards.open('b', canvasId);
  expect(opened.ok || opened.reason).toBe(first);
  const sent = await Promise.all((await openBoards.unsynced('u')).map(openBoards.saveUnsynced));
  expect(sent).toMatchObject(unsaved ? [{ status: 'pending', retryable: true }] : []);
  if (!lasts) read.mockRestore();
  // The option allows dropping a copy that still cannot be read. If reading works again, the copy
  // is used and the rug is kept; if not, the server's sofa is shown.
  const again = await openBoards.open('b', canvasId, { dropsUnreadable: true });
  expect(again.ok && labelsOf(again.session.board.store.getState().content)).toEqual(labels);
});

it('lists a project with the content of its open board while edits of another one are sent', async () => {
  const { openBoards, answers, canvasId, setMode, projects, localBodies } = await setUpSharing();
  setMode('private');
  const stored = { [canvasId]: textBoard('sofa'), cv_bathroom: textBoard('oven') };
  // Answers with the content of whichever board is asked for, so that mixing up the two boards
  // would be visible in the result.
  answers['project:get-board-detail'] = ({ canvasId: id }: { canvasId: 'cv_bathroom' }) =>
    Object.assign({ id: 'b', name: 'House', revision: 4, canvasId: id }, stored[id]);
  const kitchen = localBodies.held.get('Kitchen') as LocalBody;
  const edited = { ...kitchen.copy, canvasId: 'cv_bathroom', ancestors: [fingerprintOf('b', textBoard('oven'))] };
  await localBodies.save(edited, textBoard('oven', 'sink'));
  await openBoards.open('b', canvasId);
  // Applies to a single call and is set after the opening, so that it is there for the edits of
  // the closed board.
  vi.mocked(saveBody).mockResolvedValueOnce({ kind: 'saved', revision: 5, updatedAt: '' });
  expect(await openBoards.saveUnsynced(edited)).toMatchObject({ status: 'saved' });
  const { board } = findBoard(projects.store.getState().projects, 'b') ?? {};
  // The project's entry carries the content of the open board. Sending the oven and the sink of
  // the other board must not replace the sofa there.
  expect(board && labelsOf(board as BoardContent)).toEqual(['sofa']);
});

it.each([
  ['has the edits of a closed board', 'private', { kind: 'saved', revision: 5, updatedAt: '' }, true],
  ['says so when the server does not take them', 'private', { kind: 'refused', code: 'too_large' }, false],
  ['says so when a closed shared board holds some', 'shared', null, false],
  ['has the edits of a closed shared board that the server has received', 'shared', null, true],
] as const)('the copy of a project %s', async (_, mode, outcome, isWhole) => {
  const { parts, openBoards, answers, canvasId, setMode, localBodies, unsent } = await setUpUnsyncedRug();
  setMode(mode);
  if (outcome) vi.mocked(saveBody).mockResolvedValueOnce(outcome);
  else {
    // A shared board keeps its unsent edits on the disk of updates and not in a copy of the row,
    // so the copies are cleared and an update is staged. Once it is acknowledged, nothing is
    // pending and the copy of the project counts as whole.
    localBodies.held.clear();
    await unsent.stage({ operationId: 'rug', documentId: 'd', update: new Uint8Array() });
    if (isWhole) await unsent.acknowledge(['rug']);
  }
  let isUnsavedAtCopy: boolean | undefined;
  answers['project:duplicate'] = async () => {
    // Taken at the moment the server is asked to copy, because edits sent afterwards would not be
    // in the copy. A shared board has no local copy here, so the expected value is used and this
    // check concerns the private cases.
    isUnsavedAtCopy = localBodies.held.get(canvasId)?.copy.unsaved ?? !isWhole;
    return { success: true };
  };
  const direct = { sync: async () => {}, changing: (change: () => unknown) => change() };
  const { copyProject } = createProjectLifecycle({ ...parts, ...direct, openBoards } as never, {} as never);
  // The clock is never advanced from here on, so the copying must not wait for a timer.
  vi.useFakeTimers();
  expect([await copyProject('b', 'Copy', 'id'), isUnsavedAtCopy]).toEqual([{ isWhole }, !isWhole]);
});

it.each([
  ['sends the edits of a closed board first', { kind: 'saved', revision: 5, updatedAt: '' }, false],
  ['keeps edits that the server does not take', { kind: 'refused', code: 'too_large' }, true],
] as const)('deleting a board %s', async (_, outcome, isKept) => {
  const { parts, openBoards, answers, canvasId, setMode, localBodies } = await setUpUnsyncedRug();
  setMode('private');
  vi.mocked(saveBody).mockResolvedValueOnce(outcome);
  let isUnsavedAtDeletion: boolean | undefined;
  answers['project:trash-board-canvas'] = () => {
    // Records whether the edits had been sent when the server was asked to delete the board.
    // Sending them afterwards would be too late.
    isUnsavedAtDeletion = localBodies.held.get(canvasId)?.copy.unsaved;
    return { success: true, revision: 6, canvases: [] };
  };
  await createCanvases({ ...parts, openBoards } as never).trashBoard('b', canvasId);
  // If the edits were saved, the local copy goes with the board. If they were refused, the copy is
  // the one place that has the rug, so it has to outlast the deletion.
  expect([isUnsavedAtDeletion, localBodies.held.has(canvasId)]).toEqual([isKept, isKept]);
});
