/**
 * Tells the server which stored pictures a new board shows. Until it knows, it can't say of any picture of the account
 * that nobody uses it.
 */
import type { BoardNode } from '../../../shared/board/model.ts';
import type { ReferenceClaimSet } from '../../../shared/channels/board.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { collectNodeAssetReferences, transferReferenceClaims } from '../../board/clipboard/assetImportScope.ts';
import { currentExpectedUserId, type InvokeMain } from '../../bridge/index.ts';

/** As many as the server takes at once. */
const MOST_CLAIMS = 256;

export interface NewBoardPictures {
  boardId: string;
  /** Where the nodes were until now. */
  sourceBoardId: string;
  nodes: readonly BoardNode[];
}

/** Null for a board without pictures, and when the server can't confirm them: the board is saved all the same. */
export async function claimPictures(
  invoke: InvokeMain,
  { boardId: targetBoardId, sourceBoardId, nodes }: NewBoardPictures,
): Promise<ReferenceClaimSet | null> {
  const shown = nodes.flatMap(({ data }) => collectNodeAssetReferences(data));
  const expectedUserId = currentExpectedUserId();
  if (!shown.length || shown.length > MOST_CLAIMS || !expectedUserId) return null;
  try {
    const { assets } = await invoke('asset:materialize-shared-to-board', {
      operationId: crypto.randomUUID(),
      sourceBoardId,
      targetBoardId,
      expectedUserId,
      sourceAssetIds: [...new Set(shown.map(({ sourceAssetId }) => sourceAssetId))],
    });
    const transferredAssets = new Map(assets.map(({ assetId, assetObjectId }) => [assetId, assetObjectId]));
    const plan = { assetTransfer: { status: 'materialized' } };
    return transferReferenceClaims({ plan, nodes, transferredAssets }, targetBoardId).claims;
  } catch (error) {
    console.warn('[board] the pictures of a new board are claimed later:', messageOf(error));
    return null;
  }
}
