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

/** If both changed the same setting of a layer, `theirs` wins. `base` and `mine` are null for an image without layers. */
export function mergeLayerStacks(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  const [before, own, other] = [stackOf(base), stackOf(mine), stackOf(theirs)];
  // The layers of another image, or of a newer version of the program, can't be merged.
  if (!other || (mine !== null && own?.base.sourceAssetId !== other.base.sourceAssetId)) return theirs;
  const shown = mergeRecordLists(shownLayers(before), shownLayers(own), shownLayers(other), ({ layerId }) => layerId);
  const merged = withinLimit(shown, other);
  const newest = merged.at(-1);
  // Each person has removed the layers that the other one kept. A stack can't be empty, so those layers are hidden.
  if (!newest) return { ...other, view: { ...other.view, visibleLayerIds: [] } } as PlainValue;
  const stack = before && own ? mergeRecords(before, own, other) : other;
  const view = before && own ? mergeRecords(before.view, own.view, other.view) : other.view;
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
