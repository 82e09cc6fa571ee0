/**
 * The stored form of a team upload: its fields, its digest, and the allowed changes. Any change here needs a new format
 * version, because existing files must stay readable.
 */

import { createHash } from 'node:crypto';
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { deepFreeze } from '../../../../shared/records/exactRecord.ts';
import { canonicalTime, sha256Hex, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import type {
  TeamAssetRendererResult,
  TeamAssetUploadV2State,
} from '../../../../shared/teamAssets/uploadV2ChannelMessages.ts';
import type { TeamAssetUploadV2Terminal } from '../../../../shared/teamAssets/uploadV2Messages.ts';
import { boardNodeRefId, validateTerminal } from '../../../../shared/teamAssets/uploadV2Terminals.ts';
import {
  isSafeText,
  isTeamImageMedia,
  type TeamImageGeometry,
  validateGeometry,
} from '../../../../shared/teamAssets/uploadV2Values.ts';
import { organizationId } from '../../../../shared/teams/teamValues.ts';

export type TeamAssetUploadV2OperationRecord = Readonly<z.output<typeof recordShape>>;
export type OperationHead = Readonly<z.output<typeof headShape>>;
export type RetryOf = NonNullable<TeamAssetUploadV2OperationRecord['retryOf']>;
/**
 * The digest is left out because `sealed` derives it from the other fields. A complete record also
 * fits this type, which lets `digestRecord` and `bodyTextOf` accept both a finished record and an
 * unsealed body.
 */
export type RecordChanges = Partial<Omit<TeamAssetUploadV2OperationRecord, 'recordDigest'>>;

export const FORMAT_VERSION = 3;
/**
 * Stands in `previousDigest` at revision 1, where there is no earlier record to point to.
 * `isFirstOf` in operationFolder.ts relies on it to recognize a first record.
 */
export const GENESIS_DIGEST = '0'.repeat(64);
const RETRY_REASONS: readonly unknown[] = ['cancelled', 'expired', 'access_revoked', 'operation_tombstoned'];

/** The server also limits the length of the text in which both ids are combined. */
export function isStorableNode(boardId: unknown, nodeId: unknown): boolean {
  // The order matters: the first two checks narrow the ids to strings before `boardNodeRefId`
  // combines them. Two ids that pass alone can still fail together.
  return isStorableText(boardId) && isStorableText(nodeId) && isStorableText(boardNodeRefId(boardId, nodeId));
}

export function isStorableText(value: unknown): value is string {
  return isSafeText(value) && !value.includes('..');
}

const storableText = z.string().refine(isStorableText);
const authorityKind = z.enum(['team_member', 'external_editor']);
const state = z.enum([
  'prepared',
  'remote_prepared',
  'verified_pending_snapshot',
  'terminal_pending_renderer_ack',
  'renderer_acked',
] satisfies TeamAssetUploadV2State[]);

/** The order of the fields is also the order in which they are written and hashed. */
const recordShape = z
  .strictObject({
    formatVersion: z.literal(FORMAT_VERSION),
    revision: wholeNumber(1),
    state,
    accountId: uuid,
    boardId: storableText,
    nodeId: storableText,
    geometry: z.custom<TeamImageGeometry>(),
    operationId: uuid,
    finalizeRequestId: uuid,
    admissionKind: z.enum(['start', 'retry']),
    /** Not normalized, because the order of its fields is part of the digest. */
    retryOf: z.custom<{ priorOperationId: string; priorAckDigest: string } | null>(isRetryOf),
    expectedAuthorityKind: authorityKind,
    wireProtocolVersion: z.literal(2),
    sourceAssetId: sha256Hex,
    assetId: sha256Hex,
    mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
    fileExt: z.enum(['png', 'jpg', 'webp']),
    sizeBytes: wholeNumber(1, MAX_ASSET_BYTES),
    uploadId: uuid.nullable(),
    organizationId: organizationId.nullable(),
    actualAuthorityKind: authorityKind.nullable(),
    actionKind: z.enum(['put_canonical', 'put_proof', 'skip_put']).nullable(),
    terminal: z.custom<TeamAssetUploadV2Terminal | null>(),
    retryableAsNewOperation: z.boolean().nullable(),
    rendererResult: z.custom<TeamAssetRendererResult>((value) => typeof value === 'string').nullable(),
    ackDigest: sha256Hex.nullable(),
    retryPolicyVersion: z.literal(1).nullable(),
    retryEligible: z.boolean().nullable(),
    retryOperationId: uuid.nullable(),
    /** "reserved" while a retry copies the image, "prepared" after the new operation has it. */
    retryTransferState: z.enum(['none', 'reserved', 'prepared']).nullable(),
    ackedAt: canonicalTime.nullable(),
    expiresAt: canonicalTime.nullable(),
    createdAt: canonicalTime,
    updatedAt: canonicalTime,
    previousDigest: sha256Hex,
    recordDigest: sha256Hex,
  })
  .refine(
    ({ boardId, nodeId, assetId, sourceAssetId, mimeType, fileExt, createdAt, updatedAt }) =>
      isStorableNode(boardId, nodeId) &&
      assetId === sourceAssetId &&
      isTeamImageMedia(mimeType, fileExt) &&
      updatedAt >= createdAt,
  );
/**
 * This order decides the digest text and the order of fields in a finished record. Moving a field
 * in `recordShape` would change the digest of records already stored, and `exactRecord` would then
 * refuse them.
 */
const MEMBERS = Object.keys(recordShape.shape) as (keyof TeamAssetUploadV2OperationRecord)[];

/** The name of an operation's current record. */
const headShape = z.strictObject({
  formatVersion: z.literal(FORMAT_VERSION),
  operationId: uuid,
  revision: wholeNumber(1),
  state,
  recordDigest: sha256Hex,
});

/**
 * `uploadId` must stay first, because `fitsState` splits it off by position and checks it by a
 * different rule than the other three.
 */
const REMOTE = ['uploadId', 'organizationId', 'actualAuthorityKind', 'actionKind'] as const;
const ENDED = ['terminal', 'retryableAsNewOperation'] as const;
const ACKNOWLEDGED = [
  ...(['rendererResult', 'ackDigest', 'retryPolicyVersion', 'retryEligible'] as const),
  ...(['retryOperationId', 'retryTransferState', 'ackedAt', 'expiresAt'] as const),
] as const;

/** The fields that may change between two revisions, by their states. */
const TRANSITIONS: Readonly<Record<string, readonly string[]>> = {
  'prepared > remote_prepared': REMOTE,
  'prepared > terminal_pending_renderer_ack': ['uploadId', ...ENDED],
  'remote_prepared > remote_prepared': [],
  'remote_prepared > verified_pending_snapshot': [],
  'remote_prepared > terminal_pending_renderer_ack': ENDED,
  'verified_pending_snapshot > verified_pending_snapshot': [],
  'verified_pending_snapshot > terminal_pending_renderer_ack': ENDED,
  'terminal_pending_renderer_ack > renderer_acked': ACKNOWLEDGED,
  'renderer_acked > renderer_acked': ['retryOperationId', 'retryTransferState'],
};
/**
 * `nextRecord` exempts these from its comparison. It checks the state through the transition table
 * and sets the other four itself or through `sealed`.
 */
const ALWAYS_CHANGED = ['state', 'revision', 'updatedAt', 'previousDigest', 'recordDigest'];

/** Returns whether the image of a finished upload may be uploaded again as a new operation. */
export function retryEligibleForTerminal(terminal: TeamAssetUploadV2Terminal | null | undefined): boolean {
  // An abandoned upload with the reason "expired" gives true. Another outcome with the same reason
  // gives false, and so does a missing terminal.
  return terminal?.outcome === 'abandoned' && RETRY_REASONS.includes(terminal.reasonCode);
}

export function digestRecord(record: RecordChanges): string {
  return createHash('sha256').update(bodyTextOf(record)).digest('hex');
}

/** Returns the text from which the digest is made. */
export function bodyTextOf(record: RecordChanges): string {
  // Picks the fields by name, so unknown fields of the input don't affect the digest. Nested
  // objects keep their own field order, so the same values in another order give a different
  // digest.
  const body = MEMBERS.filter((member) => member !== 'recordDigest').map((member) => [
    member,
    Reflect.get(record, member),
  ]);
  return JSON.stringify(Object.fromEntries(body));
}

/**
 * Checks in steps that build on each other: the shape of the fields, then the geometry, the rules
 * between fields, and finally the digest. Both stored files and newly sealed records pass through
 * here, so a new record meets the same rules as one read back later.
 */
export function exactRecord(value: unknown): TeamAssetUploadV2OperationRecord {
  const invalid = () => codedError('team_asset_upload_v2_store_record_invalid');
  const { data } = recordShape.safeParse(value);
  if (!data) throw invalid();
  // `recordShape` accepts any value as geometry, so this is where its content is checked. The copy
  // has a fixed field order, and the digest below is computed from that copy. A geometry hashed
  // with its fields in another order therefore fails with the digest error.
  const { x, y, width, height } = validateGeometry(data.geometry);
  const record = { ...data, geometry: { x, y, width, height } };
  const { terminal, assetId, boardId, nodeId } = record;
  // A "start" must have a null `retryOf` and a "retry" must have a value there; both mixed forms
  // are refused.
  if ((record.admissionKind === 'start') !== (record.retryOf === null) || !fitsState(record)) throw invalid();
  if (terminal) {
    validateTerminal(terminal, { assetId, boardId, nodeId });
    const isEligible = retryEligibleForTerminal(terminal);
    // `retryEligible` stays null until the renderer has acknowledged, so null counts as a match.
    // For an abandoned upload with the reason "cancelled", `retryableAsNewOperation` must be true,
    // and `retryEligible` must be null or true.
    const isKnown =
      record.retryableAsNewOperation === isEligible && (record.retryEligible ?? isEligible) === isEligible;
    if (!isKnown) throw invalid();
  }
  if (record.recordDigest !== digestRecord(record)) throw codedError('team_asset_upload_v2_store_digest_invalid');
  // The folder cache hands the same object to several callers, so a change by one of them would
  // reach the others if it were not frozen.
  return deepFreeze(Object.fromEntries(MEMBERS.map((member) => [member, record[member]])) as typeof record);
}

/**
 * Checks which nullable fields are filled in each state. In "prepared" all of them are null;
 * "remote_prepared" and "verified_pending_snapshot" have exactly the `REMOTE` fields. The two
 * ended states add the `ENDED` fields, and "renderer_acked" also the `ACKNOWLEDGED` ones.
 */
function fitsState(record: TeamAssetUploadV2OperationRecord): boolean {
  const isSet = (member: keyof TeamAssetUploadV2OperationRecord) => record[member] !== null;
  const [, ...grant] = REMOTE;
  const hasEnded = record.state === 'terminal_pending_renderer_ack' || record.state === 'renderer_acked';
  const isAcknowledged = record.state === 'renderer_acked';
  // `retryOperationId` is set only if there was a retry, so it is checked separately below.
  const acknowledged = ACKNOWLEDGED.filter((member) => member !== 'retryOperationId');
  // An acknowledged record with a null transfer state would count as retried here, but the check
  // of the acknowledged fields below refuses it before this value is used.
  const isRetried = isAcknowledged && record.retryTransferState !== 'none';
  if (!ENDED.every((member) => isSet(member) === hasEnded)) return false;
  if (!acknowledged.every((member) => isSet(member) === isAcknowledged)) return false;
  if (isSet('retryOperationId') !== isRetried || isSet('uploadId') === (record.state === 'prepared')) return false;
  // An upload that ended immediately has no granted values.
  const isGranted = hasEnded ? isSet('actionKind') : record.state !== 'prepared';
  // For an ended upload, `actionKind` decides for the group: if it is null, `organizationId` and
  // `actualAuthorityKind` must be null too. This admits both the direct way from "prepared" to the
  // end and the way through "remote_prepared".
  return grant.every((member) => isSet(member) === isGranted);
}

export function exactHead(value: unknown): OperationHead {
  const { data } = headShape.safeParse(value);
  if (!data) throw codedError('team_asset_upload_v2_store_head_invalid');
  return Object.freeze(data);
}

/**
 * Goes through `exactHead` like a head read from disk, so that the folder code can compare the two
 * as JSON text.
 */
export function headOf(record: TeamAssetUploadV2OperationRecord): OperationHead {
  const { formatVersion, operationId, revision, state: current, recordDigest } = record;
  return exactHead({ formatVersion, operationId, revision, state: current, recordDigest });
}

/**
 * These fields are spread into the record under their own names. The shape is strict, so an
 * additional field at runtime makes the new record invalid.
 */
export interface NewOperation {
  accountId: string;
  boardId: ProjectId;
  nodeId: string;
  geometry: TeamImageGeometry;
  operationId: string;
  finalizeRequestId: string;
  expectedAuthorityKind: 'team_member' | 'external_editor';
  retryOf: RetryOf | null;
}

/**
 * `assetId` must be the SHA-256 digest of `bytes`. Creating the record doesn't check this, but
 * reading the image back does and fails if they differ.
 */
export interface OperationSource {
  bytes: Uint8Array;
  assetId: string;
  mimeType: string;
  fileExt: string;
}

export function newPreparedRecord(
  operation: NewOperation,
  source: OperationSource,
  now: Date,
): TeamAssetUploadV2OperationRecord {
  const { assetId, mimeType, fileExt, bytes } = source;
  const time = now.toISOString();
  // The shape allows null for these fields, but they still have to be present. "prepared" requires
  // all of them to be null.
  const empty = Object.fromEntries([...REMOTE, ...ENDED, ...ACKNOWLEDGED].map((member) => [member, null]));
  return sealed({
    ...empty,
    ...operation,
    formatVersion: FORMAT_VERSION,
    revision: 1,
    state: 'prepared',
    wireProtocolVersion: 2,
    admissionKind: operation.retryOf ? 'retry' : 'start',
    sourceAssetId: assetId,
    assetId,
    mimeType,
    fileExt,
    sizeBytes: bytes.length,
    createdAt: time,
    updatedAt: time,
    previousDigest: GENESIS_DIGEST,
  });
}

/**
 * Builds the following revision without writing anything; the caller stores it. From revision 4,
 * the result has revision 5 and the digest of revision 4 as its `previousDigest`, which links the
 * records into a chain.
 */
export function nextRecord(
  record: TeamAssetUploadV2OperationRecord,
  changes: RecordChanges,
  now: Date,
): TeamAssetUploadV2OperationRecord {
  // The order of the spreads matters: the fields set after `changes` win, so a caller can't choose
  // the revision, the time or the previous digest. For a record created at 12:00 and a clock that
  // shows 11:00, sorting the two ISO texts and taking the second gives 12:00.
  const next = {
    ...record,
    ...changes,
    revision: record.revision + 1,
    // The record would be invalid if the clock was set back and this time was before its creation.
    updatedAt: [now.toISOString(), record.createdAt].sort()[1],
    previousDigest: record.recordDigest,
  };
  // A pair that isn't listed has no entry and is refused, for example "prepared > prepared". An
  // empty list does allow the step, but then only the fields in `ALWAYS_CHANGED` may differ.
  const allowed = TRANSITIONS[`${record.state} > ${next.state}`];
  if (!allowed) throw codedError('team_asset_upload_v2_store_transition_invalid');
  // Compares JSON text because fields such as `geometry` and `terminal` are objects. This only
  // limits what may change; whether the new state has all the fields it needs is decided by
  // `fitsState` during sealing. A changed `boardId`, for example, ends in the drift error.
  const isKept = (member: keyof TeamAssetUploadV2OperationRecord) =>
    [...ALWAYS_CHANGED, ...allowed].includes(member) || JSON.stringify(next[member]) === JSON.stringify(record[member]);
  if (!MEMBERS.every(isKept)) throw codedError('team_asset_upload_v2_store_identity_drift');
  return sealed(next);
}

/**
 * Hashes the body as given, then lets `exactRecord` validate it and compute the digest again. The
 * geometry must therefore arrive with exactly x, y, width and height in this order, or the two
 * digests differ.
 */
function sealed(body: object): TeamAssetUploadV2OperationRecord {
  return exactRecord({ ...body, recordDigest: digestRecord(body) });
}

/**
 * Returns only a verdict, so the shape keeps the original object instead of a parsed copy. Null
 * passes, but an object with a missing or additional field doesn't.
 */
function isRetryOf(value: unknown): boolean {
  const shape = z.strictObject({ priorOperationId: uuid, priorAckDigest: sha256Hex });
  return value === null || shape.safeParse(value).success;
}
