/** Pure functions for the changes that each operation makes to a stack. */
import type { LayerStackEdits } from '../../../src/shared/channels/layerStack.ts';
import {
  type Layer,
  type LayerKind,
  type LayerStackVersion,
  MAX_LAYERS,
} from '../../../src/shared/layers/layerStack.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import { Refusal } from '../refusal.ts';

export interface Frame {
  width: number;
  height: number;
}

export interface StoredLayer {
  layer: Layer;
  kind: LayerKind;
  revision: number;
  isRemoved?: boolean;
}

export interface StackContent {
  frame: Frame;
  layers: readonly StoredLayer[];
  versions: Readonly<Record<string, LayerStackVersion>>;
}

/**
 * Adding the same layer again changes nothing. Computers repeat requests after a lost response, and this must not
 * restore a layer that was removed meanwhile.
 */
export function addLayer(stack: StackContent, layer: Layer, frame: Frame | null): StackContent {
  if (stack.layers.some((known) => known.layer.layerId === layer.layerId)) return stack;
  if (stack.layers.filter(({ isRemoved }) => !isRemoved).length >= MAX_LAYERS)
    throw new Refusal(409, 'layer_stack_full');
  const kind: LayerKind = layer.mergedLayerIds ? 'merged' : 'result';
  // Two computers may add layers at the same time. Keep the larger frame.
  const isLarger = frame !== null && frame.width * frame.height > stack.frame.width * stack.frame.height;
  return { ...stack, frame: isLarger ? frame : stack.frame, layers: [...stack.layers, { layer, kind, revision: 1 }] };
}

export function editLayers(stack: StackContent, { layers: edits = [], order = [] }: LayerStackEdits): StackContent {
  const layers = stack.layers.map((stored) => {
    const edit = edits.find(({ layerId }) => layerId === stored.layer.layerId);
    if (!edit) return stored;
    const { isRemoved = stored.isRemoved ?? false, ...changes } = edit;
    return { ...stored, layer: { ...stored.layer, ...changes }, revision: stored.revision + 1, isRemoved };
  });
  const placeOf = ({ layer }: StoredLayer) => {
    const place = order.indexOf(layer.layerId);
    return place < 0 ? order.length : place;
  };
  return { ...stack, layers: layers.toSorted((one, other) => placeOf(one) - placeOf(other)) };
}

export function saveVersion(stack: StackContent, version: LayerStackVersion): StackContent {
  const { versionLayerId } = version;
  if (!stack.layers.some(({ layer }) => layer.layerId === versionLayerId))
    throw new Refusal(404, 'layer_stack_layer_not_found');
  const known = memberOf(stack.versions, versionLayerId);
  return { ...stack, versions: { ...stack.versions, [versionLayerId]: { ...known, ...version } } };
}
