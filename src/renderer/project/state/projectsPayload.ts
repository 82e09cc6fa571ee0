/**
 * Stores the account's folders, rows and tabs in the page's local storage, so that the next start can show them before
 * the server responds. Board contents are too large for it; `localBodies` stores them.
 */

import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import { stripBoardBodyFields } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { type AccountScope, captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import { normalizeProjectsState, type ProjectsState } from './projectsState.ts';
import { normalizeStoredTabSession, type TabSession } from './tabSession.ts';

export interface ProjectsPayload extends ProjectsState {
  userId: string;
  /** The newest tabs when this was written. */
  tabSession: TabSession | null;
}

export type PayloadWrite =
  { ok: true } | { ok: false; code: string; reason: 'account' | 'serialize' | 'write'; error?: string };

const STORAGE_KEY = 'tarvexbrd.projects';
const WRITE_TIMES = { delayMs: 800, maxWaitMs: 5_000 };

export function createProjectsStorage({
  storage = () => localStorage,
}: {
  storage?: () => Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
} = {}) {
  let waiting: { payload: ProjectsPayload; scope: AccountScope } | null = null;
  const writing = createDebouncedRun(flush, WRITE_TIMES);

  /** Returns null if nothing is stored, if it belongs to another account, or if it cannot be read. */
  function loadFromStorage(): ProjectsPayload | null {
    const { userId } = captureAccountScope();
    if (waiting?.payload.userId === userId) return waiting.payload;
    try {
      const stored: unknown = JSON.parse(storage().getItem(STORAGE_KEY) ?? 'null');
      const state = isRecord(stored) && stored.userId === userId ? normalizeProjectsState(stored) : null;
      return state && { ...state, userId: String(userId), tabSession: tabSessionOf(stored) };
    } catch (error) {
      console.warn('[Storage] the stored projects could not be read:', messageOf(error));
      return null;
    }
  }

  function buildProjectStoragePayload(state: ProjectsState, session: TabSession | null): ProjectsPayload {
    const { userId } = captureAccountScope();
    return { ...state, projects: state.projects.map(withoutBodies), userId: String(userId), tabSession: session };
  }

  function writeProjectLocalPayloadNow(payload: ProjectsPayload): PayloadWrite {
    if (payload.userId !== captureAccountScope().userId) {
      return { ok: false, code: 'close_account_scope_changed', reason: 'account' };
    }
    let text: string;
    try {
      text = JSON.stringify(payload);
    } catch (error) {
      return { ok: false, code: 'close_local_serialize_failed', reason: 'serialize', error: messageOf(error) };
    }
    try {
      storage().setItem(STORAGE_KEY, text);
      return { ok: true };
    } catch (error) {
      return { ok: false, code: 'close_local_write_failed', reason: 'write', error: messageOf(error) };
    }
  }

  function discardPendingProjectLocalPayload(): void {
    writing.cancel();
    waiting = null;
  }

  function flush(): void {
    const payload = waiting && isAccountScopeCurrent(waiting.scope) ? waiting.payload : null;
    discardPendingProjectLocalPayload();
    const written = payload && writeProjectLocalPayloadNow(payload);
    if (written && !written.ok) console.error('[Storage] Save failed:', written.error, '(the storage may be full)');
  }

  return {
    loadFromStorage,
    buildProjectStoragePayload,
    writeProjectLocalPayloadNow,
    discardPendingProjectLocalPayload,
    /** Writes a pending payload immediately. */
    flush,
    /** Writes the payload after a short delay. A newer payload replaces a pending one. */
    writeDeferred(payload: ProjectsPayload): void {
      waiting = { payload, scope: captureAccountScope() };
      writing.schedule();
    },
    writeProjectsStateForClose(state: ProjectsState, session: TabSession | null): PayloadWrite {
      const written = writeProjectLocalPayloadNow(buildProjectStoragePayload(state, session));
      if (written.ok) discardPendingProjectLocalPayload();
      return written;
    },
    clear(): void {
      discardPendingProjectLocalPayload();
      storage().removeItem(STORAGE_KEY);
    },
  };
}

export type ProjectsStorage = ReturnType<typeof createProjectsStorage>;

export const projectsStorage = createProjectsStorage();

/** Returns the stored tab session, or one that is built from the tabs of the payload. */
export function readBestLocalTabSession(payload: ProjectsPayload | null): TabSession | null {
  return payload?.tabSession ?? normalizeStoredTabSession(payload);
}

function tabSessionOf(stored: unknown): TabSession | null {
  return isRecord(stored) ? normalizeStoredTabSession(stored.tabSession) : null;
}

function withoutBodies(project: ProjectRecord): ProjectRecord {
  return { ...project, boards: project.boards.map((board) => ({ ...stripBoardBodyFields(board), bodyLoaded: false })) };
}
