/*
 * Runs syncs of the project list against a test window whose server answers can be replaced one by
 * one. Most tests set the server's folders or an entry of `answers`, await `syncSupabaseProjects`,
 * and then compare the boards and tabs in the project store. Several answers change the server or
 * the store from inside a request, so that the change falls in the middle of a sync. The last two
 * tests call `chooseBootSession` and `collectTeamProjects` directly, without a window.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { SHARED_BOARD_ACCESS_MODE } from '../../../shared/board/access/boardAccessMode.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { textBoard } from '../saving/testRow.ts';
import { readBestLocalTabSession } from '../state/projectsPayload.ts';
import { NO_PROJECTS } from '../state/projectsState.ts';
import { normalizeStoredTabSession } from '../state/tabSession.ts';
import { createTestWindow } from '../testWindow.ts';
import { MISSING_BOARD } from './bootRecovery.ts';
import { chooseBootSession } from './bootSession.ts';
import { collectTeamProjects } from './projectLists.ts';

// Without this, the bridge that some tests stub would keep the team flag switched on for the tests
// after them.
afterEach(() => void vi.unstubAllGlobals());

/**
 * Board ids double as names, so `folder('p', 'a')` is enough to recognise a board in an assertion.
 * Without board ids the project is empty.
 */
const folder = (id: string, ...boards: string[]): ProjectRecord => ({
  id,
  name: id,
  boards: boards.map((board) => ({ id: board, name: board, revision: 1, bodyLoaded: false })),
});

type Window = ReturnType<typeof createTestWindow>;

/** Saves local content that the server doesn't have yet. */
const keep = ({ localBodies }: Window, boardId: string) =>
  localBodies.save(
    {
      userId: 'u',
      boardId,
      canvasId: boardId,
      name: 'Mine',
      projectId: 'p',
      revision: null,
      lifecycleVersion: null,
      ancestors: [],
      unsaved: true,
      keptAt: 1,
    },
    textBoard('mine'),
  );
/**
 * Flattens the projects in store order, so it tells which boards are listed but not which project
 * holds them.
 */
const listed = ({ projects }: Window) =>
  projects.store.getState().projects.flatMap(({ boards }) => boards.map(({ id }) => id));

