/*
 * Checks receipts for local and shared boards against the validator. Two valid receipts serve as
 * templates, and each refused case changes one detail of them, so the expected reason shows which
 * stage stopped it. The stages run in a fixed order: shape, identity, then the proof for the kind
 * of storage.
 */
import { expect, it } from 'vitest';
import { RECEIPT_KEYS, validateJobMaterializationReceipt } from './jobMaterializationReceipt.ts';

const local = {
  kind: 'job-materialization-receipt-v1',
  persistenceKind: 'local',
  accountUserId: 'user-1',
  jobId: 'job-1',
  boardId: 'board-1',
  nodeId: 'node-1',
  assetId: 'asset-1',
  acceptedSequence: null,
  durableSequence: null,
  snapshotStatus: 'local_durable',
  documentId: null,
  connectionId: null,
  connectionGeneration: null,
  documentGeneration: null,
  references: [{ nodeId: 'node-1', path: 'data.assetId', assetId: 'asset-1' }],
};
const shared = {
  ...local,
  persistenceKind: 'collaboration',
  acceptedSequence: 0,
  durableSequence: 0,
  snapshotStatus: 'materialized',
  documentId: 'document-1',
  connectionId: 'connection-1',
  connectionGeneration: 1,
  documentGeneration: 1,
};

it('accepts both kinds of receipt and returns the same object', () => {
  // Compares the order too, so the template must list its fields like `RECEIPT_KEYS`.
  expect(Object.keys(local)).toEqual(RECEIPT_KEYS);
  for (const receipt of [local, shared]) {
    // A null board id means that the board isn't compared.
    const answer = validateJobMaterializationReceipt(receipt, { jobId: 'job-1', boardId: null });
    expect(answer).toEqual({ ok: true, receipt });
    // `toEqual` would also accept a copy, so the identity of the object is checked separately.
    expect(answer.ok && answer.receipt).toBe(receipt);
  }
});

const [reference] = local.references;
/**
 * Leaves out one key. A missing key is a wrong shape, although null is a valid value for it here.
 */
const { documentGeneration: _, ...incomplete } = local;

// "Local" with a capital letter is reported as a faulty collaboration proof, because every kind
// other than "local" goes to that check.
it.each([
  ['shape', null],
  ['shape', [local]],
  ['shape', incomplete],
  ['shape', { ...local, note: '' }],
  ['identity', { ...local, kind: 'job-materialization-receipt-v2' }],
  ['identity', { ...local, accountUserId: 'user-1 ' }],
  ['identity', { ...local, jobId: 'job-2' }],
  ['identity', { ...local, references: [reference, reference] }],
  ['identity', { ...local, references: [{ ...reference, path: 'data.imageUrl' }] }],
  ['identity', { ...local, references: [{ ...reference, nodeId: 'node-2' }] }],
  ['local_proof', { ...local, acceptedSequence: 0 }],
  ['local_proof', { ...local, snapshotStatus: 'materialized' }],
  ['collaboration_proof', { ...local, persistenceKind: 'Local' }],
  ['collaboration_proof', { ...shared, acceptedSequence: 2, durableSequence: 1 }],
  ['collaboration_proof', { ...shared, durableSequence: '0' }],
  ['collaboration_proof', { ...shared, snapshotStatus: 'materialized_reference_pending' }],
  ['collaboration_proof', { ...shared, connectionGeneration: 0 }],
])('rejects a receipt with an invalid %s: %j', (fault, receipt) => {
  expect(validateJobMaterializationReceipt(receipt, { jobId: 'job-1' })).toEqual({
    ok: false,
    reason: `materialization_receipt_${fault}_invalid`,
  });
});
