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

/**
 * Adds a layer above the given one, or on top of all layers, and makes it active. Layers that are clipped to the given one
 * stay below. Otherwise, they would be clipped to the new layer: for example, a sofa would lose its brightness.
 */
export function addLayerAbove(doc: ImageDocument, belowId: string | null, layer: ImageLayer): ImageDocument {
  const clipped = layer.clipped ? undefined : clippedAbove(doc, belowId).at(-1);
  return addDirectlyAbove(doc, clipped?.id ?? belowId, layer);
}

function addDirectlyAbove(doc: ImageDocument, belowId: string | null, layer: ImageLayer): ImageDocument {
  const below = belowId ? placeOf(doc, belowId) : null;
  const place = below ? { ...below, index: below.index + 1 } : { parentId: null, index: doc.layers.length };
  return { ...doc, layers: insertLayers(doc.layers, place, [layer]), activeLayerId: layer.id };
}

/**
 * Adds the visible layers that must be merged together with these, because they are clipped to one of them. Otherwise, the
 * fabric of a sofa would cover the whole photo after the sofa was merged with it.
 */
export function withClipped(doc: ImageDocument, ids: LayerIds): LayerIds {
  const bases = [...ids].filter((id) => !findLayer(doc.layers, id)?.clipped);
  const clipped = bases.flatMap((id) => {
    const above = clippedAbove(doc, id);
    // A single base keeps its outline, so the layers above the merged ones can stay clipped to it.
    return bases.length > 1 ? above : above.slice(0, above.findLastIndex((layer) => ids.has(layer.id)) + 1);
  });
  return new Set([...ids, ...clipped.filter(({ visible }) => visible).map(({ id }) => id)]);
}

/**
 * Adds all layers that are clipped to one of these. Without their base, they would be clipped to the next layer below: the
 * fabric of a sofa would cover the whole photo.
 */
function withAllClipped(doc: ImageDocument, ids: LayerIds): LayerIds {
  const bases = [...ids].filter((id) => {
    const layer = findLayer(doc.layers, id);
    // Layers can't be clipped to an adjustment layer.
    return layer && !layer.clipped && layer.type !== 'adjustment';
  });
  return new Set([...ids, ...bases.flatMap((id) => clippedAbove(doc, id).map((layer) => layer.id))]);
}

/** Returns the clipped layers that follow directly above a layer. */
function clippedAbove(doc: ImageDocument, id: string | null): Layers {
  const place = id ? placeOf(doc, id) : null;
  if (!place) return [];
  const above = (childrenOf(doc.layers, place.parentId) ?? []).slice(place.index + 1);
  const end = above.findIndex(({ clipped }) => !clipped);
  return end < 0 ? above : above.slice(0, end);
}

/**
 * Returns true if the AI result of a layer must be clipped as well: because its source is, or because other layers are
 * clipped to the source and would otherwise only show on the result.
 */