describe('the list of projects', () => {
  // The second value of a row selects the call that is intercepted. The first one only completes
  // the test title.
  it.each([
    ['the local copies are checked', 'marks'],
    ['the tabs of an empty account are written', 'tabs'],
  ])('does not remove a project that is created while %s', async (_, moment) => {
    const window = createTestWindow();
    const { server, answers, localBodies, projects, changes, sync } = window;
    // Creates the project on the server and in the store, as a user action during the sync would.
    // The count is checked because the intercepted call can run again when the sync repeats its
    // work, and a second creation would hide a loss.
    function makeProject() {
      if (changes.count > 0) return;
      changes.count += 2;
      server.folders = [folder('p', 'new')];
      projects.commitProjectState({ projects: server.folders, openTabs: [{ boardId: 'new', projId: 'p' }] });
    }
    // The project is created in a later microtask, when the intercepted call has started but has
    // not answered yet. The answer itself knows nothing about the new project.
    if (moment === 'marks')
      localBodies.list = () =>
        Promise.resolve()
          .then(makeProject)
          .then(() => []);
    else
      answers['project-session:upsert'] = () =>
        Promise.resolve()
          .then(makeProject)
          .then(() => ({ success: true }));
    // Records the list at each store update, not just at the end. A project that vanishes for one
    // update and then returns would add an empty string to the set and fail the test.
    const shown: string[][] = [];
    projects.store.subscribe(() => shown.push(listed(window)));
    await sync.syncSupabaseProjects();
    expect(new Set(shown.map(String))).toEqual(new Set(['new']));
    expect(projects.store.getState().openTabs).toEqual([{ boardId: 'new', projId: 'p' }]);
  });

  it('becomes empty with the server, but keeps boards that only this computer has', async () => {
    const window = createTestWindow([folder('p', 'a')]);
    // The first sync puts 'a' into the store, so the emptied server has something to remove later.
    await window.sync.syncSupabaseProjects();
    await keep(window, 'mine');
    window.server.folders = [];
    await window.sync.syncSupabaseProjects();
    expect(listed(window)).toEqual(['mine']);
    // The board is still listed, but its row is latched as missing on the server.
    expect(window.rows.latchOf('mine')).toEqual({ code: MISSING_BOARD, serverRevision: null });

    // Once the server names the board as deleted, the local copy no longer keeps it in the list.
    // An empty list still counts as 'ready'.
    window.answers['project:list-deleted-board-ids'] = () => ({
      success: true,
      boardIds: ['mine'],
      hiddenBoardIds: [],
    });
    await window.sync.syncSupabaseProjects();
    expect([listed(window), window.projects.store.getState().status]).toEqual([[], 'ready']);
  });

  it('does not restore a deleted project after the trash was emptied', async () => {
    const window = createTestWindow([folder('p', 'a')]);
    await keep(window, 'old');
    await keep(window, 'edited');
    // `keep` marks each copy as unsaved. Clearing that for 'old' leaves 'edited' as the only copy
    // with content that the server lacks.
    for (const copy of await window.localBodies.list('u')) {
      if (copy.boardId === 'old') await window.localBodies.update({ ...copy, unsaved: false });
    }
    const tellDeleted = (boardIds: string[]) => {
      window.answers['project:list-deleted-board-ids'] = () => ({ success: true, boardIds, hiddenBoardIds: [] });
    };
    tellDeleted(['old', 'edited']);
    await window.sync.syncSupabaseProjects();
    expect(listed(window)).toEqual(['a']);
    // With the trash emptied, the server names neither board as deleted. The unsaved flag is then
    // all that separates them: 'edited' comes back, while 'old' must stay away.
    tellDeleted([]);
    await window.sync.syncSupabaseProjects();
    expect(listed(window)).toEqual(['a', 'edited']);
  });

  it('keeps the tabs of a user who only works on shared boards', async () => {
    const window = createTestWindow();
    const shared = { ...folder('s', 'theirs'), accessMode: SHARED_BOARD_ACCESS_MODE };
    // Taken before the entry is replaced, so requests for other lists still get the default
    // answer.
    const read = window.answers['project:get-all'];
    window.answers['project:get-all'] = (wish: never) =>
      (wish as { sharedOnly?: boolean }).sharedOnly ? [shared] : read?.(wish);
    const openTabs = [{ boardId: 'theirs', projId: 's' }];
    // Starts with the shared project and its tab already known, so the sync could lose the tab if
    // it looked at the user's own projects alone.
    window.sync.begin({ ...NO_PROJECTS, projects: [shared] }, normalizeStoredTabSession({ openTabs }));
    await window.sync.syncSupabaseProjects();
    expect([listed(window), window.projects.store.getState().openTabs]).toEqual([['theirs'], openTabs]);
  });

  it('keeps the time when the user opened a project of others, which the server does not store', async () => {
    const window = createTestWindow();
    vi.stubGlobal('tarvexbrdBridge', { flags: { TEAM_PLAN_ENABLED: '1' }, on: () => () => {} });
    const team = { ...folder('t', 'ours'), scopeType: 'team' };
    const shared = { ...folder('s', 'theirs'), accessMode: SHARED_BOARD_ACCESS_MODE };
    window.answers['project:get-all'] = (wish: { sharedOnly?: boolean; allowTeam?: boolean }) =>
      wish.sharedOnly ? [shared] : wish.allowTeam ? [team] : [];
    await window.sync.syncSupabaseProjects();
    // Sets the time in the store only. The answers above never contain `lastOpenedAt`, so after
    // the second sync the value can only come from the previous state.
    for (const id of ['ours', 'theirs']) window.projects.patchBoard({ id, lastOpenedAt: '2030-01-01' });
    await window.sync.syncSupabaseProjects();
    const boards = window.projects.store.getState().projects.flatMap((project) => project.boards);
    expect(boards.map(({ lastOpenedAt }) => lastOpenedAt)).toEqual(['2030-01-01', '2030-01-01']);
  });

  it('adds the name of a person to all of their projects at once', async () => {
    const window = createTestWindow();
    const shared = { ...folder('s', 'a', 'b', 'c'), accessMode: SHARED_BOARD_ACCESS_MODE };
    // The boards carry just the id of their owner. The display name comes from the separate
    // profile request.
    for (const board of shared.boards) board.sharedOwnerUserId = 'mina';
    window.answers['project:get-all'] = (wish: { sharedOnly?: boolean }) => (wish.sharedOnly ? [shared] : []);
    const profiles = [{ userId: 'mina', displayName: 'Mina' }];
    window.answers['board-share:list-profiles'] = () => ({ success: true, profiles });
    // Collects the names as one string per update, with '-' for a missing one. If the names were
    // added board by board, 'Mina,-,-' would appear and fail the comparison. The empty string
    // stands for a list without boards.
    const named = new Set<string>();
    window.projects.store.subscribe(({ projects }) => {
      const boards = projects.flatMap((project) => project.boards);
      named.add(boards.map(({ sharedOwnerDisplayName }) => sharedOwnerDisplayName ?? '-').join());
    });
    await window.sync.syncSupabaseProjects();
    // The sync may resolve before the profiles have been applied, so the test waits for the names.
    await vi.waitFor(() => expect(named).toContain('Mina,Mina,Mina'));
    expect(named).toEqual(new Set(['', '-,-,-', 'Mina,Mina,Mina']));
  });

  // Runs once with an own project and once without, because an empty own list must not clear the
  // tabs of the other lists.
  it.each([[[folder('p', 'own')]], [[]]])(
    'keeps the tabs of team and shared boards after a new sign-in: %j',
    async (own) => {
      const window = createTestWindow(own);
      vi.stubGlobal('tarvexbrdBridge', { flags: { TEAM_PLAN_ENABLED: '1' }, on: () => () => {} });
      const team = { ...folder('t', 'ours'), scopeType: 'team' };
      const shared = { ...folder('s', 'theirs'), accessMode: SHARED_BOARD_ACCESS_MODE };
      const read = window.answers['project:get-all'];
      window.answers['project:get-all'] = (wish: { sharedOnly?: boolean; allowTeam?: boolean }) => {
        if (wish.sharedOnly) return [shared];
        return wish.allowTeam ? [team] : read?.(wish as never);
      };
      // 'gone' is in none of the lists, so its tab is the one that must disappear in both runs.
      const tabs = ['ours', 'own', 'gone', 'theirs'].map((boardId) => ({ boardId, projId: 'p' }));
      window.sync.begin(null, normalizeStoredTabSession({ openTabs: tabs, currentBoardId: 'theirs' }));
      await window.sync.syncSupabaseProjects();
      const { openTabs, currentBoardId } = window.projects.store.getState();
      // With an own project this gives 'ours', 'own', 'theirs', and without one 'ours', 'theirs'.
      // The order of the tabs has to survive too.
      const kept = ['ours', ...own.map(() => 'own'), 'theirs'];
      expect([openTabs.map(({ boardId }) => boardId), currentBoardId]).toEqual([kept, 'theirs']);
    },
  );

  it('keeps boards whose deletion is not confirmed, and allows editing them when they are listed again', async () => {
    const window = createTestWindow([folder('p', 'a')]);
    await keep(window, 'mine');
    // A failed request says nothing about deletions, so the board must not be treated as deleted.
    window.answers['project:list-deleted-board-ids'] = () => ({ success: false, error: 'project_remote_read_failed' });
    await window.sync.syncSupabaseProjects();
    expect(listed(window)).toEqual(['a', 'mine']);
    window.server.folders = [folder('p', 'a', 'mine')];
    await window.sync.syncSupabaseProjects();
    // The latch has to go once the server lists the board, or it would stay locked for editing.
    expect(window.rows.latchOf('mine')).toBeNull();
  });

  it('is kept while the server cannot be reached, also after a restart', async () => {
    const window = createTestWindow([folder('p', 'a')]);
    await window.sync.syncSupabaseProjects();
    window.answers['project:get-all'] = () => ({ success: false, error: 'project_remote_read_failed' });
    // The failure is returned, not thrown, and the list from the sync before stays in place.
    expect(await window.sync.syncSupabaseProjects()).toEqual({ success: false, error: 'project_remote_read_failed' });
    expect(window.projects.store.getState()).toMatchObject({ status: 'ready', isOffline: true });
    expect(listed(window)).toEqual(['a']);
    // Writes out what is still waiting to be stored, so the check below sees what a restart would
    // read.
    window.storage.flush();
    expect([...window.stored.values()].join()).toContain('"id":"a"');
  });

  it('is stored with the latest tabs, even if the clock was set back', async () => {
    vi.useFakeTimers({ now: Date.parse('2030-01-01') });
    const window = createTestWindow([folder('p', 'a', 'b')]);
    await window.sync.syncSupabaseProjects();
    // The tabs committed next get a `savedAt` four years before the first sync. Choosing a session
    // by the highest time alone could bring back the older tabs.
    vi.setSystemTime(Date.parse('2026-01-01'));
    window.projects.commitProjectState({ openTabs: [{ boardId: 'b', projId: 'p' }], currentBoardId: 'b' });
    vi.useRealTimers();
    expect(readBestLocalTabSession(window.storage.loadFromStorage())).toMatchObject({
      currentBoardId: 'b',
      savedAt: Date.parse('2026-01-01'),
    });
  });

  it('is read again if this window changed something meanwhile', async () => {
    const window = createTestWindow([folder('p', 'old')]);
    const read = window.answers['project:get-all'];
    // The answer is taken before the server changes, so it still holds 'old'. The raised count is
    // the sign that it is outdated, and checking for zero makes this happen once.
    window.answers['project:get-all'] = (wish: never) => {
      const answer = read?.(wish);
      if (window.changes.count === 0) {
        window.changes.count += 1;
        window.server.folders = [folder('p', 'new')];
      }
      return answer;
    };
    await window.sync.syncSupabaseProjects();
    expect(listed(window)).toEqual(['new']);
  });

  it('is read again for each request that comes during a read', async () => {
    const window = createTestWindow([folder('p')]);
    const read = window.answers['project:get-all'];
    const names = ['a', 'b', 'c', 'd', 'e'];
    const requested: Promise<unknown>[] = [];
    // Each answer is one step behind: the first has no board while the server already has 'a', and
    // the one that takes the last name shows 'd' while the server has 'e'. One more read is needed
    // to see 'e'.
    window.answers['project:get-all'] = (wish: { sharedOnly?: boolean }) => {
      const answer = read?.(wish as never);
      const name = !wish.sharedOnly && names.shift();
      if (name) {
        window.server.folders = [folder('p', name)];
        // Collected and not awaited, because the running sync can't go on until this answer
        // returns.
        requested.push(window.sync.syncSupabaseProjects());
      }
      return answer;
    };
    await window.sync.syncSupabaseProjects();
    for (const request of requested) await request;
    expect(listed(window)).toEqual(['e']);
  });

  it('keeps a team project that is created while the list of the team loads', async () => {
    const window = createTestWindow([folder('p', 'a')]);
    vi.stubGlobal('tarvexbrdBridge', { flags: { TEAM_PLAN_ENABLED: '1' }, on: () => () => {} });
    const team = (...boards: string[]) => ({ ...folder('t', ...boards), scopeType: 'team' });
    const readOwn = window.answers['project:get-all'];
    let teamProjects = [team()];
    window.answers['project:get-all'] = (wish: { allowTeam?: boolean }) => {
      if (!wish.allowTeam) return readOwn?.(wish as never);
      // Keeps the team list without the board, although the store and the server get 'new' before
      // it is returned.
      const answer = teamProjects;
      if (window.changes.count === 0) {
        window.changes.count += 2;
        teamProjects = [team('new')];
        window.projects.commitProjects([...window.server.folders, ...teamProjects]);
      }
      return answer;
    };
    const shown: string[][] = [];
    window.projects.store.subscribe(() => shown.push(listed(window)));
    await window.sync.syncSupabaseProjects();
    // Earlier updates may lack the new board, but from its first appearance on it must stay. If it
    // never appears, the index is -1 and the slice holds the last update, which fails as well.
    const since = shown.findIndex((boards) => boards.includes('new'));
    expect(new Set(shown.slice(since).map(String))).toEqual(new Set(['a,new']));
  });

  it('never reports a team project as deleted before the list of the team has loaded', async () => {
    const window = createTestWindow([folder('p', 'a')]);
    vi.stubGlobal('tarvexbrdBridge', { flags: { TEAM_PLAN_ENABLED: '1' }, on: () => () => {} });
    const readOwn = window.answers['project:get-all'];
    const team = { ...folder('t', 'ours'), scopeType: 'team' };
    window.answers['project:get-all'] = (wish: { allowTeam?: boolean }) =>
      wish.allowTeam ? [team] : readOwn?.(wish as never);
    const reported = new Set<boolean>();
    // Asked at each update, including those where the team's projects may not be in the store yet.
    window.projects.store.subscribe(() => reported.add(window.projects.isDeleted('ours')));
    await window.sync.syncSupabaseProjects();
    expect(reported).toEqual(new Set([false]));
    // Shows that the answer can be true at all once the lists are loaded.
    expect(window.projects.isDeleted('gone')).toBe(true);
  });

  it('does not show the projects of an account that has signed out', async () => {
    const window = createTestWindow([folder('p', 'a')]);
    // Not awaited, so the account changes while the read is still under way.
    const reading = window.sync.syncSupabaseProjects();
    setCurrentAccount({ userId: 'other', sessionIncarnation: 2 });
    expect(await reading).toMatchObject({ skipped: true });
    expect(listed(window)).toEqual([]);
  });
});

