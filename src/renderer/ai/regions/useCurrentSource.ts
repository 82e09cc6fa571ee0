import { useEffect } from 'react';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { type SourcePicture, sourceOfNode } from '../kit/source/sourcePicture.ts';
import { nodeBelowLayer } from '../layers/nodeBelowLayer.ts';
import { useNode } from './useNode.ts';

interface CurrentSourceOptions {
  changedLayerId?: string | null;
  isEnabled?: boolean;
  /** True if the user has marked the picture. */
  hasMarks?: boolean;
  /** Returns false if the marks don't fit this picture. The page then keeps the old one until they are removed. */
  fitsMarks?: (next: SourcePicture) => boolean;
}

/**
 * Updates the source when the picture changes on its board. Every layer changes it, and the next edit must start from
 * the current picture. While the user changes a finished edit, the source is the picture without that edit.
 */
export function useCurrentSource(
  { board: { session }, source, shown, change }: ToolSession,
  { changedLayerId = null, isEnabled = true, hasMarks = false, fitsMarks = () => true }: CurrentSourceOptions,
): void {
  const isOnBoard = source?.boardId === session?.boardId;
  const node = useNode(session, isOnBoard ? (source?.nodeId ?? null) : null);
  const { assetId, turns } = node ? pictureOf(node) : { assetId: null, turns: 0 };
  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when the page may need another picture
  useEffect(() => {
    let isCurrent = true;
    if (!isEnabled || !session || !node || !assetId || shown) return;
    const found = nodeBelowLayer(session, node, changedLayerId).then((below) => sourceOfNode(session, below));
    found.then(
      (next) => {
        const isReplaced = !hasMarks || fitsMarks(next);
        if (isCurrent && isReplaced && next.assetId !== source?.assetId) change({ source: next });
      },
      (error) => console.warn('[ai] the picture of the board could not be read:', messageOf(error)),
    );
    return () => {
      isCurrent = false;
    };
  }, [session, assetId, turns, shown, changedLayerId, isEnabled, hasMarks]);
}
