import type { PlainRecord } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { startRun } from '../run/runs.ts';
import type { AiToolId } from '../tools/tools.ts';
import { placeBeside } from './places.ts';

/** Starts a tool with a picture of the board. The result will stand beside it. */
export function runTool(canvas: BoardCanvasCore, item: SceneItem, tool: AiToolId, settings: PlainRecord = {}): void {
  const source = { nodeId: item.id, assetId: String(pictureOf(item.node).assetId) };
  void startRun({ ...canvas, tool, settings, source, ...placeBeside(canvas, item) });
}
