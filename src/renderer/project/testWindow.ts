/** For tests: the projects of a window, with a main process that answers from a list of folders. */
import { vi } from 'vitest';
import type { ProjectRecord } from '../../shared/board/records.ts';
import type { Calls } from '../../shared/channels/index.ts';
import { setCurrentAccount } from '../bridge/account.ts';
import type { InvokeMain } from '../bridge/index.ts';
import { createBoardRows } from './saving/boardRows.ts';
import { createTestLocalBodies } from './saving/testRow.ts';
import { createProjectStore } from './state/projectStore.ts';
import { createProjectsStorage } from './state/projectsPayload.ts';
import { createTabSessions } from './state/tabSession.ts';
import { createOwnedProjectSync } from './sync/projectSync.ts';

/**
 * The argument type `never` lets handlers with different parameter types share one map. The call
 * in `invoke` has to cast its argument for the same reason.
 */
type Answers = { [Name in keyof Calls]?: (argument: never) => unknown };

/**
 * The tab sessions and the sync share one mocked `invoke`, so its recorded calls show what both
 * asked the main process for.
 */
export function createTestWindow(folders: ProjectRecord[] = []) {
  // A call that goes to the bridge directly, not through the injected `invoke`, stays pending: it
  // neither resolves nor rejects.
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, on: () => () => {}, invoke: () => new Promise(() => {}) });
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  // The folders are read and cloned at the time of the call. A test can thus replace
  // `server.folders` later, and changes to a received list don't reach the server's copy.
  const server = { folders };
  const answers: Answers = {
    'project:get-all': ({ sharedOnly }: { sharedOnly?: boolean }) =>
      sharedOnly ? [] : structuredClone(server.folders),
    'project:list-deleted-board-ids': () => ({ success: true, boardIds: [], hiddenBoardIds: [] }),
    'project-session:upsert': () => ({ success: true }),
  };
  // Answers are also looked up per call, so a test can swap one after setup. A channel without an
  // answer resolves to undefined.
  const invoke = vi.fn(async (channel: keyof Calls, argument: unknown) => answers[channel]?.(argument as never));
  const stored = new Map<string, string>();
  const storage = createProjectsStorage({
    storage: () => ({
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    }),
  });
  const tabSessions = createTabSessions({
    invoke: invoke as unknown as InvokeMain,
    invokeSync: (() => ({ success: true })) as never,
  });
  const projects = createProjectStore({
    tabSessions,
    storage,
    mirror: { schedule: () => {}, run: async () => ({ success: true }) },
  });
  const rows = createBoardRows();
  const localBodies = createTestLocalBodies();
  // An object rather than a number, so that a test can raise the count after the sync was created.
  const changes = { count: 0 };
  const sync = createOwnedProjectSync({
    projects,
    tabSessions,
    rows,
    localBodies,
    runWithSupabaseMirrorWriteQueue: (task) => task(),
    changeCount: () => changes.count,
    onListed: () => {},
    markStartup: () => {},
    invoke: invoke as unknown as InvokeMain,
  });
  return { server, answers, invoke, stored, storage, projects, rows, localBodies, changes, sync };
}
