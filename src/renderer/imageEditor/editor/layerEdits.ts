/**
 * Pure functions that change the list of layers. They return a new document, or the same object if nothing has changed.
 */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import {
  findLayer,
  type GroupLayer,
  type Guide,
  type ImageDocument,
  type ImageLayer,
  type LayerMask,
  mapLayers,
  walkLayers,
} from '../../../shared/imageEditor/imageDocument.ts';

export type LayerIds = ReadonlySet<string>;

/** The target position of layers: the id of a group, or null for the top level. `index` counts from the bottom. */
export interface LayerPlace {
  parentId: string | null;
  index: number;
}

type Layers = readonly ImageLayer[];

export function changeLayer<Layer extends ImageLayer>(
  doc: ImageDocument,
  id: string,
  change: (layer: ImageLayer) => Layer,
): ImageDocument {
  return changeLayers(doc, new Set([id]), change);
}

export function changeLayers<Layer extends ImageLayer>(
  doc: ImageDocument,
  ids: LayerIds,
  change: (layer: ImageLayer) => Layer,
): ImageDocument {
  return withLayers(
    doc,
    mapLayers(doc.layers, (layer) => (ids.has(layer.id) ? change(layer) : layer)),
  );
}

export function withLayers(doc: ImageDocument, layers: Layers): ImageDocument {
  return layers === doc.layers ? doc : { ...doc, layers };
}

export function activateLayer(doc: ImageDocument, activeLayerId: string | null): ImageDocument {
  return doc.activeLayerId === activeLayerId ? doc : { ...doc, activeLayerId };
}

export function parentOf(layers: Layers, id: string): GroupLayer | null {
  for (const layer of walkLayers(layers)) {
    if (layer.type === 'group' && layer.children.some((child) => child.id === id)) return layer;
  }
  return null;
}

export function placeOf(doc: ImageDocument, id: string): LayerPlace | null {
  const parent = parentOf(doc.layers, id);
  const index = (parent?.children ?? doc.layers).findIndex((layer) => layer.id === id);
  return index < 0 ? null : { parentId: parent?.id ?? null, index };
}

/** Adds a layer above the given one, or on top of all layers, and makes it active. */
export function addLayerAbove(doc: ImageDocument, belowId: string | null, layer: ImageLayer): ImageDocument {
  const below = belowId ? placeOf(doc, belowId) : null;
  const place = below ? { ...below, index: below.index + 1 } : { parentId: null, index: doc.layers.length };
  return { ...doc, layers: insertLayers(doc.layers, place, [layer]), activeLayerId: layer.id };
}

/**
 * Returns the layer below the result of an AI run: its source, or else the highest layer that was sent. Above all layers,
 * the result would cover the texts and arrows that the user has added while waiting.
 */
export function layerBelowResult(
  { layers }: ImageDocument,
  { sourceId, sentIds }: { sourceId: string | null; sentIds?: readonly string[] },
): string | null {
  if (findLayer(layers, sourceId)) return sourceId;
  // Merged layers have a new id. They would hide the result, so add it on top.
  if (sentIds?.some((id) => !findLayer(layers, id))) return null;
  // The results of other runs cover the sent layers, so they would hide this one.
  const isResult = (layer: ImageLayer) => layer.type === 'raster' && layer.origin !== undefined;
  return layers.findLast((layer) => !sentIds || sentIds.includes(layer.id) || isResult(layer))?.id ?? null;
}

/**
 * Adds the result of an AI run, which arrives at any time. It only becomes active if the user still works on the layer
 * below it, or on the one that was active when the run started (`firstId`). Otherwise, the next brush stroke would be on
 * the wrong layer.
 */
export function addResultAbove(
  doc: ImageDocument,
  belowId: string | null,
  layer: ImageLayer,
  firstId: string | null,
): ImageDocument {
  const added = addLayerAbove(doc, belowId, layer);
  const { activeLayerId } = doc;
  return [null, belowId, firstId].includes(activeLayerId) ? added : activateLayer(added, activeLayerId);
}

function insertLayers(layers: Layers, { parentId, index }: LayerPlace, added: Layers): Layers {
  if (parentId === null) return layers.toSpliced(index, 0, ...added);
  return mapLayers(layers, (layer) =>
    layer.id === parentId && layer.type === 'group'
      ? { ...layer, children: layer.children.toSpliced(index, 0, ...added) }
      : layer,
  );
}

export function removeLayers(doc: ImageDocument, ids: LayerIds): ImageDocument {
  const layers = mapLayers(doc.layers, (layer) => (ids.has(layer.id) ? [] : layer));
  if (layers === doc.layers) return doc;
  if (findLayer(layers, doc.activeLayerId)) return { ...doc, layers };
  return { ...doc, layers, activeLayerId: nextActive(doc, layers) };
}

/** Returns the closest remaining layer below the deleted one, or else above it. */
function nextActive({ layers: before, activeLayerId }: ImageDocument, layers: Layers): string | null {
  const order = [...walkLayers(before)].map(({ id }) => id);
  const at = order.indexOf(activeLayerId ?? '');
  const candidates = [...order.slice(0, at).toReversed(), ...order.slice(at)];
  return candidates.find((id) => findLayer(layers, id)) ?? null;
}

