/**
 * Runs one upload from acquiring the lease to its end, and records every step in the journal. If the result of a remote
 * step is uncertain, the step is repeated once with the same ids. After a second uncertain result, the record is kept,
 * and a later recovery repeats the step.
 */

import type { WriteLeaseReleaseReason } from '../../../../../shared/constants/writeLeases.ts';
import { codedError, codeOf, type ErrorDetails } from '../../../../../shared/errors/codedError.ts';
import { isUncertain, retryWhenUncertain, uncertainFailure } from '../../../../../shared/errors/uncertainFailure.ts';
import type { AuthSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { putToSignedUrl } from '../../../../utils/signedUploads.ts';
import type { AccountWriteLeaseClient, WriteLeaseGrant } from '../../../account/accountWriteLeaseClient.ts';
import { isAlreadyReleased, isCapabilityForbidden } from '../../../account/writeLeaseRemote.ts';
import type { UploadClock, UploadPhase } from './assetUploadClock.ts';
import type { AssetUploadFailure, AssetUploadProgress, AssetUploadRemoteResult } from './assetUploadContract.ts';
import { isLeaseExpired, type StoredUpload, uploadResult } from './assetUploadRecords.ts';
import type {
  AcquiredUpload,
  AssetUploadRecoveryJournal,
  AssetUploadRecoveryRecord,
  PreparedUpload,
  ReleasingUpload,
} from './assetUploadRecoveryJournal.ts';
import type { UploadRequest, UploadScope } from './assetUploadRequest.ts';
import type { AssetUploadServerClient, NewAssetUploadSession } from './assetUploadServerClient.ts';

export interface UploadParts {
  auth: Pick<AuthSessionProvider, 'isCurrentSessionUsable' | 'isAccountScopeCurrent'>;
  leaseClient: Pick<AccountWriteLeaseClient, 'acquireWriteLease' | 'releaseWriteLease'>;
  uploadClient: AssetUploadServerClient;
  readonly journal: AssetUploadRecoveryJournal;
  /** Returns the bytes of the record's local file. */
  loadBuffer: (record: AssetUploadRecoveryRecord) => Promise<Uint8Array>;
  now: () => number;
  nowMs: () => number;
  logger: Pick<Console, 'warn'>;
}

/** What a run needs in addition to its record. */
export interface RunContext extends Pick<UploadRequest, 'scope' | 'buffer' | 'onProgress'> {
  clock: UploadClock;
}

type Step = 'acquire' | 'upload' | 'release';

const OPERATION = 'asset_upload';

export type UploadRun = ReturnType<typeof createUploadRun>;

export function createUploadRun(parts: UploadParts) {
  const { auth, leaseClient, uploadClient, now } = parts;

  function isCurrent(scope: UploadScope): boolean {
    return auth.isCurrentSessionUsable() && auth.isAccountScopeCurrent(scope);
  }

  function assertScopeCurrent(scope: UploadScope): void {
    if (!isCurrent(scope)) throw codedError('asset_upload_server_account_changed');
  }

  /** For steps on this computer, which also work offline after the session has expired. */
  function assertAccountCurrent(scope: UploadScope): void {
    if (!auth.isAccountScopeCurrent(scope)) throw codedError('asset_upload_server_account_changed');
  }

  /**
   * Throws an uncertain error after an account change, because the previous step may have been carried out for the
   * earlier account.
   */
  function assertScopeCurrentAfterUncertain(scope: UploadScope, step: Step): void {
    if (!isCurrent(scope)) throw uncertainAt(step, 'asset_upload_server_account_changed');
  }

  function repeatable<Answer>(scope: UploadScope, step: Step, send: () => Promise<Answer>): Promise<Answer> {
    return retryWhenUncertain(send, { checkScope: () => assertScopeCurrentAfterUncertain(scope, step) });
  }

  /** A repeated call with the same write id returns the lease that the server may already have granted. */
  function acquireLease({ writeId }: PreparedUpload, scope: UploadScope): Promise<WriteLeaseGrant> {
    return repeatable(scope, 'acquire', () =>
      leaseClient.acquireWriteLease({ operation: OPERATION, writeId, expectedAccountScope: scope }),
    );
  }

  async function execute(record: AcquiredUpload, context: RunContext): Promise<AssetUploadRemoteResult> {
    const { scope, onProgress, clock } = context;
    clock.start('executeRelease');
    assertScopeCurrent(scope);
    const buffer = await requireBuffer(record, context.buffer);
    assertScopeCurrent(scope);
    const stored = await store(record, { ...context, buffer }).catch(async (error: unknown) => {
      if (!isUncertain(error)) await release(record, 'failed', scope);
      throw error;
    });
    await report(onProgress, { phase: 'terminal', result: uploadResult(record, stored, clock.timings()) });
    await release(record, 'completed', scope);
    clock.stop('executeRelease');
    assertScopeCurrent(scope);
    return uploadResult(record, stored, clock.timings());
  }

  /**
   * Begins the session, sends the bytes and finalizes. If the account already has the object, only the first step runs.
   */
  async function store(
    record: AcquiredUpload,
    { scope, buffer, onProgress, clock }: RunContext & { buffer: Uint8Array },
  ): Promise<StoredUpload> {
    const { beginRequestId, finalizeRequestId, checksumSha256, sizeBytes, mimeType, fileExt } = record;
    const call = { checksumSha256, releaseCapability: record.releaseCapability, expectedAccountScope: scope };
    const attempt = async <Answer>(phase: UploadPhase, send: () => Promise<Answer>): Promise<Answer> => {
      clock.start(phase);
      const answer = await repeatable(scope, 'upload', send);
      clock.stop(phase);
      assertScopeCurrentAfterUncertain(scope, 'upload');
      return answer;
    };

    const asset = { requestId: beginRequestId, sizeBytes, mimeType, fileExt };
    const begin = () => attempt('leaseSession', () => uploadClient.begin({ ...call, ...asset }));
    const put = (session: NewAssetUploadSession) => attempt('r2Put', () => uploadClient.put({ session, buffer }));
    const session = await begin();
    const { existingAsset, uploadId } = session;
    const existingId = session.existingAsset ? session.assetObjectId : null;
    await report(onProgress, { phase: 'admitted', existingAsset, uploadId, assetObjectId: existingId });
    assertScopeCurrentAfterUncertain(scope, 'upload');
    if (session.existingAsset) return { existingAsset, assetObjectId: session.assetObjectId, idempotent: true };

    await putToSignedUrl(session, put, async () => {
      const renewed = await begin();
      return renewed.existingAsset ? null : renewed;
    });
    const finalization = { ...call, uploadId, requestId: finalizeRequestId };
    const { assetObjectId, idempotent } = await attempt('finalize', () => uploadClient.finalize(finalization));
    return { existingAsset, assetObjectId, idempotent };
  }

  async function requireBuffer(record: AcquiredUpload, given: Uint8Array | undefined): Promise<Uint8Array> {
    const buffer =
      given ??
      (await parts.loadBuffer(record).catch((cause: unknown) => {
        throw codedError('asset_upload_server_recovery_buffer_unavailable', { cause });
      }));
    if (buffer.length !== record.sizeBytes || (await sha256Of(buffer)) !== record.checksumSha256) {
      throw codedError('asset_upload_server_recovery_buffer_mismatch');
    }
    return buffer;
  }

  /** Releases the lease and removes the record. If a release was already started, its original reason is kept. */
  async function release(
    record: AcquiredUpload | ReleasingUpload,
    reason: WriteLeaseReleaseReason,
    scope: UploadScope,
  ): Promise<void> {
    const releasing = record.state === 'releasing' ? record : await markReleasing(record, reason);
    assertScopeCurrent(scope);
    try {
      await releaseLease(releasing, scope);
    } catch (error) {
      // If the lease is already closed, nothing is left to do, whatever reason the server has recorded.
      if (isCapabilityForbidden(error)) retireExpired(releasing, scope, error);
      else if (!isAlreadyReleased(error)) throw error;
    }
    await parts.journal.remove(record.userId, record.writeId).catch((cause: unknown) => {
      throw uncertainAt('release', 'asset_upload_server_cleanup_uncertain', { cause });
    });
    assertScopeCurrent(scope);
  }

  async function markReleasing(record: AcquiredUpload, releaseReason: WriteLeaseReleaseReason) {
    const releasing: ReleasingUpload = { ...record, state: 'releasing', releaseReason };
    await parts.journal.markReleasing(releasing).catch((cause: unknown) => {
      throw uncertainAt('release', 'asset_upload_server_release_journal_failed', { cause });
    });
    return releasing;
  }

  async function releaseLease({ releaseCapability, releaseReason }: ReleasingUpload, scope: UploadScope) {
    const call = { operation: OPERATION, releaseCapability, releaseReason, expectedAccountScope: scope } as const;
    const answer = await repeatable(scope, 'release', () => leaseClient.releaseWriteLease(call));
    if (answer.released !== true || answer.operation !== OPERATION) {
      throw uncertainAt('release', 'asset_upload_server_release_unconfirmed');
    }
  }

  /** The server no longer accepts the capability, for example after a key change. The lease can then only expire. */
  function retireExpired(record: ReleasingUpload, scope: UploadScope, cause: unknown): void {
    if (!isLeaseExpired(record, now())) {
      throw codedError('asset_upload_server_recovery_pending', { cause, retryAt: record.expiresAt });
    }
    assertScopeCurrent(scope);
    const text = '[asset_upload:write-lease] expired record refused by server, retired:';
    parts.logger.warn(text, codeOf(cause), record.writeId);
  }

  return { acquireLease, assertAccountCurrent, assertScopeCurrent, execute, release };
}

async function report(onProgress: RunContext['onProgress'], progress: AssetUploadProgress): Promise<void> {
  try {
    await onProgress?.(Object.freeze(progress));
  } catch (cause) {
    throw uncertainAt('upload', 'asset_upload_server_progress_persist_failed', { cause });
  }
}

function uncertainAt(step: Step, code: string, details: ErrorDetails = {}): AssetUploadFailure {
  const retry = step === 'upload' ? { retryWithSameRequestId: true as const } : {};
  return Object.assign(uncertainFailure(code, details), { recoveryOperation: step, ...retry });
}
