/**
 * The documents of pasted cards: pages, sheets, slides, office files and files of the library. In the same project, a
 * pasted card shows the same document. In another project, it gets a copy, because the documents of a project are deleted
 * with it.
 */

import type { BoardNode } from '../../../shared/board/model.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { sendDrafts } from '../../platform/drafts/draftSenders.ts';
import type { BoardClip } from './boardClip.ts';
import { documentIdOf } from './prepareNodes.ts';

/** The keys of unanswered requests. If the user pastes again, the server returns the copies that it has made already. */
const unansweredKeys = new Map<string, string>();

/** Returns the nodes with the ids of the copied documents. Throws an error with a code if they could not be copied. */
export async function copyCardDocuments(
  { boardId: sourceBoardId, nodes }: Pick<BoardClip, 'boardId' | 'nodes'>,
  targetBoardId: ProjectId,
  invoke: InvokeMain = invokeMain,
): Promise<BoardNode[]> {
  const documentIds = documentIdsOf(nodes);
  if (sourceBoardId === targetBoardId || !documentIds.length) return [...nodes];
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) throw codedError('not_authenticated');
  // The server copies its own versions, so send the latest changes first.
  const unsent = await sendDrafts(expectedUserId, documentIds);
  if (unsent.length) throw codedError('item_copy_unsent');
  const documents = { expectedUserId, documentIds, sourceBoardId, targetBoardId };
  const request = JSON.stringify(documents);
  const key = unansweredKeys.get(request) ?? crypto.randomUUID();
  unansweredKeys.set(request, key);
  const answer = await invoke('item-copy:copy-documents', { ...documents, key });
  if (!answer.success) throw codedError(answer.error);
  unansweredKeys.delete(request);
  return nodes.map((node) => {
    const id = documentIdOf(node);
    const newId = id && memberOf(answer.newIds, id);
    if (newId) return withDocument(node, newId, targetBoardId);
    return id ? withoutDocument(node, sourceBoardId) : node;
  });
}

export function documentIdsOf(nodes: readonly BoardNode[]): readonly string[] {
  return [...new Set(nodes.flatMap((node) => documentIdOf(node) ?? []))];
}

export function withDocument(node: BoardNode, newId: string, targetBoardId: ProjectId): BoardNode {
  const field = nodeKindOf(node.type)?.documentIdField ?? '';
  const { historyBoardId: _, ...data } = node.data;
  const library = data.libraryBoardId !== undefined && { libraryBoardId: targetBoardId };
  return { ...node, data: { ...data, ...library, [field]: newId } };
}

/** The document was deleted, or the account can't open its project. The card finds out which by the id of the project. */
function withoutDocument(node: BoardNode, sourceBoardId: ProjectId): BoardNode {
  // Don't use `boardId`: pasted nodes already name their new project there.
  const historyBoardId = textOf(node.data.historyBoardId) || sourceBoardId;
  return { ...node, data: { ...node.data, historyBoardId } };
}
