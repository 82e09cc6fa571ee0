import { useRestoredMarks } from '../page/useRestoredMarks.ts';
import type { ToolSession } from '../page/useTool.ts';
import { assetsOfBoard } from '../source/sourceAssets.ts';
import { restoreMask } from './restoreMask.ts';
import { type MaskEdit, useMask } from './useMask.ts';

/**
 * The selection on the picture of a tool page. `maskAssetId` is that of a reopened result, which replaces it. Empty if the
 * result has none.
 */
export function usePageMask({ tool, source, boardId, restoreId }: ToolSession, maskAssetId: string): MaskEdit {
  const mask = useMask(`${tool.id} ${source?.assetId}`);
  useRestoredMarks(restoreId, async () => {
    const restored = maskAssetId && (await restoreMask(assetsOfBoard(boardId), maskAssetId));
    mask.draw(restored ? { ...restored, isWhole: true } : { kind: 'clear' });
  });
  return mask;
}
