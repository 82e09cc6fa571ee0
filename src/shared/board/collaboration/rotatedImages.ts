/**
 * Fits the frame of an image that one person rotates while another one crops or resizes it. Yjs keeps both the rotation
 * and the size of the other person: without this, the frame would still be upright and hide parts of the image.
 */
import * as Y from 'yjs';
import { finiteNumberOf } from '../../records/looseValues.ts';
import { isSideways } from '../geometry/arranging.ts';
import type { BoardContent, Size } from '../model.ts';
import { isBasedOn } from './concurrentTexts.ts';
import type { DocumentTypes } from './documentLayout.ts';
import { writeChangeSet } from './documentWriting.ts';

/** Simultaneous sizes may differ by a rounded pixel. */
const TOLERANCE = 0.02;

/** `own` is the document of this window before the merge. Must be called inside a transaction. */
export function fitRotatedImages(
  merged: DocumentTypes,
  changedIds: ReadonlySet<string>,
  own: { types: DocumentTypes; snapshot: BoardContent },
): void {
  const { collections } = merged;
  const { records } = collections.nodes;
  const patches = own.snapshot.nodes.flatMap(({ id, data, style }) => {
    const record = changedIds.has(id) ? records.get(id)?.toJSON() : undefined;
    if (!record || isSideways(record.data?.rotation) === isSideways(data.rotation)) return [];
    // A replaced image has its own proportions.
    if (record.data?.assetId !== data.assetId) return [];
    const [width, height] = [numberOf(style?.width), numberOf(style?.height)];
    const [mergedWidth, mergedHeight] = [numberOf(record.style?.width), numberOf(record.style?.height)];
    const stretch = (mergedWidth * width) / (mergedHeight * height);
    const [x, y] = [numberOf(record.position?.x), numberOf(record.position?.y)];
    if (![stretch, x, y].every(Number.isFinite) || Math.abs(stretch - 1) < TOLERANCE) return [];
    // Somebody may have rotated the image and then resized it, for example while offline.
    if (!isSizeConcurrent(merged, own.types, { id, width, height })) return [];
    const position = { x: x + (mergedWidth - height) / 2, y: y + (mergedHeight - width) / 2 };
    return [{ id, patch: { position, style: { width: height, height: width } } }];
  });
  if (patches.length) writeChangeSet(collections.nodes, { upsert: [], patches, deleteIds: [] });
}

/** The merged records are not validated yet. `Number` would throw an error for some objects, and block all updates. */
function numberOf(value: unknown): number {
  return finiteNumberOf(value) ?? Number.NaN;
}

/** Returns true if the person who rotated the image hadn't received the size that this window shows. */
function isSizeConcurrent(
  merged: DocumentTypes,
  own: DocumentTypes,
  { id, width, height }: Size & { id: string },
): boolean {
  return ['width', 'height'].some((side) => {
    const [value, earlier] = [sizeItemOf(merged, id, side), sizeItemOf(own, id, side)];
    const { doc } = merged.metadata;
    if (!doc || !value || !earlier) return false;
    // Rotating replaces both values, unless the frame is a square.
    if (Y.compareIDs(value.lastId, earlier.lastId)) return width !== height;
    return !isBasedOn(doc, value, earlier);
  });
}

function sizeItemOf({ collections }: DocumentTypes, nodeId: string, side: string): Y.Item | undefined {
  const style = collections.nodes.records.get(nodeId)?.get('style');
  return style instanceof Y.Map ? style._map.get(side) : undefined;
}
