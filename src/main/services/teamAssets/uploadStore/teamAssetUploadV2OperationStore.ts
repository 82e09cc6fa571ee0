/**
 * Stores the uploads of the second protocol. An upload is stored with its image before anything is sent, and stays
 * until the page has acknowledged its result. After a crash at any point, it can be continued.
 */
import { createHash } from 'node:crypto';
import { hasImageMagicForMime } from '../../../../shared/assets/imageSignatures.ts';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { serializeAckDigestInput } from '../../../../shared/teamAssets/uploadV2ChannelContract.ts';
import type {
  TeamAssetAcknowledgementInput,
  TeamAssetRendererResult,
  TeamAssetUploadV2AckReceipt,
  TeamAssetUploadV2Cancellation,
  TeamAssetUploadV2RecoveryRecord,
  TeamAssetUploadV2RecoveryRequest,
  TeamAssetUploadV2Retry,
  TeamAssetUploadV2Start,
} from '../../../../shared/teamAssets/uploadV2ChannelMessages.ts';
import type {
  TeamAssetAuthorityKind,
  TeamAssetUploadV2Terminal,
} from '../../../../shared/teamAssets/uploadV2Messages.ts';
import { isImageSize, isTeamImageMedia, validateGeometry } from '../../../../shared/teamAssets/uploadV2Values.ts';
import { copyOf } from '../../../utils/byteSlices.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { type LocalFileStorage, localFileStorageService } from '../../storage/localFileStorageService.ts';
import {
  type AccountContent,
  type AccountFolder,
  createAccountFolders,
  isExpired,
  isRetryOf,
  NOTHING,
  retryCollision,
  type StoreCaps,
} from './accountFolder.ts';
import { conflict, sourceInvalid } from './operationFolder.ts';
import {
  isStorableNode,
  isStorableText,
  type TeamAssetUploadV2OperationRecord as OperationRecord,
  type OperationSource,
  type RecordChanges,
  retryEligibleForTerminal,
} from './operationRecord.ts';

export type { OperationRecord as TeamAssetUploadV2OperationRecord };
export type TeamAssetUploadV2OperationStore = ReturnType<typeof createTeamAssetUploadV2OperationStore>;

/**
 * The limits are optional and have their defaults in the function below. They apply to each
 * account separately, since room is checked on one account's folder.
 */
export interface OperationStoreOptions extends Partial<StoreCaps> {
  userDataDir: string;
  /** Without this, uploads to boards of other teams can't be started and are not listed. Existing ones continue. */
  allowExternalEditor?: boolean;
  storage?: LocalFileStorage;
  /**
   * Decides when acknowledged uploads expire, so tests can pass a clock of their own.
   */
  now?: () => Date;
}

/**
 * Swaps the user id of a page's request for the account id under which the store keeps its
 * folders.
 */
type OfAccount<Request extends { expectedUserId: string }> = Omit<Request, 'expectedUserId'> & { accountId: string };

/**
 * Uploads are found only under this name, so changing it would hide all that are already stored.
 */
const ROOT_NAME = 'team-pending-image-replay-v3';
/** How long the image of an abandoned upload can be uploaded again. */
const ACK_TTL_MS = 7 * 24 * 60 * 60 * 1000;
/**
 * The store writes this outcome itself when an upload is cancelled, so it has no store id,
 * revision or reference from a server.
 */
const CANCELLED: TeamAssetUploadV2Terminal = {
  outcome: 'abandoned',
  reasonCode: 'cancelled',
  storeId: null,
  stateRevision: null,
  reference: null,
};

/**
 * Runs the calls of each account one after another. The whole process shares it, because one call would mistake the
 * unfinished work of another for the result of a crash.
 */
const accountQueue = createKeyedQueue();

/**
 * Every method enters through the account's queue and first brings the folder into a consistent
 * state, then works on the records that result. Records handed out are snapshots: a later change
 * is accepted only if the stored digest is still the same.
 */
