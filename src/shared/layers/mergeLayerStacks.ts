/**
 * Merges changes of two people to the layers of the same image, which are stored as a single value. The image that shows
 * the merged layers is created afterwards, see `isLayerImageOutdated`.
 */
import { mergeRecordLists, mergeRecords } from '../board/collaboration/mergeRecordLists.ts';
import { isSameValue } from '../board/content/plainValues.ts';
import type { PlainValue } from '../board/model.ts';
import { isValidLayerStackSnapshot, type Layer, type LayerStackSnapshot, MAX_LAYERS } from './layerStack.ts';

/** The visibility is merged like the other settings of a layer. */
type ShownLayer = Layer & { isVisible: boolean };

/** If both changed the same setting of a layer, `theirs` wins. Each of them is null for an image without layers. */
export function mergeLayerStacks(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  const [before, own, other] = [stackOf(base), stackOf(mine), stackOf(theirs)];
  const target = theirs === null ? own : other;
  // The layers of another image, or of a newer version of the program, can't be merged.
  if (!target || (mine !== null && own?.base.sourceAssetId !== target.base.sourceAssetId)) return theirs;
  const shown = mergeRecordLists(shownLayers(before), shownLayers(own), shownLayers(other), ({ layerId }) => layerId);
  const merged = withinLimit(shown, target);
  const newest = merged.at(-1);
  if (!newest && !other) return null;
  // Each person has removed the layers that the other one kept. A stack can't be empty, so those layers are hidden.
  if (!newest) return { ...target, view: { ...target.view, visibleLayerIds: [] } } as PlainValue;
  const stack = before && own && other ? mergeRecords(before, own, other) : target;
  const view = before && own && other ? mergeRecords(before.view, own.view, other.view) : target.view;
  const hasVersion = merged.some(({ layerId }) => layerId === view.versionLayerId);
  return {
    ...stack,
    layers: merged.map(({ isVisible: _, ...layer }) => layer),
    view: {
      ...view,
      versionLayerId: hasVersion ? view.versionLayerId : newest.layerId,
      visibleLayerIds: merged.flatMap(({ isVisible, layerId }) => (isVisible ? layerId : [])),
    },
  } as PlainValue;
}

function stackOf(value: PlainValue): LayerStackSnapshot | null {
  return isValidLayerStackSnapshot(value) ? value : null;
}

function shownLayers(stack: LayerStackSnapshot | null): ShownLayer[] {
  const { layers = [], view } = stack ?? {};
  return layers.map((layer) => ({ ...layer, isVisible: view?.visibleLayerIds.includes(layer.layerId) === true }));
}

/** A stack with more layers would be invalid, and all of them would disappear. */
function withinLimit(merged: readonly ShownLayer[], { layers }: LayerStackSnapshot): readonly ShownLayer[] {
  const isTheirs = ({ layerId }: Layer) => layers.some((layer) => layer.layerId === layerId);
  let free = MAX_LAYERS - merged.filter(isTheirs).length;
  return merged.filter((layer) => {
    if (isTheirs(layer)) return true;
    free -= 1;
    return free >= 0;
  });
}
