/**
 * Sends unsynced edits of boards that are not open, for example after a crash or after closing a board offline. Open boards
 * save themselves.
 */

import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type AccountScope, captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import type { LocalBodyInfo } from './localBodies.ts';

export interface BoardMirrorResult {
  boardId: ProjectId;
  status: 'pending' | 'saved' | 'unchanged-confirmed';
  /**
   * If false, a pending board is not tried again by the timer.
   */
  retryable: boolean;
  reason: string | null;
}

export interface MirrorResult {
  /**
   * False if listing or saving threw. Then `boardResults` is empty, even if earlier copies were
   * saved.
   */
  success: boolean;
  boardResults: BoardMirrorResult[];
  error?: string;
}

export type MirrorListener = (result: MirrorResult, run: { readonly transientRetry: boolean }) => void;

export interface ProjectMirrorOptions {
  /** Lists the copies with unsynced edits, except those of open boards. */
  unsynced: (userId: string) => Promise<LocalBodyInfo[]>;
  saveUnsynced: (copy: LocalBodyInfo) => Promise<Omit<BoardMirrorResult, 'boardId'>>;
  /** Must not run while the project list is being read, which would see half of the changes. */
  enqueue: <Result>(task: () => Promise<Result>) => Promise<Result>;
}

const SCHEDULE_TIMES = { delayMs: 3_000, maxWaitMs: 20_000 };
const RETRY_DELAY_MS = 15_000;
/**
 * Counts the retries after the first run. At 15 seconds each, they go on for about 10 minutes plus
 * the time of the runs.
 */
const MOST_ATTEMPTS = 40;

export function createProjectMirror({ unsynced, saveUnsynced, enqueue }: ProjectMirrorOptions) {
  // The key is the board ID, which several copies can share, so they have one entry and one count
  // together.
  const retries = new Map<string, { reason: string | null; attempt: number }>();
  const listeners = new Set<MirrorListener>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const scheduled = createDebouncedRun(() => void run(), SCHEDULE_TIMES);

  async function mirror(userId: string, boardIds: readonly string[] | undefined): Promise<MirrorResult> {
    try {
      // Without `boardIds`, all copies pass. An empty list lets none pass.
      const copies = (await unsynced(userId)).filter(({ boardId }) => boardIds?.includes(boardId) ?? true);
      const boardResults: BoardMirrorResult[] = [];
      for (const copy of copies) boardResults.push({ boardId: copy.boardId, ...(await saveUnsynced(copy)) });
      return { success: true, boardResults };
    } catch (error) {
      return { success: false, boardResults: [], error: messageOf(error) };
    }
  }

  async function runProjectMirrorWithRetry(
    { userId }: { userId: string },
    context: AccountScope,
    { retryBoardIds }: { retryBoardIds?: readonly string[] } = {},
  ): Promise<MirrorResult> {
    const result = await enqueue(() => mirror(userId, retryBoardIds));
    // The account changed during the run. Retries, timer and listeners are left alone, because
    // they would act for the previous account.
    if (!isAccountScopeCurrent(context)) return result;
    // Read the counts before the entries are deleted below. A run without `retryBoardIds` finds
    // none here, so its boards start again at 0.
    const attempts = new Map(retryBoardIds?.map((boardId) => [boardId, retries.get(boardId)?.attempt]));
    // A project with several boards has several results. One board that was saved must not end the retries of another.
    for (const { boardId } of result.boardResults) retries.delete(boardId);
    // This needs a second loop: with results pending and saved for the same board ID, deleting in
    // the same pass would drop the entry just set.
    for (const { boardId, status, retryable, reason } of result.boardResults) {
      const attempt = attempts.get(boardId) ?? 0;
      if (status === 'pending' && retryable && attempt < MOST_ATTEMPTS) retries.set(boardId, { reason, attempt });
    }
    clearTimeout(timer);
    // One timer serves all entries. It starts anew after each run, also for boards that this run
    // did not cover.
    if (retries.size > 0) timer = setTimeout(() => retry(userId, context), RETRY_DELAY_MS);
    tell(result, retryBoardIds !== undefined);
    return result;
  }

  function retry(userId: string, context: AccountScope): void {
    // Count before the run starts, because it copies these numbers. An entry at 39 becomes 40
    // here, and if that run is refused too, the board is dropped.
    for (const entry of retries.values()) entry.attempt += 1;
    void runProjectMirrorWithRetry({ userId }, context, { retryBoardIds: [...retries.keys()] });
  }

  function tell(result: MirrorResult, transientRetry: boolean): void {
    // Iterates over a copy, so listeners can subscribe or unsubscribe while they are called.
    for (const listener of [...listeners]) {
      try {
        listener(result, Object.freeze({ transientRetry }));
      } catch {
        // A failing listener must not stop the saving.
      }
    }
  }

  async function run(): Promise<MirrorResult> {
    // This run covers all copies, so a scheduled one that is still waiting is not needed.
    scheduled.cancel();
    const context = captureAccountScope();
    const { userId } = context;
    // Without a user, nothing is listed and no listener is called.
    return userId ? runProjectMirrorWithRetry({ userId }, context) : { success: true, boardResults: [] };
  }

  return {
    runProjectMirrorWithRetry,
    run,
    schedule: scheduled.schedule,
    subscribe(listener: MirrorListener): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    stop(): void {
      scheduled.cancel();
      clearTimeout(timer);
      retries.clear();
    },
  };
}
