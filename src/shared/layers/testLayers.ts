/** Images with layers for tests. */
import { LAYER_STACK_SCHEMA, type Layer, type LayerStackSnapshot } from './layerStack.ts';

/**
 * Fills the text up to 64 characters: `f` becomes an f and 63 zeros. Longer text stays as it is.
 */
export const imageOf = (text: string) => text.padEnd(64, '0');
export const layerIdOf = (name: string) => `layer_of_${name}`;
/** The image below the layers. */
export const PHOTO = imageOf('f');
const frame = { width: 800, height: 600 };

/**
 * The id comes from `name`, while `more` is applied last. `layer('a', { name: 'oak' })` is
 * therefore the same layer as `layer('a')`, only renamed.
 */
export function layer(name: string, more: Partial<Layer> = {}): Layer {
  return {
    layerId: layerIdOf(name),
    createdAt: '2030-01-01T00:00:00.000Z',
    name,
    promptSummary: '',
    opacity: 1,
    resultAssetId: imageOf('a'),
    maskAssetId: imageOf('b'),
    align: { sx: 1, sy: 1, tx: 0, ty: 0 },
    sizeRule: 'same',
    boardId: null,
    nodeId: null,
    ...more,
  };
}

/**
 * `hidden` takes names, not ids. The last layer becomes the version layer, with an empty id if
 * there are no layers.
 */
export function stack(layers: readonly Layer[], hidden: readonly string[] = []): LayerStackSnapshot {
  const visibleLayerIds = layers.map(({ layerId }) => layerId).filter((id) => !hidden.map(layerIdOf).includes(id));
  return {
    schema: LAYER_STACK_SCHEMA,
    stackId: 'stack_one',
    ownerUserId: 'mina',
    frame,
    layers: [...layers],
    base: { sourceAssetId: PHOTO, ...frame },
    view: { assetId: PHOTO, versionLayerId: layers.at(-1)?.layerId ?? '', visibleLayerIds },
  };
}
