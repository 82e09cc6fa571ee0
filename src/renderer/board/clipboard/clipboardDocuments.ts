/** Files of copied nodes that the board of arrival can't read yet. Each document is admitted under a key of its own. */

import type { BoardNode } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { isRecord, textOf } from '../../../shared/records/looseValues.ts';
import { teamBoardId } from '../../../shared/teams/teamValues.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { collectNodeAssetReferences } from './assetImportScope.ts';
import type { BoardClip } from './boardClip.ts';

export interface ClipboardDocumentDescriptor {
  assetId: string;
  operationKey: string;
}

const OPERATION_KEY = /^[A-Za-z0-9][A-Za-z0-9_-]{15,127}$/;
const KEY_PREFIX = 'cbdoc_';
const SHORTEST_KEY = 16;
const LONGEST_KEY = 128;

export function clipboardDocumentOperationKey(base: unknown, index: unknown): string {
  const invalid = () => codedError('board_clipboard_document_operation_key_invalid');
  if (typeof base !== 'string' || !base || !Number.isSafeInteger(index) || Number(index) < 0) throw invalid();
  const end = `_${String(index).padStart(4, '0')}`;
  // A long base gives way: keys that lost their index would all be the same.
  const name =
    base
      .trim()
      .replace(/[^A-Za-z0-9_-]/g, '')
      .slice(0, LONGEST_KEY - KEY_PREFIX.length - end.length) || 'op';
  const key = `${KEY_PREFIX}${name}${end}`.padEnd(SHORTEST_KEY, '0');
  if (!OPERATION_KEY.test(key)) throw invalid();
  return key;
}

export interface ArrivingNodes {
  nodes: readonly BoardNode[];
  targetBoardId: string;
  /** Returns whether the target board can show a stored picture already. */
  canShow?: (assetId: string) => Promise<boolean>;
}

/**
 * Makes documents of another board the account's own, with their first pages. Pictures are copied too when one of the boards
 * belongs to a team, because an account and a team cannot read each other's, and when other people put them on a shared
 * board. False when the server did not.
 */
export async function admitDocuments(
  { boardId: sourceBoardId, scope }: Pick<BoardClip, 'boardId' | 'scope'>,
  { nodes, targetBoardId, canShow = async () => false }: ArrivingNodes,
  invoke: InvokeMain = invokeMain,
): Promise<boolean> {
  if (sourceBoardId === targetBoardId) return true;
  const documents = nodes.filter(({ type }) => type === 'documentFileNode');
  const isWithTeam = [sourceBoardId, targetBoardId].some((id) => teamBoardId.safeParse(id).success);
  const copied = new Set(assetIdsOf(isWithTeam ? nodes : documents));
  if (scope?.originScope === 'shared') {
    // The own pictures are left out, so that they can be pasted without a connection.
    const others = assetIdsOf(nodes).filter((assetId) => !copied.has(assetId));
    await Promise.all(others.map(async (assetId) => !(await canShow(assetId)) && copied.add(assetId)));
  }
  const sourceAssetIds = [...copied];
  const expectedUserId = currentExpectedUserId();
  if (!sourceAssetIds.length) return true;
  if (!expectedUserId) return false;
  try {
    const documentDescriptors = clipboardDocumentDescriptors(documents);
    const result = await invoke('asset:materialize-shared-to-board', {
      operationId: crypto.randomUUID(),
      sourceBoardId,
      targetBoardId,
      expectedUserId,
      sourceAssetIds,
      ...(documents.length > 0 && { documentDescriptors, sourceOrigin: scope?.originScope ?? 'shared' }),
    });
    if (documents.length) verifyClipboardDocumentAdmissions(result.documentAdmissions, documentDescriptors, result);
    // Until now they were somebody else's, and the program remembers that for a while.
    for (const assetId of sourceAssetIds) {
      invoke('asset:repair-cache', { assetId, forceRepair: true }).catch(() => {}); // Whoever opens it asks again.
    }
    return true;
  } catch (error) {
    console.warn('[board] documents could not be copied:', codeOf(error) ?? messageOf(error));
    return false;
  }
}

/**
 * For nodes that are about to be cut from a shared board: its people can read each other's files only as long as the board
 * shows them, so that a later paste on another board would find nothing. The files of a team stay readable.
 */
export async function keepSharedFiles(
  { boardId, scope, nodes }: Pick<BoardClip, 'boardId' | 'scope' | 'nodes'>,
  invoke: InvokeMain = invokeMain,
): Promise<void> {
  const sourceAssetIds = assetIdsOf(nodes);
  const expectedUserId = currentExpectedUserId();
  const isOfOthers = scope?.originScope === 'shared' && !teamBoardId.safeParse(boardId).success;
  if (!isOfOthers || !sourceAssetIds.length || !expectedUserId) return;
  const request = { operationId: crypto.randomUUID(), sourceBoardId: boardId, targetBoardId: boardId };
  await invoke('asset:materialize-shared-to-board', { ...request, expectedUserId, sourceAssetIds }).catch((error) =>
    // The own pictures can be pasted all the same.
    console.warn('[board] the files of cut nodes could not be copied:', codeOf(error) ?? messageOf(error)),
  );
}

function assetIdsOf(nodes: readonly BoardNode[]): readonly string[] {
  const references = nodes.flatMap(({ data }) => collectNodeAssetReferences(data));
  return [...new Set(references.map(({ sourceAssetId }) => sourceAssetId))];
}

export function clipboardDocumentDescriptors(nodes: readonly BoardNode[]): ClipboardDocumentDescriptor[] {
  return nodes
    .filter(({ type }) => type === 'documentFileNode')
    .map(({ data }) => {
      const [assetId, operationKey] = [textOf(data.assetId), textOf(data.operationKey)];
      if (!assetId || !OPERATION_KEY.test(operationKey)) {
        throw codedError('board_clipboard_document_descriptor_invalid');
      }
      return { assetId, operationKey };
    });
}

/** One receipt a document, in their order, each for the object that the transfer made. */
export function verifyClipboardDocumentAdmissions(
  receipts: unknown,
  descriptors: readonly ClipboardDocumentDescriptor[],
  result: unknown,
): void {
  const objects = objectIdsOf(result);
  const isAdmitted = ({ assetId, operationKey }: ClipboardDocumentDescriptor, receipt: unknown) =>
    isRecord(receipt) &&
    receipt.state === 'finalized' &&
    receipt.assetId === assetId &&
    receipt.operationKey === operationKey &&
    typeof receipt.assetObjectId === 'string' &&
    receipt.assetObjectId !== '' &&
    receipt.assetObjectId === objects?.get(assetId);
  const confirmed =
    objects !== null &&
    Array.isArray(receipts) &&
    receipts.length === descriptors.length &&
    descriptors.every((descriptor, index) => isAdmitted(descriptor, receipts[index]));
  if (!confirmed) throw codedError('board_clipboard_document_admission_unconfirmed');
}

function objectIdsOf(result: unknown): ReadonlyMap<unknown, unknown> | null {
  const assets = isRecord(result) ? result.assets : null;
  if (!Array.isArray(assets)) return null;
  return new Map(assets.filter(isRecord).map(({ assetId, assetObjectId }) => [assetId, assetObjectId]));
}
