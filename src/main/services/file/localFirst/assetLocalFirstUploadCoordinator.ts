/**
 * Lets a window show an image immediately: the bytes are saved on this computer and recorded in the outbox, the window
 * gets the asset id, and the upload follows. The result is sent to the frame that started it, which then answers
 * whether the image is still on the board.
 */
import { randomUUID as platformRandomUUID } from 'node:crypto';
import type {
  AssetLocalFirstStartResult,
  LocalFirstAcknowledgement,
  LocalFirstDecision,
  LocalFirstStart,
} from '../../../../shared/channels/assetLocalFirst.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../supabase/auth/authSessionProvider.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { prepareAssetLocally } from '../assets/save/assetPreparation.ts';
import { scheduleCreatedAssetCleanupOrThrow } from '../assets/save/createdAssetCleanup.ts';
import type { LocalAssetFacts } from '../assets/save/preparedAsset.ts';
import { settleAssetUploadThroughServer, uploadAssetThroughServer } from '../assets/upload/assetServerUpload.ts';
import type { AssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import { type AssetLocalFirstOutboxRecord, LOCAL_FILE_UNAVAILABLE, OUTBOX_VERSION } from './localFirstOutboxRecord.ts';
import { createLocalFirstRecovery } from './localFirstRecovery.ts';
import { createRemoteStep, newUploadIds } from './localFirstRemoteStep.ts';
import {
  type AssetLocalFirstRoute,
  createLocalFirstTransfers,
  recordOf,
  routeKeyOf,
  type Transfer,
} from './localFirstTransfers.ts';

/** Distinguishes the records of this run of the program from those of earlier ones. */
export const ASSET_LOCAL_FIRST_PROCESS_INSTANCE_ID = platformRandomUUID();
/**
 * Limits the images that are not uploaded yet. Stored and removed ones don't count.
 */
const DEFAULT_MAX_PENDING = 128;
/**
 * Types are compared exactly, so spellings such as image/jpg or image/PNG are refused.
 */
export const LOCAL_FIRST_IMAGE_MIMES: ReadonlySet<string> = new Set(
  ['avif', 'bmp', 'gif', 'jpeg', 'png', 'svg+xml', 'tiff', 'webp'].map((type) => `image/${type}`),
);

/**
 * Everything except the outbox has a default, so that tests can replace the server, the file
 * access, the ids and the clock.
 */
export interface CoordinatorOptions {
  outbox: AssetLocalFirstOutbox;
  /** Also the maximum number of acknowledgements that are remembered. */
  maxPending?: number;
  prepareLocal?: typeof prepareAssetLocally;
  uploadRemote?: typeof uploadAssetThroughServer;
  settleRemote?: typeof settleAssetUploadThroughServer;
  scheduleCleanup?: typeof scheduleCreatedAssetCleanupOrThrow;
  /**
   * Must return exactly the bytes that the record describes, or throw. The default checks their
   * size and hash.
   */
  loadPreparedBuffer?: (record: AssetLocalFirstOutboxRecord) => Promise<Uint8Array>;
  accounts?: Pick<AuthSessionProvider, 'isAccountScopeCurrent'>;
  processInstanceId?: string;
  randomUUID?: () => string;
  now?: () => number;
}

/**
 * Only the form of the request that carries the bytes, with an account scope that is required.
 */
export type StartRequest = Extract<LocalFirstStart, { bytes: Uint8Array }> & { expectedAccountScope: AccountScope };

export type AssetLocalFirstUploadCoordinator = ReturnType<typeof createAssetLocalFirstUploadCoordinator>;

export function createAssetLocalFirstUploadCoordinator({
  outbox,
  maxPending = DEFAULT_MAX_PENDING,
  prepareLocal = prepareAssetLocally,
  uploadRemote = uploadAssetThroughServer,
  settleRemote = settleAssetUploadThroughServer,
  scheduleCleanup = scheduleCreatedAssetCleanupOrThrow,
  loadPreparedBuffer = readPreparedFile,
  accounts = authSessionProvider,
  processInstanceId = ASSET_LOCAL_FIRST_PROCESS_INSTANCE_ID,
  randomUUID = platformRandomUUID,
  now = Date.now,
}: CoordinatorOptions) {
  // The remote step and the recovery share these transfers, so an image taken over after a restart
  // is also found by start and acknowledge.
  const transfers = createLocalFirstTransfers(outbox);
  const shared = { outbox, transfers, loadPreparedBuffer, accounts, randomUUID };
  const remote = createRemoteStep({ ...shared, uploadRemote, settleRemote, scheduleCleanup });
  const recovery = createLocalFirstRecovery({ ...shared, remote, processInstanceId });
  /** By transfer, so that a repeated start joins the first one. */
  const starts = new WeakMap<Transfer, { fingerprint: string; answer: Promise<AssetLocalFirstStartResult> }>();
  // Keyed by frame and operation, and kept only in memory, so a decision is forgotten when the
  // program ends.
  const acknowledged = new Map<string, LocalFirstDecision>();

  async function start(request: StartRequest, route: AssetLocalFirstRoute): Promise<AssetLocalFirstStartResult> {
    requireStartInput(request);
    const { transferId, expectedAccountScope: scope } = request;
    // Hashing comes before the lookup on purpose. From the lookup to the entry in starts nothing
    // is awaited, so two simultaneous starts with the same transfer id can't both add a transfer.
    const fingerprint = await fingerprintOf(request);
    const known = transfers.ofRoute(route).find((transfer) => transfer.transferId === transferId);
    if (known) {
      const first = starts.get(known);
      // Also refuses a transfer that this map doesn't know, for example one that came from the
      // recovery, because undefined never equals a fingerprint.
      if (first?.fingerprint !== fingerprint) throw codedError('asset_local_first_transfer_conflict');
      return first.answer;
    }
    // Stored images wait for their board, and removed ones for the server. Neither may block new ones: an image that was
    // undone waits until its board is opened again.
    const pending = transfers.all().filter(({ isRemoved, status }) => !isRemoved && status !== 'succeeded_unacked');
    // With a limit of 128, the 129th image is refused while 128 are unfinished. As soon as one of
    // them is stored, a new one is accepted.
    if (pending.length >= maxPending) throw codedError('asset_local_first_backpressure');
    const transfer = transfers.add({
      operationId: randomUUID(),
      transferId,
      scope,
      route,
      status: 'preparing',
      record: null,
      result: null,
      isDelivered: false,
      isRemoved: false,
      step: null,
      cleanup: null,
    });
    // A failed start is forgotten, so the same transfer id can be used again. Callers that joined
    // it share this promise and get the same error.
    const answer = begin(transfer, request).catch((error: unknown) => {
      transfers.forget(transfer);
      throw error;
    });
    starts.set(transfer, { fingerprint, answer });
    return answer;
  }

  async function begin(transfer: Transfer, request: StartRequest): Promise<AssetLocalFirstStartResult> {
    const { bytes, mimeType, storageFormatRole, expectedUserId, expectedAccountScope } = request;
    const prepared = await prepareLocal({
      sourceBytes: bytes,
      mimeType,
      storageFormatRole,
      expectedUserId,
      expectedAccountScope,
      // The record is created before the local file is published, so a crash in between leaves a
      // record that reports a missing file rather than a file that nothing refers to. The code
      // below needs the hook to have run, because it reads the record.
      beforeLocalPublish: async (facts) => {
        transfer.record = await outbox.create(firstRecord(transfer, request, facts));
      },
    });
    // Taken from the record and not from the request, because the preparation determines the
    // stored type.
    const { assetId, mimeType: storedType } = recordOf(transfer);
    transfer.status = 'prepared';
    // Waits for the launch but not for the upload, whose result reaches the window later.
    await remote.launchUpload(transfer);
    const { operationId, transferId } = transfer;
    // A negative duration is reported as 0.
    const timingsMs = { localPrepare: Math.max(prepared.localPrepareMs, 0) };
    return { operationId, transferId, assetId, mimeType: storedType, timingsMs };
  }

  // The outbox accepts a new record only with revision 1 and the state prepared. The upload ids
  // are stored before the first attempt, so that a later run can repeat the same write.
  function firstRecord({ operationId, transferId, scope }: Transfer, request: StartRequest, facts: LocalAssetFacts) {
    const { boardId, nodeId, geometry, expectedUserId: userId } = request;
    const { assetId, filePath: localPath, mimeType, fileExt, sizeBytes } = facts;
    const createdAt = new Date(now()).toISOString();
    return {
      version: OUTBOX_VERSION,
      revision: 1,
      state: 'prepared',
      originProcessInstanceId: processInstanceId,
      userId,
      accountGeneration: scope.generation,
      boardId,
      nodeId,
      transferId,
      operationId,
      assetId,
      localPath,
      mimeType,
      fileExt,
      sizeBytes,
      ...newUploadIds(randomUUID),
      geometry,
      admission: null,
      terminal: null,
      serverReleaseState: 'none',
      promotionState: 'none',
      errorCode: null,
      createdAt,
      updatedAt: createdAt,
    };
  }

  // Repeated decisions are answered from memory. Otherwise the transfer must belong to this frame
  // and have a result, and the decision is remembered only after it has been carried out, so a
  // failed attempt can be repeated.
  async function acknowledge(
    { operationId, transferId, decision }: { operationId: string; transferId: string; decision: LocalFirstDecision },
    route: AssetLocalFirstRoute,
  ): Promise<LocalFirstAcknowledgement> {
    const isValid = isTransferId(transferId) && typeof operationId === 'string';
    if (!isValid || !['committed', 'rejected'].includes(decision)) throw codedError('asset_local_first_ack_invalid');
    const key = `${routeKeyOf(route)}:${operationId}`;
    const earlier = acknowledged.get(key);
    if (earlier && earlier !== decision) throw codedError('asset_local_first_ack_conflict');
    if (earlier) return { ok: true, duplicate: true, decision };

    const transfer = transfers.ofRoute(route).find((live) => live.operationId === operationId);
    // This also covers a transfer that was not found, because undefined never equals the validated
    // id.
    if (transfer?.transferId !== transferId) throw codedError('asset_local_first_operation_not_found');
    // The empty task runs after those already queued for this operation, so the status read next
    // is not in the middle of a change.
    await transfers.runQueued(operationId, () => {});
    if (!['succeeded_unacked', 'failed_unacked'].includes(transfer.status)) {
      throw codedError('asset_local_first_result_not_ready');
    }
    // The result is sent before the write lease is released, so wait for that.
    await transfer.step;
    // The step may have queued further writes before it ended, so the queue is awaited once more.
    await transfers.runQueued(operationId, () => {});
    // The record stays in the outbox for a retry. The decision is not remembered, because a
    // successful retry needs a decision of its own, which may be a different one.
    if (transfer.status === 'failed_unacked' && decision === 'rejected') {
      transfers.forget(transfer);
      return { ok: true, duplicate: false, decision, cleanupScheduled: false, retainedForRetry: true };
    }
    const cleanupScheduled = decision === 'committed' ? await commit(transfer) : await reject(transfer);
    remember(key, decision);
    transfers.forget(transfer);
    return { ok: true, duplicate: false, decision, cleanupScheduled };
  }

  // The order matters: the lease is settled while the record still holds its ids, the intent is
  // checked, and the commit is written before the record is deleted. If the program stops between
  // the last two steps, the record still says that the board has the image.
  async function commit(transfer: Transfer): Promise<false> {
    if (transfer.status !== 'succeeded_unacked') throw codedError('asset_local_first_failed_cannot_commit');
    if (!remote.isCurrent(transfer)) throw codedError('asset_local_first_account_changed');
    await remote.settleRelease(transfer);
    if (recordOf(transfer).promotionState === 'none') throw codedError('asset_local_first_promotion_intent_required');
    await transfers.write(transfer, () => ({ promotionState: 'committed' }));
    await transfers.removeRecord(transfer);
    return false;
  }

  async function reject(transfer: Transfer): Promise<boolean> {
    // Set before the first write, so the image stops counting towards the limit even if the
    // cleanup fails.
    transfer.isRemoved = true;
    // When a rejection is repeated after a failed cleanup, the record is already tombstoned, and
    // only the cleanup is tried again.
    if (recordOf(transfer).state === 'succeeded_unacked')
      await transfers.write(transfer, () => ({ state: 'tombstoned' }));
    return remote.cleanUp(transfer);
  }

  // A map keeps the order of insertion, so deleting the key first moves it to the end and the
  // first key is the oldest. With a limit of 2, adding a third decision drops the first. A repeat
  // of that one then fails, because its transfer is gone.
  function remember(key: string, decision: LocalFirstDecision): void {
    acknowledged.delete(key);
    acknowledged.set(key, decision);
    const [oldest] = acknowledged.keys();
    if (acknowledged.size > maxPending && oldest) acknowledged.delete(oldest);
  }

  return Object.freeze({
    start,
    acknowledge,
    ...recovery,

    /** Stops sending results to the page. The uploads continue. */
    abandonWindowPage(windowPageId: number): void {
      // Transfers without a frame have a null route and are skipped.
      const ofPage = transfers.all().filter(({ route }) => route?.windowPageId === windowPageId);
      for (const transfer of ofPage) transfers.abandon(transfer);
    },
    abandonRoute(route: AssetLocalFirstRoute): void {
      for (const transfer of transfers.ofRoute(route)) transfers.abandon(transfer);
    },

    // Here pending counts all live transfers, including the stored and removed ones that the limit
    // in start leaves out.
    inspect: () => ({
      pending: transfers.all().length,
      acknowledged: acknowledged.size,
      states: transfers.all().map(({ operationId, transferId, status, route }) => {
        return { operationId, transferId, status, abandoned: route === null };
      }),
      remote: remote.inspect(),
    }),
  });
}

function requireStartInput({ transferId, bytes, mimeType, expectedUserId }: StartRequest): void {
  // The type is checked first, so the length is read only from real bytes. Both limits are
  // inclusive: one byte is enough, and exactly the maximum still passes.
  const isSized = bytes instanceof Uint8Array && bytes.length >= 1 && bytes.length <= MAX_ASSET_BYTES;
  const isValid = isTransferId(transferId) && isSized && LOCAL_FIRST_IMAGE_MIMES.has(mimeType) && expectedUserId;
  if (!isValid) throw codedError('asset_local_first_input_invalid');
}

function isTransferId(value: unknown): boolean {
  // Allows 1 to 160 ASCII letters, digits, underscores and hyphens: picture-3 passes, but an empty
  // id or one with a space doesn't.
  return typeof value === 'string' && /^[\w-]{1,160}$/.test(value);
}

/** The position of the image is not included, because it may have been moved since the first start. */
async function fingerprintOf(request: StartRequest): Promise<string> {
  const { transferId, expectedUserId, expectedAccountScope, mimeType, storageFormatRole, boardId, nodeId } = request;
  const { generation } = expectedAccountScope;
  // The hash stands for the bytes, so the fingerprint stays short however large the image is.
  const content = await sha256Of(request.bytes);
  const role = storageFormatRole ?? null;
  // An array in JSON keeps the fields apart, so moving characters from one id to the next gives a
  // different fingerprint.
  return JSON.stringify([transferId, expectedUserId, generation, mimeType, role, boardId, nodeId, content]);
}

/**
 * A file that can't be read and one with other content give the same error code, so callers handle
 * both alike. The cause tells them apart.
 */
async function readPreparedFile({ localPath, sizeBytes, assetId }: AssetLocalFirstOutboxRecord): Promise<Uint8Array> {
  const bytes = await files.readFile(localPath).catch((cause: unknown) => {
    throw codedError(LOCAL_FILE_UNAVAILABLE, { cause });
  });
  // The length is compared first, so a truncated file is refused without hashing it. The asset id
  // is the hash of the content, so a match proves that these are the recorded bytes.
  if (bytes.length === sizeBytes && (await sha256Of(bytes)) === assetId) return bytes;
  throw codedError(LOCAL_FILE_UNAVAILABLE, { cause: codedError('asset_local_first_local_file_mismatch') });
}