export function createTeamAssetUploadV2OperationStore({
  userDataDir,
  allowExternalEditor = true,
  storage = localFileStorageService,
  now = () => new Date(),
  maxRecords = 512,
  maxSources = 32,
  maxTotalBytes = 256 * 1024 * 1024,
}: OperationStoreOptions) {
  const accountFolder = createAccountFolders(storage, {
    userDataDir,
    baseDir: storage.join(userDataDir, ROOT_NAME),
    now,
    caps: { maxRecords, maxSources, maxTotalBytes },
  });

  // The id is checked before it selects a folder. A task must not call another method of the store
  // for the same account and wait for it, because that call would queue behind the task itself.
  function withAccount<Result>(accountId: string, task: (account: AccountFolder) => Promise<Result>): Promise<Result> {
    if (!isUuid(accountId)) throw codedError('team_asset_upload_v2_store_account_invalid');
    return accountQueue.run(accountId, () => task(accountFolder(accountId)));
  }

  // A kind other than these two is refused even if outside editors are allowed.
  const isAllowed = (authorityKind: TeamAssetAuthorityKind) =>
    authorityKind === 'team_member' || (authorityKind === 'external_editor' && allowExternalEditor);

  return Object.freeze({
    /** `replayed` is true if the operation already existed. It continues from its current state. */
    async start(input: OfAccount<TeamAssetUploadV2Start>): Promise<{ record: OperationRecord; replayed: boolean }> {
      // The image is checked, copied and hashed before the call joins the queue, so bad input
      // fails early and later changes to the caller's bytes have no effect.
      const source = await normalizeSource(input);
      const { accountId, boardId, nodeId, operationId, expectedAuthorityKind } = input;
      // Only the four numbers are kept, in this order. The comparison with a stored record depends
      // on the order of members.
      const { x, y, width, height } = validateGeometry(input.geometry);
      const isValid = isUuid(accountId) && isUuid(operationId) && isStorableNode(boardId, nodeId);
      if (!isValid || !isAllowed(expectedAuthorityKind)) throw inputInvalid();
      const operation = { boardId, nodeId, geometry: { x, y, width, height }, operationId, expectedAuthorityKind };
      // A record made by a retry never matches, even with the same image and place, because its
      // `retryOf` is set.
      const isStartOf = (record: OperationRecord) =>
        record.retryOf === null &&
        isSubset(
          { ...operation, sourceAssetId: source.assetId, mimeType: source.mimeType, fileExt: source.fileExt },
          record,
        );

      return withAccount(accountId, async (account) => {
        // Check without changing anything first, so that a refused call leaves the disk unchanged.
        const before = await account.read({ repair: false });
        // An id that an abandoned upload has reserved for its retry can't be used for a fresh
        // start.
        if (current(before).some((record) => record.retryOperationId === operationId)) throw retryCollision();
        // The id may also belong to a staged upload, one whose folder was not yet moved into
        // place. Missing it here would demand room twice for the same upload.
        const known =
          current(before).find((record) => record.operationId === operationId) ?? before.staged.get(operationId);
        if (known && !isStartOf(known)) throw codedError('team_asset_upload_v2_store_lineage_drift');
        // A new image of 1,000 bytes asks for one record, one source and 1,000 bytes. A known
        // upload asks for nothing, so it can be replayed in a full store.
        const added = known ? NOTHING : { records: 1, sources: 1, bytes: source.bytes.length };
        await account.requireRoom(before, added);

        // Settling may complete or remove a staged upload, so the earlier lookup no longer counts.
        // If the upload turned out to be unusable, it is created here from the given image.
        const record = (await account.settle(added, allowExternalEditor)).get(operationId);
        if (!record) return { record: await account.create({ ...operation, retryOf: null }, source), replayed: false };
        await account.readSource(record); // This fails if the result was already acknowledged.
        return { record, replayed: true };
      });
    },

    /**
     * Uploads the image of an abandoned operation again, as a new operation. The authority kind may differ, because the
     * server abandons the uploads of an outside editor who joins the team.
     */
    async retry(input: OfAccount<TeamAssetUploadV2Retry>): Promise<{ record: OperationRecord; replayed: boolean }> {
      const { accountId, boardId, nodeId, priorOperationId, operationId, expectedAuthorityKind } = input;
      // The new id must differ from the prior one, as both records exist side by side during the
      // transfer.
      const areIds = [accountId, priorOperationId, operationId].every(isUuid) && priorOperationId !== operationId;
      if (!areIds || !isStorableNode(boardId, nodeId) || !isAllowed(expectedAuthorityKind)) throw retryInvalid();
      // Used before and after settling, because settling can change the prior record. An unknown,
      // ineligible or differently placed upload gives the same error.
      const findPrior = (records: Iterable<OperationRecord>) => {
        const prior = [...records].find((record) => record.operationId === priorOperationId);
        if (!prior?.retryEligible || !isSubset({ boardId, nodeId }, prior)) throw retryInvalid();
        return prior;
      };

      return withAccount(accountId, async (account) => {
        const before = await account.read({ repair: false });
        const prior = findPrior(current(before));
        // This looks at all records, including expired ones that `current` leaves out, so an id
        // that is still on disk can't be taken for a new retry.
        const existing = before.records.get(operationId) ?? before.staged.get(operationId);
        // Another abandoned upload may already have claimed this id. Two images must not end up in
        // one operation.
        const isTaken = current(before).some(
          (record) =>
            record !== prior && record.retryOperationId === operationId && record.retryTransferState !== 'none',
        );
        if (isTaken || !mayRetryAs(operationId, prior, existing)) throw retryCollision();
        // Only the first attempt asks for room. If the prior upload is already reserved or
        // transferred, a repeated call passes even when the store is full.
        const isNew = prior.retryTransferState === 'none';
        const added = isNew ? { records: 1, sources: 1, bytes: prior.sizeBytes } : NOTHING;
        await account.requireRoom(before, added);

        const records = await account.settle(added, allowExternalEditor);
        const settled = findPrior(records.values());
        const record = records.get(operationId);
        if (!mayRetryAs(operationId, settled, record)) throw retryCollision();
        // The retry was finished by an earlier call or by settling, so there is nothing left to
        // transfer.
        if (record) return { record, replayed: true };
        // The reservation is written before the image is moved. After a crash in between, a
        // repeated call with this id is let through and goes on, while any other id is refused.
        const reservation = { retryOperationId: operationId, retryTransferState: 'reserved' } as const;
        const [created] = await account.transferSource(await account.update(settled, reservation), {
          expectedAuthorityKind,
        });
        return { record: created, replayed: false };
      });
    },

    load: (accountId: string, operationId: string): Promise<OperationRecord | null> =>
      withAccount(accountId, async (account) => (await settled(account)).get(operationId) ?? null),

    readSource: ({ accountId, operationId }: OperationRecord): Promise<Uint8Array> =>
      withAccount(accountId, async (account) => {
        // Only the ids are used for the lookup, so an older copy of the record still finds its
        // image.
        const record = (await settled(account)).get(operationId);
        if (!record) throw codedError('team_asset_upload_v2_store_missing');
        return account.readSource(record);
      }),

    /** Throws if the record has changed since it was read. */
    transition: (record: OperationRecord, changes: RecordChanges): Promise<OperationRecord> =>
      withAccount(record.accountId, async (account) => {
        const stored = (await settled(account)).get(record.operationId);
        // A record that no longer exists has no digest and so ends in the same conflict as a
        // changed one.
        if (stored?.recordDigest !== record.recordDigest) throw conflict();
        return account.update(stored, changes);
      }),

    acknowledge: (input: TeamAssetAcknowledgementInput): Promise<TeamAssetUploadV2AckReceipt> =>
      withAccount(input.accountId, async (account) => {
        const { boardId, nodeId, uploadId, finalizeRequestId, assetId, terminal, rendererResult } = input;
        const record = (await settled(account)).get(input.operationId);
        const drift = () => codedError('team_asset_upload_v2_store_ack_drift');
        // The account and operation ids have already selected the record; everything else the page
        // names must match it, the outcome included.
        const isSame = record && isSubset({ boardId, nodeId, uploadId, finalizeRequestId, assetId, terminal }, record);
        if (!isSame || !record.terminal) throw drift();
        if (record.state !== 'renderer_acked') return markAcknowledged(account, record, rendererResult);
        // A repeated acknowledgement must say exactly what the first one said. With another result
        // it fails, and the stored one stays.
        if (record.ackDigest !== digestAck(input) || record.rendererResult !== rendererResult) throw drift();
        return { ok: true, protocolVersion: 2, replayed: true };
      }),

    /**
     * Ends the upload of a deleted image, whatever the server has of it, so that it no longer counts towards the limit.
     * The image is kept for a retry, because the deletion can be undone.
     */
    cancel: ({
      accountId,
      boardId,
      nodeId,
      operationId,
    }: OfAccount<TeamAssetUploadV2Cancellation>): Promise<TeamAssetUploadV2AckReceipt> =>
      withAccount(accountId, async (account) => {
        const record = (await settled(account)).get(operationId);
        const isOpen = record && record.state !== 'renderer_acked' && isSubset({ boardId, nodeId }, record);
        // An unknown upload, one at another node and one already acknowledged are all reported as
        // a replay, so a cancellation can be sent any number of times.
        if (!isOpen) return { ok: true, protocolVersion: 2, replayed: true };
        // An outcome that is already stored is kept. If the server finalized the upload first,
        // cancelling only acknowledges that and the image is not kept for a retry.
        const ended = record.terminal
          ? record
          : await account.update(record, {
              state: 'terminal_pending_renderer_ack',
              terminal: CANCELLED,
              retryableAsNewOperation: true,
              // The server may never have heard of this upload, but every ended one needs an id.
              ...(record.state === 'prepared' && { uploadId: operationId }),
            });
        const isFinal = ended.terminal?.outcome === 'finalized';
        return markAcknowledged(account, ended, isFinal ? 'finalized_node_committed' : 'abandoned_pending_removed');
      }),

    /** Returns the uploads of all boards whose result no page has acknowledged. */
    async unfinished(accountId: string): Promise<OperationRecord[]> {
      const records = await withAccount(accountId, settled);
      return [...records.values()].filter(({ state }) => state !== 'renderer_acked');
    },

    /** Returns the uploads whose images the server doesn't have yet. */
    async unsent(accountId: string): Promise<OperationRecord[]> {
      const records = await withAccount(accountId, settled);
      return [...records.values()].filter(({ state }) => state === 'prepared' || state === 'remote_prepared');
    },

    /** Returns the uploads of a board that a page has to continue, by operation id. */
    async list({
      accountId,
      boardId,
    }: Pick<OfAccount<TeamAssetUploadV2RecoveryRequest>, 'accountId' | 'boardId'>): Promise<
      TeamAssetUploadV2RecoveryRecord[]
    > {
      if (!isStorableText(boardId)) throw inputInvalid();
      const records = await withAccount(accountId, settled);
      // Acknowledged uploads are listed only while their image is free for a retry. Once a retry
      // has reserved it, the new operation takes their place in the list.
      const listed = [...records.values()].filter(
        (record) =>
          record.boardId === boardId &&
          isAllowed(record.expectedAuthorityKind) &&
          (record.state !== 'renderer_acked' || (record.retryEligible && record.retryTransferState === 'none')),
      );
      // Ids are the keys of the map and therefore distinct, so the comparison needs no result for
      // equal ones.
      return listed.sort((one, other) => (one.operationId < other.operationId ? -1 : 1)).map(recoveryRecordOf);
    },
  });

  // Shared by `acknowledge` and `cancel`. The caller must pass the stored record, already ended
  // and not yet acknowledged.
  async function markAcknowledged(
    account: AccountFolder,
    record: OperationRecord,
    rendererResult: TeamAssetRendererResult,
  ): Promise<TeamAssetUploadV2AckReceipt> {
    const { uploadId, terminal } = record;
    if (!uploadId || !terminal) throw conflict();
    const retryEligible = retryEligibleForTerminal(terminal);
    // The clock is read once, so both times belong together: acknowledged on 1 January at noon,
    // the record expires on 8 January at noon.
    const ackedAt = now();
    const acknowledged = await account.update(record, {
      state: 'renderer_acked',
      rendererResult,
      ackDigest: digestAck({ ...record, uploadId, terminal, rendererResult, wireProtocolVersion: 2 }),
      retryPolicyVersion: 1,
      retryEligible,
      retryOperationId: null,
      retryTransferState: 'none',
      ackedAt: ackedAt.toISOString(),
      expiresAt: new Date(ackedAt.getTime() + ACK_TTL_MS).toISOString(),
    });
    // The image goes last. A crash before this leaves an acknowledged record with an image it no
    // longer needs, and not an open upload that has lost its image.
    if (!retryEligible) await account.removeSource(acknowledged);
    return { ok: true, protocolVersion: 2, replayed: false };
  }

  // Even methods that only read go through this, so they may move, complete or delete folders on
  // disk before they answer.
  function settled(account: AccountFolder): Promise<Map<string, OperationRecord>> {
    return account.settle(NOTHING, allowExternalEditor);
  }

  // For content read without repair, which can still contain expired records. To the callers these
  // are as good as gone, so their ids and images are not considered.
  function current({ records }: AccountContent): OperationRecord[] {
    return [...records.values()].filter((record) => !isExpired(record, now()));
  }
}

