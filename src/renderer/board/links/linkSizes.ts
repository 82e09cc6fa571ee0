import type { Size } from '../../../shared/board/model.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import type { LinkData } from './linkOf.ts';

/** The size of a card without description and image. */
export const BARE_LINK_SIZE = { width: 320, height: 72 };
const WITH_WORDS = { ...BOARD_NODE_KINDS.linkNode.size };
const WITH_PICTURE = { width: 320, height: 272 };

/** Returns the size that fits the content, or null if the user has resized the card. */
export function fittingSize(now: Size, { previewAssetId, description }: Partial<LinkData>): Size | null {
  const isUntouched = [BARE_LINK_SIZE, WITH_WORDS, WITH_PICTURE].some(
    ({ width, height }) => width === now.width && height === now.height,
  );
  if (!isUntouched) return null;
  return { ...(previewAssetId ? WITH_PICTURE : description ? WITH_WORDS : BARE_LINK_SIZE) };
}
