/** Checks whether the result of an AI job is on a shared board that the server has stored. */

import { validateBoardCollaborationDocument } from '../../../../../shared/board/collaboration/documentValidation.ts';
import { isPlainRecord } from '../../../../../shared/board/content/plainValues.ts';
import { refersOnlyToBoard } from '../../../../../shared/board/content/recordRules.ts';
import { type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';
import type { MaterializationIdentity } from '../connectionParts.ts';
import type { ConnectionRecord } from '../connectionRecord.ts';

/** The returned function is valid only until the next edit or reconnect; after that it returns false. */
export function createIdentityVerifier(record: ConnectionRecord, { isCurrent }: { isCurrent: () => boolean }) {
  const { providerGeneration, durableUpdateSequence, documentId } = record;
  return (identity: MaterializationIdentity): boolean => {
    const isSame =
      record.providerGeneration === providerGeneration &&
      record.durableUpdateSequence === durableUpdateSequence &&
      record.documentId === documentId;
    if (!isSame || !isCurrent()) return false;
    const { boardId } = record;
    const { records } = validateBoardCollaborationDocument(record.doc, { boardId, expectedDocumentId: documentId });
    const matching = records.nodes.filter((node) => containsJobResult(node, identity));
    return matching.length === 1 && matching[0]?.id === identity.nodeId;
  };
}

export function containsJobResult(node: LooseRecord, identity: MaterializationIdentity): boolean {
  const data = recordOf(node.data);
  if (node.type !== 'mediaNode' || data.isGhost !== false || data.assetId !== identity.assetId) return false;
  if (!refersOnlyToBoard(node, identity.boardId)) return false;
  const { materializationCompletion: completion, materializationReceiptJobId, materializationReceiptAttempt } = data;
  const hasMarks = materializationReceiptJobId !== undefined || materializationReceiptAttempt !== undefined;
  if (completion === undefined && !hasMarks) {
    const named = [data.completionJobId, data.serverJobId, data.apiGenerationId, data.jobId];
    return named.includes(identity.jobId);
  }
  const isReceiptSound =
    !hasMarks || (materializationReceiptJobId === identity.jobId && isAttempt(materializationReceiptAttempt));
  return isReceiptSound && (completion === undefined || isCompletionOf(completion, identity));
}

function isCompletionOf(value: unknown, { jobId, assetId }: MaterializationIdentity): boolean {
  if (!isPlainRecord(value) || Object.keys(value).length !== 4 || value.version !== 1) return false;
  const isFilled =
    typeof value.tempTaskId === 'string' && value.tempTaskId !== '' && value.tempTaskId.trim() === value.tempTaskId;
  return isFilled && value.jobId === jobId && value.resultAssetId === assetId;
}

function isAttempt(value: unknown): boolean {
  return Number.isSafeInteger(value) && (value as number) > 0;
}
