/** Pure functions that change the layers of a picture. The view's `assetId` always refers to the last final picture. */

import type { CompositeLayer } from '../../../shared/channels/layers.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { LayerAdjust } from '../../../shared/layers/layerAdjust.ts';
import {
  LAYER_STACK_SCHEMA,
  type Layer,
  type LayerStack,
  type LayerStackSnapshot,
  type PendingLayer,
  visibleLayers,
} from '../../../shared/layers/layerStack.ts';

export type LayerChange =
  | { kind: 'visibility'; layerId: string; isVisible: boolean }
  | { kind: 'opacity'; layerId: string; opacity: number }
  | { kind: 'adjust'; layerId: string; adjust: LayerAdjust }
  | { kind: 'name'; layerId: string; name: string | null }
  /** "up" moves the layer towards the viewer. */
  | { kind: 'move'; layerId: string; direction: 'up' | 'down' }
  | { kind: 'remove'; layerId: string };

/** Returns null if the last layer was removed. */
export function changeStack(stack: LayerStackSnapshot, change: LayerChange): LayerStackSnapshot | null {
  const { layerId } = change;
  const withLayer = (fields: Partial<Layer>): LayerStackSnapshot => ({
    ...stack,
    layers: stack.layers.map((layer) => (layer.layerId === layerId ? { ...layer, ...fields } : layer)),
  });
  switch (change.kind) {
    case 'visibility': {
      const others = stack.view.visibleLayerIds.filter((id) => id !== layerId);
      return { ...stack, view: { ...stack.view, visibleLayerIds: change.isVisible ? [...others, layerId] : others } };
    }
    case 'opacity':
      return withLayer({ opacity: change.opacity });
    case 'adjust':
      return withLayer({ adjust: change.adjust });
    case 'name':
      return withLayer({ name: change.name });
    case 'move': {
      const from = stack.layers.findIndex((layer) => layer.layerId === layerId);
      const to = from + (change.direction === 'up' ? 1 : -1);
      const [layer, other] = [stack.layers[from], stack.layers[to]];
      return layer && other ? { ...stack, layers: stack.layers.with(from, other).with(to, layer) } : stack;
    }
    case 'remove':
      return withoutLayer(stack, layerId);
  }
}

function withoutLayer(stack: LayerStackSnapshot, removedId: string): LayerStackSnapshot | null {
  const layers = stack.layers.filter(({ layerId }) => layerId !== removedId);
  const newest = layers.at(-1);
  if (!newest) return null;
  const { view } = stack;
  return {
    ...stack,
    layers,
    view: {
      ...view,
      visibleLayerIds: view.visibleLayerIds.filter((id) => id !== removedId),
      versionLayerId: view.versionLayerId === removedId ? newest.layerId : view.versionLayerId,
    },
  };
}

interface NodePlace {
  boardId: ProjectId;
  nodeId: string;
  /** The ids of layers that are older than the run. If the picture doesn't contain one of them, it was deleted. */
  earlierLayerIds: readonly string[];
}

/** Returns new layers of this picture that it doesn't show yet, including layers from another computer. */
export function missingLayers(
  known: LayerStackSnapshot | null,
  { layers }: Pick<LayerStack, 'layers'>,
  { boardId, nodeId, earlierLayerIds }: NodePlace,
): Layer[] {
  const isKnown = (layerId: string) =>
    earlierLayerIds.includes(layerId) || known?.layers.some((layer) => layer.layerId === layerId) === true;
  return layers
    .map(({ layer }) => layer)
    .filter((layer) => layer.boardId === boardId && layer.nodeId === nodeId && !isKnown(layer.layerId));
}

interface Additions {
  pending: Pick<PendingLayer, 'base'>;
  stack: Pick<LayerStack, 'stackId' | 'frame'>;
  ownerUserId: string;
  /** At least one layer. They become visible on top of the others. */
  layers: readonly Layer[];
}

export function addLayers(known: LayerStackSnapshot | null, additions: Additions): LayerStackSnapshot {
  const { pending, stack, ownerUserId, layers } = additions;
  const added = layers.map(({ layerId }) => layerId);
  return {
    schema: LAYER_STACK_SCHEMA,
    stackId: stack.stackId,
    ownerUserId: known?.ownerUserId ?? ownerUserId,
    base: known?.base ?? pending.base,
    frame: stack.frame,
    layers: [...(known?.layers ?? []), ...layers],
    view: {
      assetId: known?.view.assetId ?? pending.base.sourceAssetId,
      versionLayerId: added.at(-1) ?? known?.view.versionLayerId ?? '',
      visibleLayerIds: [...(known?.view.visibleLayerIds ?? []), ...added],
    },
  };
}

/** Hides the old version of an edit, and puts the new one in its place. Later edits stay above both. */
export function replaceLayer(stack: LayerStackSnapshot, oldId: string, newId: string): LayerStackSnapshot {
  const replacement = stack.layers.find(({ layerId }) => layerId === newId);
  const others = stack.layers.filter(({ layerId }) => layerId !== newId);
  const at = others.findIndex(({ layerId }) => layerId === oldId);
  // Another user may have deleted the old version in the meantime.
  if (!replacement || at < 0) return stack;
  const visibleLayerIds = stack.view.visibleLayerIds.filter((id) => id !== oldId);
  return { ...stack, layers: others.toSpliced(at + 1, 0, replacement), view: { ...stack.view, visibleLayerIds } };
}

/** Hides a layer and everything above it, which is how the picture looked before that edit. */
export function belowLayer(stack: LayerStackSnapshot, topId: string): LayerStackSnapshot {
  const end = stack.layers.findIndex(({ layerId }) => layerId === topId);
  const lower = stack.layers.slice(0, end).map(({ layerId }) => layerId);
  const visibleLayerIds = stack.view.visibleLayerIds.filter((id) => lower.includes(id));
  return { ...stack, view: { ...stack.view, visibleLayerIds } };
}

export function compositeLayersOf(stack: LayerStackSnapshot): CompositeLayer[] {
  return visibleLayers(stack).map(({ resultAssetId, maskAssetId, align, sizeRule, opacity, adjust }) => ({
    resultAssetId,
    maskAssetId,
    align,
    sizeRule,
    opacity,
    ...(adjust && { adjust }),
  }));
}
