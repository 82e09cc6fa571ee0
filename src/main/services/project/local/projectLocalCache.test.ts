/*
 * Runs the local project cache against a database in a temporary folder and checks the rows left
 * behind by server lists, single-board answers and local changes. Tests other than the timing one
 * begin with `fill`, which stores two folders through the list path and then full boards through
 * the detail path. Many assertions read the tables with SQL instead of through the cache, which
 * makes trashed rows and separate columns visible. The timing test works on generated lists and
 * watches the CPU time of the event loop turns meanwhile.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { connect } from '../../../db/localDatabase.ts';
import { composeRemoteProjects } from '../remote/projectReads.ts';
import { createProjectLocalCache, type ProjectLocalCache } from './projectLocalCacheRepository.ts';

/**
 * One fixed time for all server rows. A list that is stored twice then gives equal rows, which the
 * test for unchanged rows depends on.
 */
const TIME = '2026-01-02T03:04:05+00:00';
let folder: string;
let db: ReturnType<typeof connect>;
let cache: ProjectLocalCache;

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'project-cache-'));
  db = connect(path.join(folder, 'tarvex.db'));
  db.init();
  cache = createProjectLocalCache(() => db);
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

const folderRow = (id: string, more: object = {}) => ({ id, name: id, created_at: TIME, updated_at: TIME, ...more });
/**
 * A list row has no body columns. Its default folder `home` must be among the folders of the same
 * list, otherwise the board counts as an orphan and is not stored.
 */
const boardRow = (id: string, more: object = {}) => ({
  id,
  name: id,
  project_id: 'home',
  revision: 1,
  lifecycle_version: 0,
  node_count: 1,
  created_at: TIME,
  updated_at: TIME,
  ...more,
});
/**
 * Adds the body of one canvas. The single node makes the stored row count as having a body, and
 * `more` comes last so that a test can override any column.
 */
const detailRow = (id: string, more: object = {}) =>
  boardRow(id, { canvas_id: `cv1_${id}`, canvases: [], nodes_json: [{ id: 'n' }], planning_json: {}, ...more });
const rows = (columns: string) => db.query(`SELECT ${columns} FROM boards ORDER BY id`);
/**
 * Turns a rejection into its message. A call that unexpectedly succeeds resolves with its normal
 * result, so comparing it with the expected message still fails.
 */
const failureOf = (change: Promise<unknown>) => change.catch((error: Error) => error.message);

/**
 * The folders must come first: a detail whose folder is not stored is skipped, and a complete list
 * without boards would delete boards stored before it.
 */
async function fill(...details: object[]): Promise<void> {
  await cache.cacheRemoteProjectsToSqlite([folderRow('home', { is_default: true }), folderRow('old')], []);
  for (const row of details) await cache.cacheRemoteBoardDetailToSqlite(row as never);
}

it('stores a list without changing the cached bodies, and does not write identical rows', async () => {
  await fill(detailRow('a', { lifecycle_version: 2 }), detailRow('gone'));
  const folders = [folderRow('home', { is_default: true }), folderRow('new')];
  // Board `a` changes folder and takes revision 5, but keeps lifecycle version 2 instead of 4,
  // because that number belongs to its cached body. `gone` is missing here and gets deleted, as
  // does the folder `old`.
  const boards = [
    boardRow('a', { project_id: 'new', name: 'Moved', revision: 5, lifecycle_version: 4 }),
    boardRow('b'),
    boardRow('orphan', { project_id: 'nowhere' }),
  ];
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await cache.cacheRemoteProjectsToSqlite(folders, boards);
  expect(rows('id, project_id, name, revision, lifecycle_version, nodes_json')).toEqual([
    { id: 'a', project_id: 'new', name: 'Moved', revision: 5, lifecycle_version: 2, nodes_json: '[{"id":"n"}]' },
    { id: 'b', project_id: 'home', name: 'b', revision: 1, lifecycle_version: 0, nodes_json: null },
  ]);
  const orphan = { boardId: 'orphan', projectId: 'nowhere' };
  expect(warn.mock.calls).toEqual([
    ['[projectService] skipping orphan board during cache sync:', orphan],
    ['[projectService] skipped 1 orphan boards during cache sync'],
  ]);
  expect(db.query('SELECT id FROM projects ORDER BY id')).toEqual([{ id: 'home' }, { id: 'new' }]);

  // SQLite's counter also grows when an update writes the same values again, so an equal count
  // shows that no row was written at all.
  const changes = () => db.query('SELECT total_changes() AS count');
  const before = changes();
  await cache.cacheRemoteProjectsToSqlite(folders, boards);
  expect(changes()).toEqual(before);
  // These empty lists would clear the whole cache if they were applied, as the next call without
  // the check does.
  await cache.cacheRemoteProjectsToSqlite([], [], { mayStillApply: () => false });
  expect(changes()).toEqual(before);
  await cache.cacheRemoteProjectsToSqlite([], []);
  expect(rows('id')).toEqual([]);
});