/** Returns a copy of the image, because the caller's bytes may change while the store waits. */
async function normalizeSource({
  bytes,
  mimeType,
  fileExt,
}: TeamAssetUploadV2Start | OfAccount<TeamAssetUploadV2Start>): Promise<OperationSource> {
  // The cheap checks come first, so a file that is too large or of the wrong type is neither
  // copied nor hashed.
  const isImage =
    isImageSize(bytes.length) && isTeamImageMedia(mimeType, fileExt) && hasImageMagicForMime(bytes, mimeType);
  if (!isImage) throw sourceInvalid();
  const copy = await copyOf(bytes);
  // The id is the hash of the copy and not of the caller's bytes, so it fits what is stored even
  // if those change meanwhile.
  return { bytes: copy, mimeType, fileExt, assetId: await sha256Of(copy) };
}

/** Returns whether the operation may be the retry of this upload. Each upload can have only one retry. */
function mayRetryAs(operationId: string, prior: OperationRecord, existing: OperationRecord | undefined): boolean {
  const { retryTransferState, retryOperationId } = prior;
  // Without a reservation the id must be unused, or the retry would take over an unrelated upload.
  if (retryTransferState === 'none') return !existing;
  if (retryOperationId !== operationId) return false;
  // With the id reserved but no new record yet, the transfer was interrupted and may go on. In any
  // later state a missing record is a collision. An existing one must name this upload as its
  // origin.
  return existing ? isRetryOf(existing, prior) : retryTransferState === 'reserved';
}

