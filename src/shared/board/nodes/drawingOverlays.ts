/** Strokes that were drawn on an image are stored in its node (`data.drawingEdit`), so their size has to be limited. */
import type { BoardNode } from '../model.ts';

export interface DrawingOverlayCheck {
  /** The overlay that may be stored, or null. */
  drawingEdit: object | null;
  reason: null | 'overlay_too_large' | 'board_full';
}

/** In characters of JSON, like the limit of a board. */
const MAX_OVERLAY_LENGTH = 500_000;
const MAX_OVERLAYS_LENGTH = 4_000_000;

/** `replacingNodeId` is the node whose current overlay will be replaced. */
export function checkDrawingOverlay(
  overlay: object | null,
  nodes: readonly BoardNode[] = [],
  { replacingNodeId }: { replacingNodeId?: string } = {},
): DrawingOverlayCheck {
  if (!overlay) return { drawingEdit: null, reason: null };
  const length = lengthOf(overlay);
  if (length > MAX_OVERLAY_LENGTH) return { drawingEdit: null, reason: 'overlay_too_large' };
  const others = nodes.filter(({ id, data }) => id !== replacingNodeId && data.drawingEdit);
  const total = others.reduce((sum, { data }) => sum + lengthOf(data.drawingEdit), length);
  return total > MAX_OVERLAYS_LENGTH
    ? { drawingEdit: null, reason: 'board_full' }
    : { drawingEdit: overlay, reason: null };
}

function lengthOf(overlay: unknown): number {
  return JSON.stringify(overlay).length;
}
