/**
 * Brings uploads to their end that no window brings there: after a quit or a crash, a closed lid or a dead network. A
 * picture that was dropped here is found on the account's other computers without anybody opening its board again.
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

/** The start and the windows that open their boards go first. */
const FIRST_PASS_DELAY_MS = 5_000;
/** With nothing left to do a pass reads one small folder. */
const PASS_INTERVAL_MS = 60_000;
/** An hour. What the server refuses now it may take later, as when the account has room again. */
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
  /** By operation. Every refusal doubles the wait for the next try. */
  const refused = new Map<string, { times: number; nextPass: number }>();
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
      const ownWrites = new Set(records.map(({ writeId }) => writeId));
      await finishInterrupted(scope, { isResumedElsewhere: (writeId) => ownWrites.has(writeId) });
    }
    // The one tried last goes last: an upload that ends every pass must not keep the others waiting behind it.
    const waiting = records.filter(isUnfinished).sort((a, b) => Date.parse(a.updatedAt) - Date.parse(b.updatedAt));
    for (const record of waiting) {
      const { times, nextPass } = refused.get(record.operationId) ?? { times: 0, nextPass: 0 };
      if (passes < nextPass) continue;
      if (!sessions.isAccountScopeCurrent(scope)) return;
      const outcome = await coordinator.continueUpload(record, scope);
      if (outcome?.state !== 'failed') continue;
      // Without a network none of the others would get through.
      if (outcome.errorCode === 'asset_local_first_remote_uncertain') return;
      const wait = Math.min(2 ** times, MOST_PASSES_BETWEEN_TRIES);
      refused.set(record.operationId, { times: times + 1, nextPass: passes + wait });
    }
  }

  return {
    pass,
    /** Neither timer keeps the program alive. */
    start(): void {
      setTimeout(pass, FIRST_PASS_DELAY_MS).unref();
      setInterval(pass, PASS_INTERVAL_MS).unref();
    },
  };
}
