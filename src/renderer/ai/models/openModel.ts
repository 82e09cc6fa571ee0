import type { BoardNode } from '../../../shared/board/model.ts';
import { isModel3dAsset } from '../../../shared/board/nodes/mediaKinds.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { openStage } from '../board/stage.ts';

/** Returns true for a 3D model on the board whose file is stored. */
export function isStoredModel({ data }: BoardNode): boolean {
  return isModel3dAsset(data) && data.isGhost !== true && textOf(data.assetId) !== '';
}

export function openModel(node: BoardNode): void {
  const { assetId, jobId } = node.data;
  const name = nodeDisplayTitle(node);
  openStage({ kind: 'model', nodeId: node.id, assetId: textOf(assetId), jobId: textOf(jobId) || null, name });
}
