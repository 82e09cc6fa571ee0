/**
 * The stored form of a pending team image: one record for each of its two states, and a head that names the newest one.
 * Each record contains the digest of the previous one, so that lost or edited files are detected. The format of
 * existing files must not change.
 */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { deepFreeze, readExact } from '../../../../shared/records/exactRecord.ts';
import { canonicalTime, isUuid, sha256Hex, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import {
  type TeamImageCopyTemplate,
  validateTeamImageCopyTemplate,
} from '../../../../shared/teamAssets/teamImageCopyTemplate.ts';
import { isSafeText, isTeamImageMedia, MIN_IMAGE_SIDE } from '../../../../shared/teamAssets/uploadV2Values.ts';

export type TeamPendingImageRecord = Readonly<z.output<typeof recordShape>>;
export type TeamPendingImageHead = Readonly<z.output<typeof headShape>>;
export type TeamPendingImageIdentity = z.output<typeof identityShape>;
export type TeamPendingImageTerminal = 'finalized' | 'abandoned';
/** The fields that a page sends. The journal validates them and adds the rest. */
export type TeamPendingImageInput = Pick<
  TeamPendingImageRecord,
  keyof TeamPendingImageIdentity | 'sourceAssetId' | 'localPath' | 'sizeBytes' | 'geometry'
> & { mimeType: string; fileExt: string; copyTemplate?: object };

/**
 * Both the record shape and the head shape demand exactly this number, so a stored file with
 * another version is refused instead of being converted.
 */
export const JOURNAL_VERSION = 2;
/**
 * Fills previousDigest in revision 1, which has no predecessor. The record shape demands it there
 * and refuses it in revision 2.
 */
export const GENESIS_DIGEST = '0'.repeat(64);

/**
 * Two dots in a row are refused anywhere in the text, so "a..b" fails as well as "../a".
 */
const boardText = z.string().refine((text) => isSafeText(text) && !text.includes('..'));
const terminal = z.enum(['finalized', 'abandoned']);
const side = z.number().min(MIN_IMAGE_SIDE);
/**
 * The order of these fields is part of the stored format: recordShape spreads them into its own
 * order for hashing, and terminalIdentityDigest hashes them in this order. Moving one would make
 * the digests of existing files invalid.
 */
const identity = {
  userId: uuid,
  boardId: boardText,
  nodeId: boardText,
  transferId: z.string(),
  operationId: uuid,
  finalizeRequestId: uuid,
  /** Set after the server has verified the bytes. */
  uploadId: uuid.nullable(),
  assetId: sha256Hex.nullable(),
};
/**
 * The transfer id carries no information of its own. Operation "2222…" must have the transfer
 * "image_transfer_2222…", and any other pairing is refused.
 */
const isTransferOf = ({ transferId, operationId }: { transferId: string; operationId: string }) =>
  transferId === `image_transfer_${operationId}`;
/**
 * The upload id and the asset id are set together or are both null, which matches the two states
 * of a record.
 */
const identityShape = z
  .strictObject(identity)
  .refine((image) => isTransferOf(image) && (image.uploadId === null) === (image.assetId === null));

/** The order of the fields is also the order in which they are written and hashed. */
const recordShape = z
  .strictObject({
    version: z.literal(JOURNAL_VERSION),
    revision: wholeNumber(1, 2),
    state: z.enum(['prepared', 'verified']),
    ...identity,
    sourceAssetId: sha256Hex,
    localPath: z.string(),
    mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
    fileExt: z.enum(['png', 'jpg', 'webp']),
    sizeBytes: wholeNumber(1, MAX_ASSET_BYTES),
    geometry: z.strictObject({ x: z.number(), y: z.number(), width: side, height: side }),
    /** Not normalized, because the order of its fields is part of the digest. */
    copyTemplate: z.custom<TeamImageCopyTemplate>().optional(),
    createdAt: canonicalTime,
    updatedAt: canonicalTime,
    previousDigest: sha256Hex,
    recordDigest: sha256Hex,
  })
  .refine((record) => {
    const { state, revision, uploadId, assetId, previousDigest, createdAt, updatedAt, mimeType, fileExt } = record;
    // Revision 1 is written before the server has confirmed anything, so it has neither server id
    // nor predecessor.
    const isPrepared = revision === 1 && uploadId === null && assetId === null && previousDigest === GENESIS_DIGEST;
    // The asset id from the server must equal the digest of the local file. Otherwise the server
    // would have verified other bytes than the ones recorded here.
    const isVerified = revision === 2 && uploadId !== null && assetId === record.sourceAssetId;
    const isInState = state === 'prepared' ? isPrepared : isVerified && previousDigest !== GENESIS_DIGEST;
    // The times are compared as text. The journal writes both with toISOString, whose fixed width
    // makes text order equal to time order.
    return isInState && isTransferOf(record) && updatedAt >= createdAt && isTeamImageMedia(mimeType, fileExt);
  });
/**
 * Taken from the shape, so a new field there also enters the digest. JSON.stringify drops
 * undefined values, so a record without copyTemplate hashes as if that field did not exist.
 */
const MEMBERS = Object.keys(recordShape.shape);

/**
 * The two terminal fields are set exactly when the state is "terminal". A head with only one of
 * them, or with either in a live state, is refused.
 */
const headShape = z
  .strictObject({
    version: z.literal(JOURNAL_VERSION),
    operationId: uuid,
    revision: wholeNumber(1),
    state: z.enum(['prepared', 'verified', 'terminal']),
    recordDigest: sha256Hex,
    terminal: terminal.nullable(),
    terminalIdentityDigest: sha256Hex.nullable(),
  })
  .refine(({ state, terminal: end, terminalIdentityDigest: digest }) =>
    [end, digest].every((value) => (value !== null) === (state === 'terminal')),
  );

/** Fields that must be the same in all records of an image. */
const LINEAGE = [
  ...['userId', 'boardId', 'nodeId', 'transferId', 'operationId', 'finalizeRequestId', 'sourceAssetId', 'localPath'],
  ...['mimeType', 'fileExt', 'sizeBytes', 'createdAt', 'copyTemplate'],
];

/**
 * Checks a record completely before anyone uses it: first the shape, then the copy template
 * against the node, board and asset of this same record, then the digest. The result is deeply
 * frozen, so it can't drift away from its digest afterwards.
 */
export function exactRecord(value: unknown): TeamPendingImageRecord {
  const { data } = recordShape.safeParse(value);
  if (!data) throw invalid();
  const { nodeId, boardId, sourceAssetId: assetId, copyTemplate } = data;
  if (copyTemplate) validateTeamImageCopyTemplate(copyTemplate, { nodeId, boardId, assetId });
  if (data.recordDigest !== digestRecord(data)) throw codedError('team_pending_image_journal_digest_invalid');
  return deepFreeze(data);
}

/** Adds the digest. */
export function withRecordDigest(
  body: TeamPendingImageInput & Omit<TeamPendingImageRecord, 'recordDigest' | keyof TeamPendingImageInput>,
): TeamPendingImageRecord {
  const { x, y, width, height } = body.geometry;
  // The geometry is rebuilt in the field order of the shape, because this digest is calculated
  // before parsing and exactRecord calculates it again afterwards. If a page sent width before x,
  // the two JSON texts and therefore the digests would differ.
  const record = { ...body, geometry: { x, y, width, height } };
  // Input from the page is validated only here, so a wrong field fails in exactRecord even though
  // its digest has just been calculated.
  return exactRecord({ ...record, recordDigest: digestRecord(record) });
}

export function exactHead(value: unknown): TeamPendingImageHead {
  return readExact(headShape, value, () => codedError('team_pending_image_journal_head_invalid'));
}

/**
 * Builds the head of an image that is still pending. To end an image, the journal spreads this
 * result and replaces the state and both terminal fields together, as the head shape requires.
 */
export function headForRecord({
  operationId,
  revision,
  state,
  recordDigest,
}: TeamPendingImageRecord): TeamPendingImageHead {
  const live = { terminal: null, terminalIdentityDigest: null };
  return exactHead({ version: JOURNAL_VERSION, operationId, revision, state, recordDigest, ...live });
}

export function exactIdentity(value: unknown, end: TeamPendingImageTerminal): TeamPendingImageIdentity {
  const refuse = () => codedError('team_pending_image_journal_remove_invalid');
  readExact(terminal, end, refuse);
  return readExact(identityShape, value, refuse);
}

/**
 * Includes the way the image ended, so the same image gives different digests for "finalized" and
 * "abandoned". A repeated removal can thus be compared with the head alone.
 */
export function terminalIdentityDigest(image: TeamPendingImageIdentity, end: TeamPendingImageTerminal): string {
  return digest({ ...pick(image, Object.keys(identity)), terminal: end });
}

/**
 * Geometry, state and the two server ids are left out, because they may differ between the
 * prepared and the verified record. The copy template is compared as JSON text, so a different
 * order of its fields counts as a difference.
 */
export function isSameLineage(one: TeamPendingImageRecord, other: TeamPendingImageRecord): boolean {
  return JSON.stringify(pick(one, LINEAGE)) === JSON.stringify(pick(other, LINEAGE));
}

/**
 * Compares the server ids too: a removal that sends null ids doesn't match a record that is
 * already verified.
 */
export function isSameImage(image: TeamPendingImageIdentity, record: TeamPendingImageRecord): boolean {
  const members = Object.keys(identity);
  return JSON.stringify(pick(image, members)) === JSON.stringify(pick(record, members));
}

export function isPendingAccount(userId: unknown, boardId: unknown): boolean {
  return isUuid(userId) && boardText.safeParse(boardId).success;
}

export function invalid(): Error {
  return codedError('team_pending_image_journal_invalid');
}

/**
 * Leaves out recordDigest, which can't contain itself. The member order comes from the shape, so
 * the order of the top-level fields in the given object has no influence.
 */
function digestRecord(record: object): string {
  const body = MEMBERS.filter((member) => member !== 'recordDigest');
  return digest(pick(record, body));
}

function digest(value: object): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}

/** Returns the fields in the order of the given names. */
function pick(value: object, members: readonly string[]): object {
  return Object.fromEntries(members.map((member) => [member, Reflect.get(value, member)]));
}
