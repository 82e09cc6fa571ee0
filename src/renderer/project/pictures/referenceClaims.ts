/**
 * Tells the server which stored images a new board uses. Otherwise, the server could not decide which images of the
 * account are unused.
 */

import type { BoardNode } from '../../../shared/board/model.ts';
import type { ReferenceClaimSet } from '../../../shared/channels/board.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { collectNodeAssetReferences, transferReferenceClaims } from '../../board/clipboard/assetImportScope.ts';
import { currentExpectedUserId, type InvokeMain } from '../../bridge/index.ts';

/** The server accepts no more in one request. */
const MOST_CLAIMS = 256;

export interface NewBoardPictures {
  boardId: ProjectId;
  /** The board from which the nodes were copied. */
  sourceBoardId: ProjectId;
  nodes: readonly BoardNode[];
}

/** Returns null for a board without images, and if the server can't confirm them. The board is saved anyway. */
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