function digestAck(input: TeamAssetAcknowledgementInput): string {
  // Members are picked by name because one caller passes a whole record. Anything else in it stays
  // out of the digest, so both callers get the same digest for the same acknowledgement.
  const { accountId, assetId, boardId, finalizeRequestId, nodeId, operationId } = input;
  const { rendererResult, terminal, uploadId, wireProtocolVersion } = input;
  const text = serializeAckDigestInput({
    accountId,
    assetId,
    boardId,
    finalizeRequestId,
    nodeId,
    operationId,
    rendererResult,
    terminal,
    uploadId,
    wireProtocolVersion,
  });
  return createHash('sha256').update(text).digest('hex');
}

/**
 * Values are compared as JSON text, so nested objects match by content, but only with their
 * members in the same order: {x: 1, y: 0} differs from {y: 0, x: 1}. Members of the record that
 * are not expected are ignored.
 */
function isSubset(expected: object, record: OperationRecord): boolean {
  return Object.entries(expected).every(
    ([key, value]) => JSON.stringify(value) === JSON.stringify(Reflect.get(record, key)),
  );
}

/**
 * Names each member a page receives, so new members of the record stay inside the store until they
 * are added here. Freezing covers the outer object only.
 */
function recoveryRecordOf(record: OperationRecord): TeamAssetUploadV2RecoveryRecord {
  const { boardId, nodeId, operationId, finalizeRequestId, uploadId, assetId, state } = record;
  const { mimeType, fileExt, sizeBytes, geometry, terminal, retryableAsNewOperation } = record;
  return Object.freeze({
    boardId,
    nodeId,
    operationId,
    finalizeRequestId,
    uploadId,
    assetId,
    state,
    mimeType,
    fileExt,
    sizeBytes,
    geometry,
    terminal,
    retryableAsNewOperation,
  });
}

/**
 * Raised by `start` and `list` before they enter the queue, so nothing on disk has been read or
 * changed.
 */
function inputInvalid(): Error {
  return codedError('team_asset_upload_v2_store_input_invalid');
}

/**
 * Malformed ids, an unknown upload, an expired one and one that may not be retried share this
 * code, so a caller can't tell them apart.
 */
function retryInvalid(): Error {
  return codedError('team_asset_upload_v2_store_retry_invalid');
}
