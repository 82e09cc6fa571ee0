/**
 * Completes uploads that no window continues, for example after a quit, a crash, standby or a network failure. Images
 * that were dropped here then appear on the account's other computers even if the board is not opened again.
 */
import { codeOf } from '../../../../shared/errors/codedError.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../supabase/auth/authSessionProvider.ts';
import { finishInterruptedUploads } from '../assets/upload/interruptedUploads.ts';
import type { AssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import type { AssetLocalFirstUploadCoordinator } from './assetLocalFirstUploadCoordinator.ts';
import { isUnfinished } from './localFirstOutboxRecord.ts';

/** Waits for the start, and for windows that open their boards. */
const FIRST_PASS_DELAY_MS = 5_000;
/** If there is nothing to do, a pass only reads two small folders. */
const PASS_INTERVAL_MS = 60_000;
/**
 * This is one hour. The server may accept a refused upload later, for example when the account has free storage again.
 */
const MOST_PASSES_BETWEEN_TRIES = 60;

export interface UnfinishedUploadsOptions {
  outbox: Pick<AssetLocalFirstOutbox, 'list'>;
  coordinator: Pick<AssetLocalFirstUploadCoordinator, 'continueUpload'>;
  sessions?: Pick<
    AuthSessionProvider,
    'isCurrentSessionUsable' | 'captureAccountScope' | 'isAccountScopeCurrent' | 'getSessionIncarnation'
  >;
  finishInterrupted?: typeof finishInterruptedUploads;
}

export function createUnfinishedUploads({
  outbox,
  coordinator,
  sessions = authSessionProvider,
  finishInterrupted = finishInterruptedUploads,
}: UnfinishedUploadsOptions) {
  /** By operation id. Every refusal doubles the delay before the next attempt. */
  const refused = new Map<string, { times: number; nextPass: number }>();
  /** Uploads in the recovery journal: those of earlier runs, and those that lose the connection during this one. */
  let interrupted = { times: 0, nextPass: 0 };
  let passes = 0;
  let lastIncarnation = 0;
  let isRunning = false;

  async function pass(): Promise<void> {
    const scope = sessions.captureAccountScope();
    if (isRunning || !scope.userId || !sessions.isCurrentSessionUsable()) return;
    isRunning = true;
    passes += 1;
    try {
      await continueUploads(scope, scope.userId);
    } catch (error) {
      console.warn('[asset:local-first] unfinished uploads deferred:', codeOf(error) ?? error);
    } finally {
      isRunning = false;
    }
  }

  async function continueUploads(scope: AccountScope, userId: string): Promise<void> {
    const { records } = await outbox.list(userId);
    const incarnation = sessions.getSessionIncarnation();
    if (incarnation !== lastIncarnation) {
      lastIncarnation = incarnation;
      refused.clear();
      interrupted = { times: 0, nextPass: 0 };
    }
    if (passes >= interrupted.nextPass) {
      const { times } = interrupted;
      // Schedule the next attempt first. A damaged journal throws an error, which would otherwise end every pass here.
      interrupted = { times: times + 1, nextPass: passes + passesAfter(times) };
      const ownWrites = new Set(records.map(({ writeId }) => writeId));
      const { refused: refusals } = await finishInterrupted(scope, {
        isResumedElsewhere: (writeId) => ownWrites.has(writeId),
      });
      // Otherwise, images would wait for up to an hour after a long time without a connection.
      if (refusals === 0) interrupted = { times: 0, nextPass: passes + 1 };
    }
    // Sort by the last attempt, oldest first, so that an upload that ends every pass does not block the others.
    const waiting = records.filter(isUnfinished).sort((a, b) => Date.parse(a.updatedAt) - Date.parse(b.updatedAt));
    for (const record of waiting) {
      const { times, nextPass } = refused.get(record.operationId) ?? { times: 0, nextPass: 0 };
      if (passes < nextPass) continue;
      if (!sessions.isAccountScopeCurrent(scope)) return;
      const outcome = await coordinator.continueUpload(record, scope);
      if (outcome?.state !== 'failed') continue;
      // Without a network, the other uploads would fail as well.
      if (outcome.errorCode === 'asset_local_first_remote_uncertain') return;
      refused.set(record.operationId, { times: times + 1, nextPass: passes + passesAfter(times) });
    }
  }

  return {
    pass,
    /** The timers do not keep the process alive. */
    start(): void {
      setTimeout(pass, FIRST_PASS_DELAY_MS).unref();
      setInterval(pass, PASS_INTERVAL_MS).unref();
    },
  };
}

/** Returns the number of passes to wait after a failure. */
function passesAfter(failures: number): number {
  return Math.min(2 ** failures, MOST_PASSES_BETWEEN_TRIES);
}
