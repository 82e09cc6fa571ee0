/**
 * Fits the frame of an image that one person rotates while another one crops or resizes it. Yjs keeps both the rotation
 * and the size of the other person: without this, the frame would still be upright and hide parts of the image.
 */
import type { BoardContent } from '../model.ts';
import type { DocumentTypes } from './documentLayout.ts';
import { writeChangeSet } from './documentWriting.ts';

/** Simultaneous sizes may differ by a rounded pixel. */
const TOLERANCE = 0.02;

/** `own` is the content of this window before the merge. Must be called inside a transaction. */
export function fitRotatedImages(
  { collections }: DocumentTypes,
  changedIds: ReadonlySet<string>,
  own: BoardContent,
): void {
  const { records } = collections.nodes;
  const patches = own.nodes.flatMap(({ id, data, style }) => {
    const merged = changedIds.has(id) ? records.get(id)?.toJSON() : undefined;
    const isSideways = (value: unknown) => Math.round((Number(value) || 0) / 90) % 2 !== 0;
    if (!merged || isSideways(merged.data?.rotation) === isSideways(data.rotation)) return [];
    // A replaced image has its own proportions.
    if (merged.data?.assetId !== data.assetId) return [];
    const [width, height] = [Number(style?.width), Number(style?.height)];
    const { width: mergedWidth, height: mergedHeight } = merged.style ?? {};
    const stretch = (mergedWidth * width) / (mergedHeight * height);
    if (!Number.isFinite(stretch) || Math.abs(stretch - 1) < TOLERANCE) return [];
    const { x, y } = merged.position;
    const position = { x: x + (mergedWidth - height) / 2, y: y + (mergedHeight - width) / 2 };
    return [{ id, patch: { position, style: { width: height, height: width } } }];
  });
  if (patches.length) writeChangeSet(collections.nodes, { upsert: [], patches, deleteIds: [] });
}