it('ignores a list that is older than another one or than a local change', async () => {
  await fill();
  // Array elements are evaluated from left to right, so the later list is asked first and
  // accepted, after which the earlier one is refused. `third` began before the renaming below and
  // is refused too, while a list begun afterwards is accepted.
  const [first, second, third] = [cache.beginList(), cache.beginList(), cache.beginList()];
  expect([second(), first()]).toEqual([true, false]);
  await cache.updateProjectMetadataInSqlite({ projectId: 'old', name: 'New' });
  expect([third(), cache.beginList()()]).toEqual([false, true]);
  const beforeFolder = cache.beginList();
  await cache.cacheProjectCatalogReceiptToSqlite({ projectId: 'new', name: 'New' } as never);
  expect(beforeFolder()).toBe(false);
});

it('refreshes one folder without changing its trash or other folders', async () => {
  await fill(detailRow('a'), detailRow('b'), detailRow('binned'), detailRow('other', { project_id: 'old' }));
  await cache.deleteBoardFromSqlite('binned');
  // Only `b` disappears. It belongs to the folder that was read, is not in the trash and is not
  // listed, whereas `binned` fails the second condition and `other` the first.
  await cache.cacheRemoteProjectsToSqlite([folderRow('home', { is_default: true })], [boardRow('a')], {
    projectId: 'home',
  });
  expect(rows('id')).toEqual([{ id: 'a' }, { id: 'binned' }, { id: 'other' }]);
});

it('stores the body of the open canvas, and keeps the newer of two answers in the wrong order', async () => {
  await fill(detailRow('a', { revision: 3 }));
  // The revision equals the cached one, so only the different canvas id can cause this refusal.
  expect(await cache.cacheRemoteBoardDetailToSqlite(detailRow('a', { canvas_id: 'cv_secondone' }))).toEqual({
    skipped: true,
    reason: 'other-board-of-project',
  });
  const older = detailRow('a', { revision: 2, nodes_json: [] });
  expect(await cache.cacheRemoteBoardDetailToSqlite(older)).toMatchObject({ reason: 'older-revision' });
  expect(await cache.cacheRemoteBoardDetailToSqlite(detailRow('x', { project_id: 'nowhere' }))).toMatchObject({
    reason: 'missing-project',
  });
  expect(cache.readBoardByIdFromSqlite('a')).toMatchObject({ revision: 3, nodes: [{ id: 'n' }], canvasId: 'cv1_a' });
  // The damaged text is not NULL, so the board still counts as loaded, with an empty node list.
  db.run("UPDATE boards SET nodes_json = '[broken'");
  expect(cache.readBoardByIdFromSqlite('a')).toMatchObject({ bodyLoaded: true, nodes: [] });
});

it('moves the boards of a deleted folder, including those in the trash', async () => {
  await fill(detailRow('a', { project_id: 'old' }), detailRow('b', { project_id: 'old' }));
  await cache.deleteBoardFromSqlite('b');
  // Deleting again must not raise the revision a second time: `b` went from 1 to 2 with the first
  // call and stays there.
  expect(await cache.deleteBoardFromSqlite('b')).toMatchObject({ alreadyDeleted: true, boardCount: 1 });
  expect(rows('revision')).toEqual([{ revision: 1 }, { revision: 2 }]);
  expect(await failureOf(cache.deleteProjectFromSqlite('home'))).toBe('default-project-delete-forbidden');
  expect(await failureOf(cache.deleteProjectFromSqlite('old', 'old'))).toBe('target-default-project-not-found');
  // Both boards move, but `boardCount` is 1 because it leaves out the one in the trash.
  expect(await cache.deleteProjectFromSqlite('old')).toMatchObject({
    targetProjectId: 'home',
    movedBoards: 2,
    boardCount: 1,
  });
  expect(rows('project_id')).toEqual([{ project_id: 'home' }, { project_id: 'home' }]);
});

// Each case pairs an input with either the columns expected afterwards or an error message. Zero
// and null are real values here: `lastOpenedAt: 0` is stored as the start of 1970, and a null
// `referencesSyncedRevision` clears the stored 1.
it.each([
  [
    { name: '', starred: 1 },
    { name: 'Untitled', starred: 1 },
  ],
  [
    { toProjectId: 'old', projectId: 'home' },
    { project_id: 'old', board_folder_id: 'old' },
  ],
  [
    { projectId: 'old', boardFolderId: 'x' },
    { project_id: 'old', board_folder_id: 'x' },
  ],
  [{ thumbnailAssetId: null, thumbnail: 'picture' }, { thumbnail_asset_id: 'picture' }],
  [{ lastOpenedAt: 0 }, { last_opened_at: '1970-01-01T00:00:00.000Z' }],
  [
    { revision: 0, referencesSyncedRevision: null },
    { revision: 0, references_synced_revision: null },
  ],
  [{ revision: null, name: 'x' }, 'board_revision_invalid'],
  [{ boardId: 'none' }, 'board-not-found'],
])('patches the metadata of a board with %j to %j', async (input, expected) => {
  await fill(detailRow('a', { references_synced_revision: 1 }));
  // The input is spread last, so the case with `boardId: 'none'` replaces `a`.
  const outcome = await failureOf(cache.updateBoardMetadataInSqlite({ boardId: 'a', ...input }));
  // After a failure the name must still be `a`, which shows that the valid name sent along with a
  // bad revision was not stored either.
  if (typeof expected === 'string') expect([outcome, rows('name')]).toEqual([expected, [{ name: 'a' }]]);
  else expect(rows(Object.keys(expected).join())).toEqual([expected]);
});

