import type { BoardNode } from '../../../shared/board/model.ts';
import { isModel3dAsset } from '../../../shared/board/nodes/mediaKinds.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { openStage } from '../board/stage.ts';

/** Returns true for a 3D model on the board whose file is stored. */
export function isStoredModel({ data }: BoardNode): boolean {
  return isModel3dAsset(data) && data.isGhost !== true && textOf(data.assetId) !== '';
}

/** Returns the job that made the model. Copies of a model keep it in a field of their own. */
export function modelJobIdOf({ data }: BoardNode): string | null {
  return textOf(data.jobId) || textOf(data.modelJobId) || null;
}

export function openModel(canvas: BoardCanvasCore, node: BoardNode): void {
  const assetId = textOf(node.data.assetId);
  const name = nodeDisplayTitle(node);
  openStage(canvas, { kind: 'model', nodeId: node.id, assetId, jobId: modelJobIdOf(node), name });
}
