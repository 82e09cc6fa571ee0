import type { SelectedPicture } from '../tools/registry.ts';
import { withShownPicture } from './shownPicture.ts';
import { openStage, type Stage } from './stage.ts';

/** Opens a tool over the board with the selected picture, as the board shows it. */
export function openWithPicture(
  { canvas, item }: SelectedPicture,
  stageOf: (picture: { nodeId: string; assetId: string }) => Stage,
): void {
  void withShownPicture(canvas, item.node, (assetId) => openStage(canvas, stageOf({ nodeId: item.id, assetId })));
}
