/**
 * With this receipt, a window reports that the result of an AI job has been placed on a board. The main process checks
 * in its own records whether the board has really been saved.
 */
import type { ProjectId } from '../ids.ts';
import { hasExactKeys, type LooseRecord } from '../records/looseValues.ts';

export const RECEIPT_KIND = 'job-materialization-receipt-v1';

/**
 * The complete set of keys. A receipt with one key more or less is refused, so a new field must be
 * added here and in the interfaces together.
 */
export const RECEIPT_KEYS = Object.freeze([
  'kind',
  'persistenceKind',
  'accountUserId',
  'jobId',
  'boardId',
  'nodeId',
  'assetId',
  'acceptedSequence',
  'durableSequence',
  'snapshotStatus',
  'documentId',
  'connectionId',
  'connectionGeneration',
  'documentGeneration',
  'references',
] as const);

interface ReceiptIdentity {
  accountUserId: string;
  jobId: string;
  boardId: ProjectId;
  nodeId: string;
  assetId: string;
}

interface ReceiptBase extends ReceiptIdentity {
  kind: typeof RECEIPT_KIND;
  /**
   * Exactly one reference, which repeats the node and asset of the receipt itself.
   */
  references: readonly [{ nodeId: string; path: 'data.assetId'; assetId: string }];
}

/** For boards that are stored on this computer only. */
export interface LocalMaterializationReceipt extends ReceiptBase {
  /**
   * The fields of a connection are present but null, because both kinds of receipt must have the
   * same keys.
   */
  persistenceKind: 'local';
  acceptedSequence: null;
  durableSequence: null;
  snapshotStatus: 'local_durable';
  documentId: null;
  connectionId: null;
  connectionGeneration: null;
  documentGeneration: null;
}

/** For shared boards. The sequences and generations belong to the connection that saved the board. */
export interface CollaborationMaterializationReceipt extends ReceiptBase {
  persistenceKind: 'collaboration';
  acceptedSequence: number;
  durableSequence: number;
  snapshotStatus: 'materialized' | 'already_materialized';
  documentId: string;
  connectionId: string;
  connectionGeneration: number;
  documentGeneration: number;
}

export type JobMaterializationReceipt = LocalMaterializationReceipt | CollaborationMaterializationReceipt;

export type ReceiptRefusal =
  | 'materialization_receipt_shape_invalid'
  | 'materialization_receipt_identity_invalid'
  | 'materialization_receipt_local_proof_invalid'
  | 'materialization_receipt_collaboration_proof_invalid';

export type ReceiptCheck = { ok: true; receipt: JobMaterializationReceipt } | { ok: false; reason: ReceiptRefusal };

/** Only the fields that are set are compared. */
export type ExpectedReceiptIdentity = { readonly [Key in keyof ReceiptIdentity]?: ReceiptIdentity[Key] | null };

const IDENTITY_KEYS = ['accountUserId', 'jobId', 'boardId', 'nodeId', 'assetId'] as const;
const REFERENCE_KEYS = ['nodeId', 'path', 'assetId'] as const;
/**
 * A local receipt must have null in all of these, and a shared one must have a valid value in
 * each.
 */
const COLLABORATION_KEYS = [
  'acceptedSequence',
  'durableSequence',
  'documentId',
  'connectionId',
  'connectionGeneration',
  'documentGeneration',
] as const;

/**
 * Checks the shape first, because the later steps read fields without testing whether they exist.
 * The result holds the first fault found, so a receipt with a wrong job and a wrong proof reports
 * the identity.
 */
export function validateJobMaterializationReceipt(
  receipt: unknown,
  expected?: ExpectedReceiptIdentity | null,
): ReceiptCheck {
  if (!hasExactKeys(receipt, RECEIPT_KEYS)) return refused('materialization_receipt_shape_invalid');
  if (!isIdentityValid(receipt, expected ?? {})) return refused('materialization_receipt_identity_invalid');
  if (receipt.persistenceKind === 'local') {
    return isLocalProof(receipt) ? accepted(receipt) : refused('materialization_receipt_local_proof_invalid');
  }
  // Any other kind ends up here, including unknown ones. `isCollaborationProof` therefore has to
  // check the kind itself.
  return isCollaborationProof(receipt)
    ? accepted(receipt)
    : refused('materialization_receipt_collaboration_proof_invalid');
}

function isIdentityValid(receipt: LooseRecord, expected: ExpectedReceiptIdentity): boolean {
  if (receipt.kind !== RECEIPT_KIND) return false;
  // An expected value that is null or undefined is replaced by the receipt's own value and so
  // matches. The id must still be a valid text in that case.
  const isExpected = IDENTITY_KEYS.every(
    (key) => isIdText(receipt[key]) && (expected[key] ?? receipt[key]) === receipt[key],
  );
  if (!isExpected || !Array.isArray(receipt.references) || receipt.references.length !== 1) return false;
  const reference: unknown = receipt.references[0];
  // The reference must point to the same node and asset as the receipt, so a receipt can't confirm
  // one asset while its board refers to another.
  return (
    hasExactKeys(reference, REFERENCE_KEYS) &&
    reference.nodeId === receipt.nodeId &&
    reference.path === 'data.assetId' &&
    reference.assetId === receipt.assetId
  );
}

function isLocalProof(receipt: LooseRecord): boolean {
  return receipt.snapshotStatus === 'local_durable' && COLLABORATION_KEYS.every((key) => receipt[key] === null);
}

function isCollaborationProof(receipt: LooseRecord): boolean {
  return (
    receipt.persistenceKind === 'collaboration' &&
    isWholeNumberFrom(0, receipt.acceptedSequence) &&
    isWholeNumberFrom(receipt.acceptedSequence, receipt.durableSequence) &&
    (receipt.snapshotStatus === 'materialized' || receipt.snapshotStatus === 'already_materialized') &&
    isIdText(receipt.documentId) &&
    isIdText(receipt.connectionId) &&
    isWholeNumberFrom(1, receipt.connectionGeneration) &&
    isWholeNumberFrom(1, receipt.documentGeneration)
  );
}

function isIdText(value: unknown): value is string {
  // Surrounding spaces are refused instead of trimmed, so "user-1 " is no valid id and accepted
  // ids can be compared exactly.
  return typeof value === 'string' && value !== '' && value === value.trim();
}

function isWholeNumberFrom(least: number, value: unknown): value is number {
  // Also refuses numeric strings such as "0", fractions, NaN and integers too large to be
  // represented exactly.
  return Number.isSafeInteger(value) && (value as number) >= least;
}

function accepted(receipt: LooseRecord): ReceiptCheck {
  // The compiler can't derive the type from the separate checks, hence the cast. It holds only
  // after the shape, identity and proof checks have passed. The receipt is returned without
  // copying.
  return { ok: true, receipt: receipt as unknown as JobMaterializationReceipt };
}

function refused(reason: ReceiptRefusal): ReceiptCheck {
  return { ok: false, reason };
}
