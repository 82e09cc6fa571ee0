import type { PlainRecord } from '../../../shared/board/model.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { finalItemOf } from '../../board/nodes/picture/finalPicture.ts';
import { startRun } from '../run/runs.ts';
import { placeBeside } from './places.ts';
import { withShownPicture } from './shownPicture.ts';

/** Starts a tool with a picture of the board. The result is placed beside it. */
export function runTool(canvas: BoardCanvasCore, item: SceneItem, tool: string, settings: PlainRecord = {}): void {
  // Until a rotated copy is stored, closing the window would lose the run.
  void finishOnBoard(canvas, async () => {
    const { node } = await finalItemOf(canvas, item);
    await withShownPicture(canvas, node, (assetId) => {
      const source = { nodeId: item.id, assetId };
      void startRun({ tool, settings, source, assets: canvas.assets, destination: placeBeside(canvas, item) });
    });
  });
}
