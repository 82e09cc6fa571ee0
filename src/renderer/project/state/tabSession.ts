/**
 * Stores which boards are open as tabs and which one is active. The main process keeps the record that arrives last, so
 * this window has to make sure that the newest one does.
 */

import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import type { OpenTab, ProjectSessionCalls, TabSessionInput } from '../../../shared/channels/projectSession.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { isRecord, recordOf } from '../../../shared/records/looseValues.ts';
import {
  currentExpectedUserId,
  hasDesktopBridge,
  type InvokeMain,
  invokeMain,
  invokeMainSync,
} from '../../bridge/index.ts';

export type { OpenTab };

export interface TabSession {
  /** The board of an open tab; both are null if there are no tabs. */
  currentProjectId: string | null;
  currentBoardId: string | null;
  openTabs: OpenTab[];
  /**
   * Milliseconds since the epoch, or 0 for a stored record without a usable time.
   */
  savedAt: number;
  /** Increases with every change in this window. */
  sequence: number;
  /** The reason for writing it. */
  reason: string | null;
  source: string;
}

/**
 * The times and the sequence are unknown because they may arrive as numbers or texts. If both
 * spellings of the time are usable, savedAt wins.
 */
export interface TabSessionOptions {
  savedAt?: unknown;
  saved_at?: unknown;
  sequence?: unknown;
  reason?: string | null;
  source?: string;
}

type StoredAnswer = ProjectSessionCalls['project-session:get']['answer'];

const WARNING = '[tab-session]';

export function createTabSessions({
  invoke = invokeMain,
  invokeSync = invokeMainSync,
}: {
  invoke?: InvokeMain;
  invokeSync?: typeof invokeMainSync;
} = {}) {
  // Shared by building and reading: after a stored record with sequence 41 is adopted, the next
  // session built here gets 42.
  let highestSequence = 0;
  // The account is kept with the session, because it may have changed by the time the session is
  // sent.
  let newest: { session: TabSession; userId: string | null } | null = null;
  // The running send, or null. It lets overlapping calls share one loop instead of racing each
  // other.
  let sending: Promise<void> | null = null;

  function buildTabSession(
    currentBoardId: string | null,
    openTabs: unknown,
    options: TabSessionOptions = {},
  ): TabSession {
    const tabs = normalizeOpenTabs(openTabs);
    // Building already uses up a number, even if the session is never committed. With 7 as the
    // highest, a call without a sequence gets 8; an explicit 3 stays 3 and leaves the highest at
    // 7.
    const sequence = numberOf(options.sequence) ?? highestSequence + 1;
    highestSequence = Math.max(highestSequence, sequence);
    return {
      ...frontOf(tabs, currentBoardId),
      openTabs: tabs,
      savedAt: timeOf(options.savedAt) ?? timeOf(options.saved_at) ?? Date.now(),
      sequence,
      reason: options.reason ?? null,
      source: options.source || 'renderer',
    };
  }

  /** Keeps the next sequence number above that of the stored record. */
  function adoptStored(answer: StoredAnswer): TabSession | null {
    // The answer either wraps the record in a session field or is the record itself.
    const session = normalizeStoredTabSession('session' in answer ? answer.session : answer);
    if (session) highestSequence = Math.max(highestSequence, session.sequence);
    return session;
  }

  // Turns a refusal or an exception into a warning and null, so callers need no error handling.
  // Without the desktop bridge, it returns null silently and never calls ask.
  function askSync(action: 'read' | 'write', ask: () => StoredAnswer): TabSession | null {
    if (!hasDesktopBridge()) return null;
    try {
      const answer = ask();
      if (answer.success) return adoptStored(answer);
      console.warn(`${WARNING} durable sync ${action} failed:`, refusalOf(answer));
    } catch (error) {
      console.warn(`${WARNING} durable sync ${action} failed:`, messageOf(error));
    }
    return null;
  }

  function readTabSessionSync(): TabSession | null {
    const expectedUserId = currentExpectedUserId();
    return askSync('read', () => invokeSync('project-session:get-local-sync', { expectedUserId }));
  }

  function writeTabSessionSync(session: TabSession | null): TabSession | null {
    if (!session) return null;
    const expectedUserId = currentExpectedUserId();
    return askSync('write', () =>
      invokeSync('project-session:upsert-local-sync', { session: sendingFormOf(session), expectedUserId }),
    );
  }

  // Returns a refusal to the caller after logging it, but null if the call throws or there is
  // nothing to send. Unlike the synchronous write, it does not adopt the answer's sequence.
  async function writeTabSession(session: TabSession | null): Promise<StoredAnswer | null> {
    if (!hasDesktopBridge() || !session) return null;
    try {
      const expectedUserId = currentExpectedUserId();
      const answer = await invoke('project-session:upsert', { session: sendingFormOf(session), expectedUserId });
      if (!answer.success) console.warn(`${WARNING} backend write failed:`, refusalOf(answer));
      return answer;
    } catch (error) {
      console.warn(`${WARNING} backend write failed:`, messageOf(error));
      return null;
    }
  }

  /** If a newer record was set while writing, writes that one as well, so that the newest always wins. */
  async function sendNewest(): Promise<void> {
    let sent: typeof newest;
    do {
      // The loop compares by identity. If sessions 6 and 7 are noted while 5 is being written,
      // newest differs from sent, so the next round sends 7 and skips 6. It ends once nothing was
      // noted during a round.
      sent = newest;
      // Don't write the tabs of an account that has signed out meanwhile.
      if (sent && sent.userId === currentExpectedUserId()) await writeTabSession(sent.session);
    } while (newest !== sent);
  }

  function note(session: TabSession): void {
    newest = { session, userId: currentExpectedUserId() };
  }

  return {
    buildTabSession,
    readTabSessionSync,
    writeTabSessionSync,
    writeTabSession,
    /** Saves the record in the main process before returning. */
    commitTabSessionSync(session: TabSession): TabSession {
      // Noted before the write, so an asynchronous send already running picks this session up even
      // if the synchronous write fails.
      note(session);
      writeTabSessionSync(session);
      return session;
    },
    /** Saves the same record again asynchronously, which also refreshes the sign-in. */
    persistBackendTabSession(session: TabSession): Promise<void> {
      // A session that was just committed has an equal sequence, so it is not noted again and
      // keeps the account it was committed under. An older session cannot displace a newer one.
      if (!newest || session.sequence > newest.session.sequence) note(session);
      // Starts a loop only if none is running. Clearing the field at the end lets the next call
      // start a new one.
      sending ??= sendNewest().finally(() => {
        sending = null;
      });
      return sending;
    },
  };
}