export function isResultClipped(doc: ImageDocument, sourceId: string | null, { keepSource = false }): boolean {
  const source = findLayer(doc.layers, sourceId);
  return source?.clipped === true || (keepSource && clippedAbove(doc, sourceId).length > 0);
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
  const added = addDirectlyAbove(doc, belowId, layer);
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

/** Layers that are clipped to a removed one are removed with it. */
export function removeLayers(doc: ImageDocument, ids: LayerIds): ImageDocument {
  // An AI result also gets the layers that were clipped to its source. They return to the source, which is hidden below it.
  const bases = [...ids].filter((id) => !replacesHiddenSource(doc, id, ids));
  const removed = withAllClipped(doc, new Set(bases)).union(ids);
  const layers = mapLayers(doc.layers, (layer) => (removed.has(layer.id) ? [] : layer));
  if (layers === doc.layers) return doc;
  if (findLayer(layers, doc.activeLayerId)) return { ...doc, layers };
  return { ...doc, layers, activeLayerId: nextActive(doc, layers) };
}

function replacesHiddenSource(doc: ImageDocument, id: string, removed: LayerIds): boolean {
  const [layer, place] = [findLayer(doc.layers, id), placeOf(doc, id)];
  const below = place && childrenOf(doc.layers, place.parentId)?.[place.index - 1];
  return layer?.type === 'raster' && layer.origin !== undefined && below?.visible === false && !removed.has(below.id);
}

/** Returns the closest remaining layer below the deleted one, or else above it. */
function nextActive({ layers: before, activeLayerId }: ImageDocument, layers: Layers): string | null {
  const order = [...walkLayers(before)].map(({ id }) => id);
  const at = order.indexOf(activeLayerId ?? '');
  const candidates = [...order.slice(0, at).toReversed(), ...order.slice(at)];
  return candidates.find((id) => findLayer(layers, id)) ?? null;
}

/** The layers keep their order, and those that are clipped to them move along. A group can't be moved into itself. */
export function moveLayers(doc: ImageDocument, ids: LayerIds, { parentId, index }: LayerPlace): ImageDocument {
  const moved = topLayers(doc.layers, withAllClipped(doc, ids));
  const [lowest] = moved;
  if (!lowest || moved.some((layer) => findLayer([layer], parentId))) return doc;
  const siblings = childrenOf(doc.layers, parentId);
  if (!siblings) return doc;
  const others = siblings.filter((layer) => !moved.includes(layer));
  const below = siblings.slice(0, index).filter((layer) => !moved.includes(layer)).length;
  const isMovedDown = siblings.indexOf(lowest) >= index;
  const target = lowest.clipped ? below : outsideClippedLayers(others, below, isMovedDown);
  const rest = mapLayers(doc.layers, (layer) => (moved.includes(layer) ? [] : layer));
  const layers = insertLayers(rest, { parentId, index: target }, moved);
  return orderOf(layers) === orderOf(doc.layers) ? doc : { ...doc, layers };
}

/** Between a sofa and its fabric, a moved layer would get the fabric. So it is moved past both. */
function outsideClippedLayers(layers: Layers, index: number, isMovedDown: boolean): number {
  if (!layers[index]?.clipped) return index;
  if (isMovedDown)
    return Math.max(
      0,
      layers.slice(0, index).findLastIndex(({ clipped }) => !clipped),
    );
  const end = layers.findIndex(({ clipped }, at) => at > index && !clipped);
  return end < 0 ? layers.length : end;
}

/** Moves a layer one step up or down among its siblings. */
export function moveOneStep(doc: ImageDocument, id: string, by: 1 | -1): ImageDocument {
  const place = placeOf(doc, id);
  const ids = new Set([id]);
  const index = place ? place.index + (by > 0 ? withAllClipped(doc, ids).size + 1 : -1) : -1;
  return place && index >= 0 ? moveLayers(doc, ids, { ...place, index }) : doc;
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

/**
 * Returns true if the lowest layer has no effect without the ones below it: an adjustment, or a layer that is clipped to
 * another one. Merging it without them would change the whole picture.
 */
export function needsLayersBelow(merged: Layers): boolean {
  const lowest = merged.find(({ visible }) => visible);
  if (!lowest) return false;
  if (lowest.type === 'group' && lowest.blend === 'pass-through' && needsLayersBelow(lowest.children)) return true;
  return lowest.type === 'adjustment' || (lowest.clipped === true && !merged.every(({ clipped }) => clipped));
}

/**
 * Returns true if the lowest layer is a group whose adjustments also change layers below the group. In the merged layer,
 * they would only change the group.
 */
export function adjustsLayersBelow({ layers }: Pick<ImageDocument, 'layers'>, merged: Layers): boolean {
  const lowest = merged.find(({ visible }) => visible);
  return lowest !== undefined && hasOpenAdjustment(lowest) && isAboveOthers(layers, lowest.id);
}

function hasOpenAdjustment(layer: ImageLayer): boolean {
  if (layer.type !== 'group' || layer.blend !== 'pass-through' || layer.clipped) return false;
  return layer.children.some(
    (child) => child.visible && ((child.type === 'adjustment' && !child.clipped) || hasOpenAdjustment(child)),
  );
}

/** Groups with a blend mode of their own are drawn apart, so nothing in them changes the layers below the group. */
function isAboveOthers(layers: Layers, id: string): boolean {
  const parent = parentOf(layers, id);
  const siblings = parent?.children ?? layers;
  const index = siblings.findIndex((layer) => layer.id === id);
  if (siblings.slice(0, index).some(({ visible }) => visible)) return true;
  return parent?.blend === 'pass-through' && !parent.clipped && isAboveOthers(layers, parent.id);
}

export function groupLayers(doc: ImageDocument, ids: LayerIds, { id, name }: Pick<GroupLayer, 'id' | 'name'>) {
  const members = topLayers(doc.layers, withAllClipped(doc, ids));
  const top = members.at(-1);
  const place = top && placeOf(doc, top.id);
  if (!top || !place) return doc;
  // In an unclipped group, the fabric of a sofa would cover the whole photo.
  const isClipped = members.every(({ clipped }) => clipped);
  // The content of a clipped group is drawn apart, so only the blend mode of the group has an effect on the sofa.
  const isSameBlend = members.every(({ blend }) => blend === top.blend);
  const group: GroupLayer = {
    id,
    name,
    type: 'group',
    visible: true,
    opacity: 1,
    blend: isClipped && isSameBlend ? top.blend : 'pass-through',
    children: isClipped ? members.map(unclipped) : members,
    collapsed: false,
    ...(isClipped && { clipped: true }),
  };
  const siblings = childrenOf(doc.layers, place.parentId) ?? [];
  const index = place.index - siblings.slice(0, place.index).filter((layer) => members.includes(layer)).length;
  const rest = mapLayers(doc.layers, (layer) => (members.includes(layer) ? [] : layer));
  return { ...doc, layers: insertLayers(rest, { ...place, index }, [group]), activeLayerId: id };
}

export function ungroupLayer(doc: ImageDocument, id: string): ImageDocument {
  const group = findLayer(doc.layers, id);
  if (group?.type !== 'group') return doc;
  const children = group.clipped
    ? group.children.map((child) => ({ ...child, clipped: true as const }))
    : group.children;
  const layers = mapLayers(doc.layers, (layer) => (layer === group ? children : layer));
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
