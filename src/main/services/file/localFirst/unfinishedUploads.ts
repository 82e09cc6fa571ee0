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
import { finishInterruptedUploads } from '../assets/interruptedUploads.ts';
import type { AssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import type { AssetLocalFirstUploadCoordinator } from './assetLocalFirstUploadCoordinator.ts';

/** The start and the windows that open their boards go first. */
const FIRST_PASS_DELAY_MS = 5_000;
/** With nothing left to do a pass reads one small folder. */
const PASS_INTERVAL_MS = 60_000;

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
  /** The server refused them. It may have been for the lease or the address that ran out meanwhile, so once more. */
  const refused = new Set<string>();
  let lastIncarnation = 0;
  let isRunning = false;

  async function pass(): Promise<void> {
    const scope = sessions.captureAccountScope();
    if (isRunning || !scope.userId || !sessions.isCurrentSessionUsable()) return;
    isRunning = true;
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
    for (const record of records) {
      if (refused.has(record.operationId)) continue;
      if (!sessions.isAccountScopeCurrent(scope)) return;
      const outcome = await coordinator.continueUpload(record, scope);
      if (outcome?.state !== 'failed') continue;
      // Without a network none of the others would get through.
      if (outcome.errorCode === 'asset_local_first_remote_uncertain') return;
      refused.add(record.operationId);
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
