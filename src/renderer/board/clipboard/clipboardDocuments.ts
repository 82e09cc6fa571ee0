/** Copies the files of pasted nodes that the target board can't read yet. Each document gets its own operation key. */

import type { BoardNode } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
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
/** Other failures, for example without a connection, don't mean that a file is missing. */
const GONE: readonly string[] = ['broken_reference', 'remote_missing'];

export function clipboardDocumentOperationKey(base: unknown, index: unknown): string {
  const invalid = () => codedError('board_clipboard_document_operation_key_invalid');
  if (typeof base !== 'string' || !base || !Number.isSafeInteger(index) || Number(index) < 0) throw invalid();
  const end = `_${String(index).padStart(4, '0')}`;
  // Shorten a long base name instead of the index, or several documents would get the same key.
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
  targetBoardId: ProjectId;
  /** Returns whether the target board can show a stored picture already. */
  canShow?: (assetId: string) => Promise<boolean>;
  /** Files that the source board doesn't have any more. They are not copied. */
  missing?: ReadonlySet<string>;
}

/**
 * Copies the uploaded documents of pasted nodes to the target board, with their previews. Other images are copied too if
 * one of the boards belongs to a team, because accounts and teams can't read each other's files, or if other users own
 * them on a shared board. Throws an error with a code if the server did not copy them.
 */
export async function copyNodeFiles(
  clip: Pick<BoardClip, 'boardId' | 'scope'>,
  arriving: ArrivingNodes,
  invoke: InvokeMain = invokeMain,
): Promise<void> {
  const { boardId: sourceBoardId, scope } = clip;
  const { nodes, targetBoardId, missing = new Set() } = arriving;
  const documents = nodes.filter(isDocument);
  const sourceAssetIds = [...(await findFilesToCopy(clip, arriving)).difference(missing)];
  if (!sourceAssetIds.length) return;
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) throw codedError('not_authenticated');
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
  // The program caches that these files were unreadable. Refresh the cache now that the account owns copies.
  for (const assetId of sourceAssetIds) {
    invoke('asset:repair-cache', { assetId, forceRepair: true }).catch(() => {}); // Opening the file retries this.
  }
}

const isDocument = ({ type }: BoardNode) => type === 'documentFileNode';

/** Returns the ids of the files that the target board can't read yet. */
async function findFilesToCopy(
  { boardId, scope }: Pick<BoardClip, 'boardId' | 'scope'>,
  { nodes, targetBoardId, canShow = async () => false }: ArrivingNodes,
): Promise<Set<string>> {
  const isWithTeam = [boardId, targetBoardId].some(namesTeamBoard);
  const copied = new Set(assetIdsOf(isWithTeam ? nodes : nodes.filter(isDocument)));
  if (scope?.originScope !== 'shared') return copied;
  // Images that the target board can show already are not copied, so that they can be pasted offline.
  const others = assetIdsOf(nodes).filter((assetId) => !copied.has(assetId));
  await Promise.all(others.map(async (assetId) => !(await canShow(assetId)) && copied.add(assetId)));
  return copied;
}

/**
 * Copies the files of the nodes, and returns the nodes. If files were deleted or are no longer shared, only the nodes that
 * show them are left out. Otherwise, one missing image would keep everything else from being pasted.
 */
export async function copyAvailableFiles(
  clip: Pick<BoardClip, 'boardId' | 'scope'>,
  { nodes, ...target }: ArrivingNodes,
  invoke: InvokeMain = invokeMain,
): Promise<readonly BoardNode[]> {
  try {
    await copyNodeFiles(clip, { ...target, nodes }, invoke);
    return nodes;
  } catch (error) {
    if ((codeOf(error) ?? messageOf(error)) !== 'board_asset_source_missing') throw error;
    // Don't check the other files: the server doesn't know images that are still being uploaded.
    const missing = await findMissingFiles(clip.boardId, await findFilesToCopy(clip, { ...target, nodes }), invoke);
    const available = nodes.filter(({ data }) => !missing.has(textOf(data.assetId)));
    if (!missing.size || !available.length) throw error;
    await copyNodeFiles(clip, { ...target, nodes: available, missing }, invoke);
    return available;
  }
}

async function findMissingFiles(
  sharedBoardId: ProjectId,
  assetIds: ReadonlySet<string>,
  invoke: InvokeMain,
): Promise<ReadonlySet<string>> {
  const missing = new Set<string>();
  const check = async (assetId: string) => {
    const answer = await invoke('asset:load', { assetId, sharedBoardId, authorizeOnly: true });
    if ('failureCode' in answer && GONE.includes(answer.failureCode)) missing.add(assetId);
  };
  await Promise.all([...assetIds].map(check));
  return missing;
}

/**
 * Gives the account its own copies of the images and image documents of nodes that are being cut from a shared board. Its
 * members can read each other's files only while the board uses them, so a later paste on another board would find
 * nothing. Throws an error with a code if the copies are not confirmed.
 */
export async function keepSharedFiles(
  { boardId, scope, nodes }: Pick<BoardClip, 'boardId' | 'scope' | 'nodes'>,
  invoke: InvokeMain = invokeMain,
): Promise<void> {
  if (scope?.originScope === 'shared') await keepFilesOfOthers({ boardId, nodes }, invoke);
}

/** The same for nodes that are saved as a new project. Files of a team stay readable. */
export async function keepFilesOfOthers(
  { boardId, nodes }: Pick<BoardClip, 'boardId' | 'nodes'>,
  invoke: InvokeMain = invokeMain,
): Promise<void> {
  const assetIds = assetIdsOf(nodes);
  const imageDocumentIds = nodes.flatMap(({ data }) => textOf(recordOf(data.imageDocRef).docId) || []);
  if (namesTeamBoard(boardId) || !(assetIds.length + imageDocumentIds.length)) return;
  const expectedUserId = currentExpectedUserId() ?? '';
  const answer = await invoke('item-copy:keep-shared-files', { expectedUserId, boardId, assetIds, imageDocumentIds });
  if (!answer.success) throw codedError(answer.error);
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

/**
 * Checks that there is one receipt per document, in the same order, for the object that was copied. Throws otherwise.
 */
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
