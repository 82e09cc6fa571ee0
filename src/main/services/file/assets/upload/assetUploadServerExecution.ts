/**
 * Uploads personal assets to the object store. All of these uploads pass through here: they run under a write lease,
 * and every remote step is recorded in a journal first. The uploads of one account are admitted one after another, but
 * their bytes are transferred in parallel.
 */
import { randomUUID as platformRandomUUID } from 'node:crypto';
import { createKeyedQueue } from '../../../../../shared/async/keyedQueue.ts';
import { createSingleFlight } from '../../../../../shared/async/singleFlight.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../../shared/errors/uncertainFailure.ts';
import { type AccountScope, authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../../../utils/appPaths.ts';
import { serverNow } from '../../../../utils/serverClock.ts';
import { createAccountWriteLeaseClient } from '../../../account/accountWriteLeaseClient.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { createUploadClock } from './assetUploadClock.ts';
import type {
  AssetUploadInput,
  AssetUploadRemoteResult,
  AssetUploadSettleInput,
  AssetUploadSettlement,
} from './assetUploadContract.ts';
import { isLeaseExpired, preparedUpload } from './assetUploadRecords.ts';
import { createUploadRecovery, type RecoveredUpload, uploadPermits, withActiveUploads } from './assetUploadRecovery.ts';
import {
  type AssetUploadRecoveryRecord,
  openAssetUploadRecoveryJournal,
  type PreparedUpload,
} from './assetUploadRecoveryJournal.ts';
import {
  isRecordOf,
  readSettleInput,
  readUploadInput,
  readUploadScope,
  type UploadRequest,
  type UploadScope,
} from './assetUploadRequest.ts';
import { createUploadRun, type RunContext, type UploadParts } from './assetUploadRun.ts';
import { createAssetUploadServerClient } from './assetUploadServerClient.ts';

export interface AssetUploadExecutionOptions extends Partial<Omit<UploadParts, 'auth'>> {
  env?: NodeJS.ProcessEnv;
  authSessionProvider?: UploadParts['auth'];
  randomUUID?: () => string;
}

export type AssetUploadServerExecution = ReturnType<typeof createAssetUploadServerExecution>;

export const ASSET_UPLOAD_SERVER_CUTOVER_FLAG = 'ASSET_UPLOAD_SERVER_CUTOVER_ENABLED';

/** Admits one upload at a time for each account scope, for all instances together. */
const admissions = createKeyedQueue();

export function createAssetUploadServerExecution({
  env = process.env,
  authSessionProvider: auth = authSessionProvider,
  randomUUID = platformRandomUUID,
  journal,
  ...options
}: AssetUploadExecutionOptions = {}) {
  const parts: UploadParts = {
    auth,
    leaseClient: createAccountWriteLeaseClient(),
    uploadClient: createAssetUploadServerClient(),
    loadBuffer: readLocalAsset,
    now: serverNow,
    nowMs: () => performance.now(),
    logger: console,
    ...options,
    get journal() {
      journal ??= openAssetUploadRecoveryJournal();
      return journal;
    },
  };
  const run = createUploadRun(parts);
  const recovery = createUploadRecovery(parts, run);
  const passes = createSingleFlight<readonly RecoveredUpload[]>();

  function enabled(): boolean {
    return Object.hasOwn(env, ASSET_UPLOAD_SERVER_CUTOVER_FLAG) && env[ASSET_UPLOAD_SERVER_CUTOVER_FLAG] === '1';
  }

  function requireEnabled(): void {
    if (!enabled()) throw codedError('asset_upload_server_cutover_disabled');
  }

  async function upload(input: AssetUploadInput): Promise<AssetUploadRemoteResult> {
    requireEnabled();
    const request = await readUploadInput(input);
    const clock = createUploadClock(parts.nowMs);
    clock.start('queueAdmission');
    return withActiveUploads(async (hold) => {
      const admitted = await runQueued(request.scope, async () => {
        assertRecordable(request);
        hold(request.scope.userId, request.assetId);
        const leftover = await finishLeftovers(request);
        if (leftover) return leftover;
        const prepared = preparedUpload(request, request.recoveryIdentity ?? newIdentity(), parts.now());
        hold(prepared.userId, prepared.writeId);
        await parts.journal.createPrepared(prepared);
        run.assertScopeCurrent(request.scope);
        return prepared;
      });
      if (!('state' in admitted)) return admitted;
      return uploadPermits.run(() => carryOut(admitted, { ...request, clock }));
    });
  }

  /** Completes earlier uploads of the asset. Returns their result, or null if a new upload is needed. */
  async function finishLeftovers(request: UploadRequest): Promise<AssetUploadRemoteResult | null> {
    const journaled = await recovery.list(request.scope);
    const [first] = await recovery.recoverAll(journaled, request.scope, request);
    if (first) return first.result;
    const { recoveryIdentity } = request;
    if (recoveryIdentity && journaled.records.some(({ writeId }) => writeId === recoveryIdentity.writeId)) {
      throw codedError('asset_upload_server_recovery_completed_without_result');
    }
    assertRecordable(request);
    return null;
  }

  /**
   * The upload is recorded even if the session has expired offline, because the next start sends only recorded images.
   * Callers with their own recovery ids repeat their uploads themselves.
   */
  function assertRecordable({ scope, recoveryIdentity }: UploadRequest): void {
    if (recoveryIdentity) run.assertScopeCurrent(scope);
    else run.assertAccountCurrent(scope);
  }

  async function carryOut(prepared: PreparedUpload, context: RunContext): Promise<AssetUploadRemoteResult> {
    const { scope, clock } = context;
    run.assertScopeCurrent(scope);
    clock.start('leaseSession');
    const grant = await run.acquireLease(prepared, scope).catch(async (error: unknown) => {
      if (!isUncertain(error)) await parts.journal.remove(prepared.userId, prepared.writeId);
      throw error;
    });
    const acquired = await recovery.promote(prepared, grant, scope);
    if (isLeaseExpired(acquired, parts.now())) {
      await run.release(acquired, 'failed', scope);
      throw codedError('asset_upload_server_lease_expired');
    }
    clock.stop('queueAdmission');
    return run.execute(acquired, context);
  }

  async function settle(input: AssetUploadSettleInput): Promise<AssetUploadSettlement> {
    requireEnabled();
    const request = await readSettleInput(input);
    return runQueued(request.scope, async () => {
      run.assertScopeCurrent(request.scope);
      const { records, isRunning } = await recovery.list(request.scope);
      const record = records.find(({ writeId }) => writeId === request.recoveryIdentity.writeId);
      if (!record) return Object.freeze({ settled: true, alreadyReleased: true, result: null });
      if (!isRecordOf(record, request)) throw codedError('asset_upload_server_recovery_identity_conflict');
      if (isRunning(record)) throw codedError('asset_upload_server_already_running');
      const result = await recovery.recover(record, request);
      return Object.freeze({ settled: true, alreadyReleased: false, result });
    });
  }

  async function recover(given: AccountScope): Promise<readonly RecoveredUpload[]> {
    const scope = readUploadScope(given);
    return passes.run(scopeKey(scope), () =>
      runQueued(scope, async () => Object.freeze(await recovery.recoverAll(await recovery.list(scope), scope))),
    );
  }

  function newIdentity() {
    return { writeId: randomUUID(), beginRequestId: randomUUID(), finalizeRequestId: randomUUID() };
  }

  return Object.freeze({ enabled, recover, settle, upload });
}

function runQueued<Result>(scope: UploadScope, task: () => Promise<Result>): Promise<Result> {
  return admissions.run(scopeKey(scope), task);
}

function scopeKey({ userId, generation }: UploadScope): string {
  return JSON.stringify([userId, generation]);
}

export function localAssetPath({ assetId, fileExt }: AssetUploadRecoveryRecord): string {
  return files.join(PATHS.ASSET_DIR(), `${assetId}.${fileExt}`);
}

export function readLocalAsset(record: AssetUploadRecoveryRecord): Promise<Uint8Array> {
  return files.readFile(localAssetPath(record));
}

let shared: AssetUploadServerExecution | null = null;

/** Returns the instance that the whole process shares. */
function execution(): AssetUploadServerExecution {
  shared ??= createAssetUploadServerExecution();
  return shared;
}

type Execution = AssetUploadServerExecution;

export const enabled: Execution['enabled'] = () => execution().enabled();
export const recover: Execution['recover'] = (scope) => execution().recover(scope);
export const settle: Execution['settle'] = (input) => execution().settle(input);
export const upload: Execution['upload'] = (input) => execution().upload(input);
