/*
 * Checks which board ends up in front when tab sessions are built, read back or written, and when
 * tabs are closed or boards are deleted or created. The session cases sign in an account first and
 * can pass their own invoke functions, so that they control when a write finishes. The plan cases
 * start from one project whose boards a, b and c are all open, and change only what they examine.
 * The last case covers how stored project state is normalized.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { normalizeProjectsState } from './projectsState.ts';
import { planBoardDeleteTabs, planCreatedBoardActivation, planTabClose } from './tabPlans.ts';
import { createTabSessions, normalizeStoredTabSession } from './tabSession.ts';

const tab = (boardId: string) => ({ boardId, projId: 'p' });
const board = (id: string): BoardRecord => ({ id, name: id, bodyLoaded: false });
const projects: ProjectRecord[] = [{ id: 'p', name: 'P', boards: ['a', 'b', 'c'].map(board) }];
const openTabs = ['a', 'b', 'c'].map(tab);
const front = (currentBoardId: string | null) => ({ projects, openTabs, currentBoardId, currentProjectId: 'p' });

describe('tab sessions', () => {
  beforeEach(() => {
    vi.stubGlobal('tarvexbrdBridge', {});
    setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  });
  afterEach(() => void vi.unstubAllGlobals());

  it('activate only a board with a tab, and get a higher sequence number than all earlier ones', () => {
    const { buildTabSession } = createTabSessions();
    // No tab has the board 'gone', so the first tab takes its place.
    expect(buildTabSession('gone', openTabs)).toMatchObject({
      currentBoardId: 'a',
      currentProjectId: 'p',
      sequence: 1,
    });
    // Without tabs there is nothing to activate, not even the requested board.
    expect(buildTabSession('a', [])).toMatchObject({ currentBoardId: null, currentProjectId: null });
    // Numbers continue from the highest one seen: the builds here get 1, 2, 500 and then 501.
    // Merely counting the builds would give 4.
    buildTabSession('a', openTabs, { sequence: 500 });
    expect(buildTabSession('a', openTabs).sequence).toBe(501);
  });

  it('are empty for an empty list, and null for a record without a list', () => {
    expect(normalizeStoredTabSession({ openTabs: [] })).toMatchObject({ openTabs: [], currentBoardId: null });
    expect(normalizeStoredTabSession({ sequence: 3 })).toBeNull();
    // The second tab has no projId and is dropped. The time is one second after the epoch, hence
    // 1,000 ms, and a sequence that is not a number becomes 0.
    const stored = { openTabs: [tab('a'), { boardId: 'b' }], saved_at: '1970-01-01T00:00:01.000Z', sequence: 'x' };
    expect(normalizeStoredTabSession(stored)).toMatchObject({ openTabs: [tab('a')], savedAt: 1_000, sequence: 0 });
  });

  // Each row holds the title, the user who is signed in while the first write still waits, and the
  // board that must be stored at the end.
  it.each([
    ['are never overwritten by an older, slower write', 'u', 'b'],
    ['are not written after another account has signed in', 'next', 'a'],
  ])('%s', async (_, userId, lastWritten) => {
    let stored: unknown = null;
    const slow = Promise.withResolvers<void>();
    const invoke = vi.fn(async (_channel, { session }) => {
      // Only the first call waits. The mock records a call before it runs the function, so the
      // length is already 1 here.
      if (invoke.mock.calls.length === 1) await slow.promise;
      stored = session;
      return { success: true, source: 'sqlite-local', session };
    });
    const sessions = createTabSessions({
      invoke: invoke as never,
      invokeSync: ((_channel: string, { session }: { session: unknown }) => {
        stored = session;
        return { success: true, session };
      }) as never,
    });
    const write = (boardId: string) =>
      sessions.persistBackendTabSession(sessions.commitTabSessionSync(sessions.buildTabSession(boardId, openTabs)));
    const writes = [write('a'), write('b')];
    // Both writes have been requested, and the first is still held back. For 'u' only the
    // incarnation changes, so b is written after a. For 'next', the write of a, which is already
    // under way, still finishes, but b is no longer sent.
    setCurrentAccount({ userId, sessionIncarnation: 2 });
    slow.resolve();
    await Promise.all(writes);
    expect(stored).toMatchObject({ currentBoardId: lastWritten });
  });
});

describe('tab plans', () => {
  it('activate the neighboring tab when a tab is closed', () => {
    // The tab on the right moves up. If there is none, as for c below, the one on the left does.
    // Closing a tab in the background leaves the front board as it is.
    expect(planTabClose({ ...front('b'), boardId: 'b' })).toMatchObject({ nextBoardId: 'c', saveTargetBoardId: 'b' });
    expect(planTabClose({ ...front('c'), boardId: 'c' })).toMatchObject({ nextBoardId: 'b' });
    expect(planTabClose({ ...front('a'), boardId: 'b' })).toMatchObject({
      nextBoardId: 'a',
      fallbackTab: null,
      saveTargetBoardId: 'a',
    });
  });

  it('switch from a deleted board to one that still exists', () => {
    const plan = (more: object) => planBoardDeleteTabs({ ...front('c'), projId: 'p', boardId: 'c', ...more });
    expect(plan({})).toMatchObject({ nextBoardId: 'b', nextTabs: [tab('a'), tab('b')] });
    // No board is listed any more, so the tabs of a and b go as well.
    expect(plan({ projects: [] })).toMatchObject({ nextBoardId: null, nextTabs: [] });
    expect(plan({ boardId: 'a' })).toMatchObject({ nextBoardId: 'c', isActiveDelete: false });
  });

  it('open a created board only if the user has not switched to another one', () => {
    // The front board is a. A sourceBoardId of 'b' therefore means that the user has moved on
    // since the creation began, and the tabs stay unchanged.
    const create = (sourceBoardId: string, targetProjectId = 'p') =>
      planCreatedBoardActivation({ ...front('a'), targetProjectId, board: board('new'), sourceBoardId });
    expect(create('a')).toMatchObject({ ok: true, nextBoardId: 'new', shouldOpenBoard: true });
    expect(create('b')).toMatchObject({ ok: true, nextBoardId: 'a', nextTabs: openTabs });
    expect(create('a', 'gone')).toEqual({ ok: false, reason: 'target_project_missing', nextProjects: projects });
  });
});

it('keeps an explicit null as the current project', () => {
  const state = (more: object) => normalizeProjectsState({ projects, ...more });
  // A missing key falls back to a project, whereas a stored null means that none was selected.
  expect(state({})?.currentProjectId).toBe('p');
  expect(state({ currentProjectId: null })?.currentProjectId).toBeNull();
  // The later entry for a replaces the earlier one, so the order '7' is lost and 'x' becomes 0.
  // The entry without a projId is dropped.
  const sessions = [
    { boardId: 'a', projId: 'p', display_order: '7' },
    { boardId: 'a', projId: 'q', display_order: 'x' },
    { boardId: 'b' },
  ];
  expect(state({ boardSessions: sessions })?.boardSessions).toEqual({
    a: { boardId: 'a', projId: 'q', display_order: 0, last_accessed_at: null, closed_at: null },
  });
});