it('restores the tabs of listed boards, and those of lists that are not loaded yet', () => {
  const tabs = ['a', 'gone', 'team'].map((boardId) => ({ boardId, projId: 'old' }));
  const preferredSession = { openTabs: tabs, currentBoardId: 'gone' } as never;
  const remoteProjects = [folder('p', 'a')];
  // 'gone' was current but is not listed, so 'a' takes its place, and its tab gets the project
  // that lists it now, 'p' instead of 'old'. Without local projects, 'team' is unknown and
  // dropped.
  expect(chooseBootSession({ remoteProjects, localProjects: [], preferredSession })).toMatchObject({
    sessionSource: 'remote',
    session: { currentBoardId: 'a', openTabs: [{ boardId: 'a', projId: 'p' }] },
  });
  const localProjects = [folder('p', 'a'), folder('t', 'team')];
  // The local list still knows 'team', so its tab survives, yet the projects returned are the
  // remote ones.
  expect(chooseBootSession({ remoteProjects, localProjects, preferredSession })).toMatchObject({
    sessionSource: 'local',
    projects: remoteProjects,
    session: { openTabs: [{ boardId: 'a' }, { boardId: 'team', projId: 't' }] },
  });
});

it('rejects a team list that contains a board twice', () => {
  const team = (id: string, board: string) => ({ ...folder(id, board), scopeType: 'team' });
  // The personal project is left out before duplicates are looked for, so 'a' counts once. Below,
  // a repeated board id or a repeated project id makes the whole list invalid.
  expect(collectTeamProjects([team('t', 'a'), folder('p', 'a')])).toHaveLength(1);
  expect(collectTeamProjects([team('t', 'a'), team('u', 'a')])).toBeNull();
  expect(collectTeamProjects([team('t', 'a'), team('t', 'b')])).toBeNull();
});