it('applies changes of boards that the server moved together, except unknown ones', async () => {
  await fill(detailRow('a'), detailRow('b'));
  // The unknown board stands in the middle to show that `b`, which follows it, is still updated.
  const moved = ['a', 'gone', 'b'].map((boardId) => ({ boardId, projectId: 'old', revision: 2, updatedAt: TIME }));
  expect(await cache.updateBoardsInSqlite(moved)).toMatchObject([
    { boardId: 'gone', error: { message: 'board-not-found' } },
  ]);
  expect(rows('project_id, revision')).toEqual(Array(2).fill({ project_id: 'old', revision: 2 }));
  expect(db.query('SELECT id, board_count FROM projects ORDER BY id')).toEqual([
    { id: 'home', board_count: 0 },
    { id: 'old', board_count: 2 },
  ]);
});

it('marks the references of a board only if it still has that revision', async () => {
  await fill(detailRow('a', { revision: 4 }));
  const mark = (revision: number, boardId = 'a') => cache.markBoardReferencesSyncedInSqlite({ boardId, revision });
  // The calls run one after another, so the second `mark(4)` finds the mark already set and
  // reports no update.
  expect([await mark(3), await mark(4), await mark(4), await mark(-1), await mark(4, 'b')]).toEqual([
    { ok: false, reason: 'revision-moved' },
    { ok: true, updated: true },
    { ok: true, updated: false },
    { ok: false, reason: 'invalid-input' },
    { ok: false, reason: 'board-not-found' },
  ]);
});

it('never purges a board that is not in the trash', async () => {
  await fill(detailRow('a'), detailRow('b'));
  await cache.applyPersonalBoardTrashReceiptToSqlite('a', TIME);
  // Only `a` is in the trash. `b` is active and `c` does not exist, so neither adds to the count.
  expect(await cache.removePurgedPersonalBoardsFromSqlite(['a', 'b', 'c'])).toEqual({ removed: 1 });
  expect(rows('id')).toEqual([{ id: 'b' }]);
});

it('does not block the event loop with the list of an account with 2,000 boards', async () => {
  const folders = Array.from({ length: 40 }, (_, index) => folderRow(`proj_${index}`));
  const boards = Array.from({ length: 2000 }, (_, index) =>
    boardRow(`board_${index}`, { project_id: `proj_${index % 40}` }),
  );
  // Infinity lets the first round run. Later rounds run only while no round has stayed under 50
  // ms.
  let longest = Number.POSITIVE_INFINITY;
  // Other programs on the computer may slow down some rounds, but not all of them.
  for (let round = 0; round < 20 && longest >= 50; round += 1) {
    const turns = measureTurns();
    await composeRemoteProjects(folders, boards);
    await cache.cacheRemoteProjectsToSqlite(folders, boards);
    expect((await cache.readAllProjectsFromSqlite()).flatMap((project) => project.boards)).toHaveLength(2000);
    longest = Math.min(longest, await turns.longest());
    // Deleting the folders removes their boards too, so the next round has to write all rows again
    // instead of finding them unchanged.
    db.run('DELETE FROM projects');
    await setTimeout(0);
  }
  expect(longest).toBeLessThan(50);
});

/** Measures this thread's own computing time in milliseconds. */
function measureTurns() {
  let isRunning = true;
  const watched = (async () => {
    let longest = 0;
    // This runs before `measureTurns` returns, since an async function runs synchronously up to
    // its first `await`. The work that follows is therefore measured from its beginning.
    let last = process.threadCpuUsage();
    while (isRunning) {
      await setImmediate();
      const now = process.threadCpuUsage();
      // The usage is in microseconds: 30,000 of user time and 5,000 of system time make a turn of
      // 35 ms.
      longest = Math.max(longest, (now.user - last.user + now.system - last.system) / 1000);
      last = now;
    }
    return longest;
  })();
  return {
    longest(): Promise<number> {
      // The loop is still waiting for its current turn and measures it before it ends, so the last
      // stretch of work is included.
      isRunning = false;
      return watched;
    },
  };
}
