/**
 * The persisted record of one local-first upload: its fields and the allowed changes. The format of existing files must
 * not change.
 */
import { z } from 'zod';
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { canonicalTime, isUuid, sha256Hex, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { fileExt, mimeType } from '../assets/upload/assetUploadShapes.ts';

export const OUTBOX_VERSION = 1;
/** The error code of an upload whose image file is missing. Retrying can't succeed. */
export const LOCAL_FILE_UNAVAILABLE = 'asset_local_first_local_file_unavailable';

/** Ids that windows create. */
const identity = z.string().regex(/^(?!.*\.\.)[\w.:-]{1,200}$/);
const side = z.number().min(48);
const geometry = z.strictObject({ x: z.number(), y: z.number(), width: side, height: side });
const admission = z.strictObject({ existingAsset: z.boolean(), uploadId: uuid, assetObjectId: uuid.nullable() });
const terminal = z.strictObject({
  status: z.literal('succeeded'),
  assetId: sha256Hex,
  assetObjectId: uuid,
  /** True if this upload has created the object, false if the object already existed. */
  createdRemoteAsset: z.boolean(),
});
export const OUTBOX_STATES = [
  'prepared',
  'uploading',
  'succeeded_unacked',
  'failed',
  'tombstoned',
  'cleanup_pending',
] as const;

const recordShape = z
  .strictObject({
    version: z.literal(OUTBOX_VERSION),
    revision: wholeNumber(1),
    state: z.enum(OUTBOX_STATES),
    /** The run of the program to which the record belongs. */
    originProcessInstanceId: uuid,
    userId: uuid,
    accountGeneration: wholeNumber(),
    boardId: identity,
    nodeId: identity,
    transferId: identity,
    operationId: uuid,
    assetId: sha256Hex,
    localPath: z.string(),
    mimeType,
    fileExt,
    sizeBytes: wholeNumber(1, MAX_ASSET_BYTES),
    writeId: uuid,
    beginRequestId: uuid,
    finalizeRequestId: uuid,
    geometry,
    admission: admission.nullable(),
    terminal: terminal.nullable(),
    /** Whether the write lease of the finished upload has been released. */
    serverReleaseState: z.enum(['none', 'pending', 'settled']),
    /** How far the window has come in saving the image on its board. */
    promotionState: z.enum(['none', 'intent', 'committed']),
    errorCode: identity.nullable(),
    createdAt: canonicalTime,
    updatedAt: canonicalTime,
  })
  .refine(isConsistent);

export type AssetLocalFirstOutboxRecord = Readonly<z.output<typeof recordShape>>;
export type LocalFirstState = (typeof OUTBOX_STATES)[number];
export type LocalFirstAdmission = z.output<typeof admission>;
export type LocalFirstTerminal = z.output<typeof terminal>;

/** Fields that a normal update never changes. */
const LINEAGE_KEYS = [
  ...([
    'version',
    'originProcessInstanceId',
    'userId',
    'accountGeneration',
    'boardId',
    'nodeId',
    'transferId',
  ] as const),
  ...([
    'operationId',
    'assetId',
    'localPath',
    'mimeType',
    'fileExt',
    'sizeBytes',
    'writeId',
    'beginRequestId',
  ] as const),
  ...(['finalizeRequestId', 'createdAt'] as const),
];
const ALLOWED_TRANSITIONS: Readonly<Record<LocalFirstState, readonly LocalFirstState[]>> = {
  prepared: ['uploading', 'failed', 'tombstoned'],
  uploading: ['succeeded_unacked', 'failed', 'tombstoned'],
  succeeded_unacked: ['tombstoned', 'cleanup_pending'],
  failed: ['tombstoned'],
  tombstoned: ['cleanup_pending'],
  cleanup_pending: [],
};
const PROMOTION_RANK = { none: 0, intent: 1, committed: 2 };
const SERVER_RELEASE_RANK = { none: 0, pending: 1, settled: 2 };

export function readOutboxRecord(value: unknown): AssetLocalFirstOutboxRecord {
  return readExact(recordShape, value, () => codedError('asset_local_first_outbox_invalid'));
}

export type OutboxPatch = Partial<
  Pick<
    AssetLocalFirstOutboxRecord,
    'state' | 'geometry' | 'admission' | 'terminal' | 'serverReleaseState' | 'promotionState' | 'errorCode'
  >
>;

/** Returns the next revision, and throws if the change is not allowed. */
export function planUpdate(
  previous: AssetLocalFirstOutboxRecord,
  patch: OutboxPatch,
  now: number,
): AssetLocalFirstOutboxRecord {
  const next = nextRevision(previous, patch, now);
  const mayChange =
    (next.state === previous.state || ALLOWED_TRANSITIONS[previous.state].includes(next.state)) &&
    PROMOTION_RANK[next.promotionState] >= PROMOTION_RANK[previous.promotionState] &&
    SERVER_RELEASE_RANK[next.serverReleaseState] >= SERVER_RELEASE_RANK[previous.serverReleaseState] &&
    (previous.admission === null || isSameValue(previous.admission, next.admission)) &&
    (previous.terminal === null || isSameValue(previous.terminal, next.terminal)) &&
    (next.promotionState === 'none' || isSameValue(previous.geometry, next.geometry));
  if (!mayChange || !haveSameLineage(previous, next)) throw codedError('asset_local_first_outbox_lineage_changed');
  return next;
}

/** Assigns the record to another run of the program, or to another sign-in of the same user. */
export function planAdoption(
  previous: AssetLocalFirstOutboxRecord,
  owner: Pick<AssetLocalFirstOutboxRecord, 'originProcessInstanceId' | 'accountGeneration'>,
  now: number,
): AssetLocalFirstOutboxRecord {
  const { originProcessInstanceId, accountGeneration } = owner;
  const isOther =
    originProcessInstanceId !== previous.originProcessInstanceId || accountGeneration !== previous.accountGeneration;
  if (
    !isOther ||
    !isUuid(originProcessInstanceId) ||
    !Number.isSafeInteger(accountGeneration) ||
    accountGeneration < 0
  ) {
    throw codedError('asset_local_first_outbox_adoption_invalid');
  }
  return nextRevision(previous, { originProcessInstanceId, accountGeneration }, now);
}

export type UploadIds = Pick<AssetLocalFirstOutboxRecord, 'writeId' | 'beginRequestId' | 'finalizeRequestId'>;

/**
 * With new ids, the upload starts again. Without them, it continues with its old ids, which the server may already
 * know.
 */
export function planRetry(
  previous: AssetLocalFirstOutboxRecord,
  newIds: UploadIds | null,
  now: number,
): AssetLocalFirstOutboxRecord {
  if (previous.state !== 'failed' || (newIds && !Object.values(newIds).every(isUuid))) {
    throw codedError('asset_local_first_outbox_retry_invalid');
  }
  const restart = newIds ? { ...newIds, admission: null, state: 'prepared' as const } : { state: 'uploading' as const };
  return nextRevision(previous, { ...restart, terminal: null, errorCode: null }, now);
}

export function haveSameLineage(first: AssetLocalFirstOutboxRecord, second: AssetLocalFirstOutboxRecord): boolean {
  return LINEAGE_KEYS.every((key) => first[key] === second[key]);
}

/** Returns whether the user has removed the image. */
export function isRemoved({ state }: AssetLocalFirstOutboxRecord): boolean {
  return state === 'tombstoned' || state === 'cleanup_pending';
}

/** Returns whether the server part is unfinished, apart from steps that only a window can decide. */
export function isUnfinished({ state, errorCode, serverReleaseState }: AssetLocalFirstOutboxRecord): boolean {
  if (state === 'succeeded_unacked' || state === 'cleanup_pending') return serverReleaseState === 'pending';
  return state !== 'failed' || errorCode !== LOCAL_FILE_UNAVAILABLE;
}

/** Returns whether neither the server nor this program has anything left to do. */
export function isFinished({ serverReleaseState, errorCode }: AssetLocalFirstOutboxRecord): boolean {
  return serverReleaseState === 'settled' || errorCode === LOCAL_FILE_UNAVAILABLE;
}

function nextRevision(
  previous: AssetLocalFirstOutboxRecord,
  changes: Partial<AssetLocalFirstOutboxRecord>,
  now: number,
): AssetLocalFirstOutboxRecord {
  // Setting the clock back must not stop an upload.
  const updatedAt = new Date(Math.max(now, Date.parse(previous.createdAt))).toISOString();
  return readOutboxRecord({ ...previous, ...changes, revision: previous.revision + 1, updatedAt });
}

interface Facts {
  state: LocalFirstState;
  assetId: string;
  admission: LocalFirstAdmission | null;
  terminal: LocalFirstTerminal | null;
  serverReleaseState: string;
  promotionState: string;
  errorCode: string | null;
  createdAt: string;
  updatedAt: string;
}

function isConsistent(record: Facts): boolean {
  const { state, admission, terminal, errorCode } = record;
  const isAdmissionWhole = admission === null || admission.existingAsset === (admission.assetObjectId !== null);
  const isReleaseKnown = (terminal === null) === (record.serverReleaseState === 'none');
  if (record.updatedAt < record.createdAt || !isAdmissionWhole || !isReleaseKnown) return false;
  if (terminal && (terminal.assetId !== record.assetId || !isEndOf(terminal, admission))) return false;
  if (state === 'tombstoned') return true;
  if (state === 'cleanup_pending') return terminal?.createdRemoteAsset === true;
  if (state === 'succeeded_unacked') return terminal !== null && errorCode === null;
  if (terminal || record.promotionState !== 'none') return false;
  if (state === 'failed') return errorCode !== null;
  return errorCode === null && (state === 'uploading' || admission === null);
}

/**
 * If the upload found an existing object, the result must be that object. Only an upload that found none can have
 * created one.
 */
function isEndOf({ createdRemoteAsset, assetObjectId }: LocalFirstTerminal, admission: LocalFirstAdmission | null) {
  if (!admission || admission.existingAsset === createdRemoteAsset) return false;
  return createdRemoteAsset || admission.assetObjectId === assetObjectId;
}