/** The layers keep their order. A group can't be moved into itself. */
export function moveLayers(doc: ImageDocument, ids: LayerIds, { parentId, index }: LayerPlace): ImageDocument {
  const moved = topLayers(doc.layers, ids);
  if (moved.length === 0 || moved.some((layer) => findLayer([layer], parentId))) return doc;
  const siblings = childrenOf(doc.layers, parentId);
  if (!siblings) return doc;
  const target = index - siblings.slice(0, index).filter(({ id }) => ids.has(id)).length;
  const rest = mapLayers(doc.layers, (layer) => (moved.includes(layer) ? [] : layer));
  const layers = insertLayers(rest, { parentId, index: target }, moved);
  return orderOf(layers) === orderOf(doc.layers) ? doc : { ...doc, layers };
}

function childrenOf(layers: Layers, parentId: string | null): Layers | null {
  if (parentId === null) return layers;
  const parent = findLayer(layers, parentId);
  return parent?.type === 'group' ? parent.children : null;
}

function orderOf(layers: Layers): string {
  return layers.map((layer) => (layer.type === 'group' ? `${layer.id}(${orderOf(layer.children)})` : layer.id)).join();
}

/** Returns the selected layers, without those that are inside a selected group. */
export function topLayers(layers: Layers, ids: LayerIds): ImageLayer[] {
  return layers.flatMap((layer) => {
    if (ids.has(layer.id)) return [layer];
    return layer.type === 'group' ? topLayers(layer.children, ids) : [];
  });
}

export function unclipped(layer: ImageLayer): ImageLayer {
  const { clipped: _, ...rest } = layer;
  return rest as ImageLayer;
}

export function groupLayers(doc: ImageDocument, ids: LayerIds, { id, name }: Pick<GroupLayer, 'id' | 'name'>) {
  const members = topLayers(doc.layers, ids);
  const top = members.at(-1);
  const place = top && placeOf(doc, top.id);
  if (!top || !place) return doc;
  const group: GroupLayer = {
    id,
    name,
    type: 'group',
    visible: true,
    opacity: 1,
    blend: 'pass-through',
    children: members,
    collapsed: false,
  };
  const siblings = childrenOf(doc.layers, place.parentId) ?? [];
  const index = place.index - siblings.slice(0, place.index).filter((layer) => members.includes(layer)).length;
  const rest = mapLayers(doc.layers, (layer) => (members.includes(layer) ? [] : layer));
  return { ...doc, layers: insertLayers(rest, { ...place, index }, [group]), activeLayerId: id };
}

export function ungroupLayer(doc: ImageDocument, id: string): ImageDocument {
  const group = findLayer(doc.layers, id);
  if (group?.type !== 'group') return doc;
  const layers = mapLayers(doc.layers, (layer) => (layer === group ? group.children : layer));
  return { ...doc, layers, activeLayerId: group.children.at(-1)?.id ?? nextActive(doc, layers) };
}

/**
 * Copies a layer with new ids. `copied` is called with each layer and the id of its copy, so that the pixels can be
 * copied as well.
 */
export function copyOfLayer(layer: ImageLayer, newId: () => string, copied: Map<string, string>): ImageLayer {
  const id = newId();
  copied.set(layer.id, id);
  if (layer.type !== 'group') return { ...layer, id };
  return { ...layer, id, children: layer.children.map((child) => copyOfLayer(child, newId, copied)) };
}

/** Moves a layer together with its mask, and a group together with its layers. */
export function shiftLayer(layer: ImageLayer, by: Point): ImageLayer {
  const mask = layer.mask && { mask: shiftMask(layer.mask, by) };
  if (layer.type === 'group') {
    return { ...layer, ...mask, children: layer.children.map((child) => shiftLayer(child, by)) };
  }
  if (layer.type === 'adjustment') return { ...layer, ...mask };
  return { ...layer, ...mask, x: layer.x + by.x, y: layer.y + by.y };
}

function shiftMask(mask: LayerMask, by: Point): LayerMask {
  return mask.width ? { ...mask, x: (mask.x ?? 0) + by.x, y: (mask.y ?? 0) + by.y } : mask;
}

export function shiftLayers(doc: ImageDocument, ids: LayerIds, by: Point): ImageDocument {
  if (by.x === 0 && by.y === 0) return doc;
  const chosen = new Set(topLayers(doc.layers, ids).map(({ id }) => id));
  return changeLayers(doc, chosen, (layer) => shiftLayer(layer, by));
}

/** Layers keep their pixels outside the new frame. */
export function cropDocument(doc: ImageDocument, { x, y, width, height }: Rect): ImageDocument {
  const by = { x: -x, y: -y };
  const guides = doc.guides && { guides: shiftGuides(doc.guides, by, { width, height }) };
  const [a, b, c, d, e, f] = doc.matrix ?? [1, 0, 0, 1, 0, 0];
  const matrix = [a, b, c, d, e + by.x, f + by.y] as const;
  return { ...doc, width, height, layers: doc.layers.map((layer) => shiftLayer(layer, by)), ...guides, matrix };
}

function shiftGuides(guides: readonly Guide[], by: Point, frame: Size): Guide[] {
  return guides
    .map(({ axis, at }) => ({ axis, at: at + by[axis] }))
    .filter(({ axis, at }) => at >= 0 && at <= (axis === 'x' ? frame.width : frame.height));
}

/** `anchor` is the part of the old frame that keeps its position: 0 is left or top, 1 is right or bottom. */
export function resizeCanvas(doc: ImageDocument, size: Size, anchor: Point): ImageDocument {
  const x = Math.round((doc.width - size.width) * anchor.x);
  const y = Math.round((doc.height - size.height) * anchor.y);
  return cropDocument(doc, { x, y, ...size });
}