export type TabSessions = ReturnType<typeof createTabSessions>;

export const tabSessions = createTabSessions();

/** Returns null if the record has no tab list. An empty list is valid. */
export function normalizeStoredTabSession(record: unknown): TabSession | null {
  if (!isRecord(record)) return null;
  const openTabs = normalizeOpenTabs(record.openTabs);
  // Normalizing also yields an empty list for a missing one, so the raw value decides whether the
  // record is valid.
  if (openTabs.length === 0 && !Array.isArray(record.openTabs)) return null;
  return {
    ...frontOf(openTabs, record.currentBoardId),
    openTabs,
    savedAt: timeOf(record.savedAt) ?? timeOf(record.saved_at) ?? 0,
    sequence: numberOf(record.sequence) ?? 0,
    reason: typeof record.reason === 'string' ? record.reason : null,
    source: typeof record.source === 'string' && record.source ? record.source : 'renderer',
  };
}

/** Removes duplicate boards, and entries without both ids. */
export function normalizeOpenTabs(value: unknown): OpenTab[] {
  const tabs = new Map<string, OpenTab>();
  for (const entry of Array.isArray(value) ? value : []) {
    const { boardId, projId } = recordOf(entry);
    if (typeof boardId !== 'string' || typeof projId !== 'string' || !boardId || !projId) continue;
    // The first entry of a board wins and keeps its position: b1 in p1, b2 in p1, b1 in p2 gives
    // b1 in p1, then b2 in p1.
    if (!tabs.has(boardId)) tabs.set(boardId, { boardId, projId });
  }
  return [...tabs.values()];
}

export interface FirstBoardSession {
  currentProjectId: string | null;
  currentBoardId: string | null;
  openTabs: OpenTab[];
  activeBoard: BoardRecord | null;
}

/**
 * Skips folders without boards and opens the first board found as the only tab. If there is none,
 * the ids are null and the tab list is empty.
 */
export function pickFirstBoardSession(projects: readonly ProjectRecord[] | null | undefined): FirstBoardSession {
  for (const project of Array.isArray(projects) ? (projects as readonly ProjectRecord[]) : []) {
    const [activeBoard] = project.boards ?? [];
    if (!activeBoard) continue;
    const tab = { boardId: activeBoard.id, projId: project.id };
    return { currentProjectId: project.id, currentBoardId: activeBoard.id, openTabs: [tab], activeBoard };
  }
  return { currentProjectId: null, currentBoardId: null, openTabs: [], activeBoard: null };
}

function frontOf(tabs: readonly OpenTab[], boardId: unknown): Pick<TabSession, 'currentProjectId' | 'currentBoardId'> {
  // A board without a tab cannot be active, so the first tab takes its place. Both ids come from
  // the same tab and therefore always match.
  const front = tabs.find((tab) => tab.boardId === boardId) ?? tabs[0];
  return { currentProjectId: front?.projId ?? null, currentBoardId: front?.boardId ?? null };
}

/**
 * The reason stays in this window; the main process receives the other fields.
 */
function sendingFormOf({ reason: _, ...session }: TabSession): TabSessionInput {
  return session;
}

function refusalOf(answer: StoredAnswer): unknown {
  const { error, reason } = recordOf(answer);
  return error || reason || answer;
}

/** Accepts milliseconds or a date text. */
function timeOf(value: unknown): number | null {
  // Only a text that is not a number is parsed as a date. A text of digits counts as milliseconds,
  // and an unreadable date gives NaN, which numberOf turns into null.
  if (typeof value === 'string' && Number.isNaN(Number(value))) return numberOf(Date.parse(value));
  return numberOf(value);
}

function numberOf(value: unknown): number | null {
  // Number would turn null and blank texts into 0, so they are rejected before the conversion.
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}
