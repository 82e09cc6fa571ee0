import { useEffect, useRef } from 'react';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ToolSession } from '../page/useTool.ts';
import { assetsOfBoard } from '../source/sourceAssets.ts';
import { restoreMask } from './restoreMask.ts';
import type { MaskEdit } from './useMask.ts';

/** Shows the selection of an earlier run until the user draws another one. An empty id means that there is none. */
export function useStoredMask(
  { shapes, draw }: MaskEdit,
  maskAssetId: string,
  { boardId, restoreId }: Pick<ToolSession, 'boardId' | 'restoreId'>,
): void {
  const restored = useRef<string | null>(null);
  const id = `${restoreId} ${maskAssetId}`;
  const isUntouched = shapes.length === 0;
  useEffect(() => {
    if (!maskAssetId || restored.current === id) return;
    restored.current = id;
    // This is the selection of the run that has just started. It must not return when the user undoes it.
    if (!isUntouched) return;
    restoreMask(assetsOfBoard(boardId), maskAssetId).then(draw, (error) =>
      console.warn('[ai] the selection of an earlier run is missing:', messageOf(error)),
    );
  }, [id, maskAssetId, boardId, isUntouched, draw]);
}
