/**
 * A layered document of the image editor. It is immutable: each change creates a new object. The pixels of its layers
 * are stored in the window's surface store, and as tiles on the server.
 */
import type { Rect } from '../board/geometry/rects.ts';
import type { Size } from '../board/model.ts';
import type { AdjustmentKind, AdjustmentParams } from './adjustments.ts';
import type { BlendMode } from './blendModes.ts';

/** In pixels, so the largest document has 100 megapixels. */
export const IMAGE_DOC_MAX_SIDE = 10_000;
export const MAX_LAYER_NAME_LENGTH = 120;

/** Has the order of `DOMMatrix`. Maps document pixels to document pixels. */
export type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

export interface ImageDocument extends Size {
  docId: string;
  /** The bottom layer is first. */
  layers: readonly ImageLayer[];
  activeLayerId: string | null;
  foreground: string;
  background: string;
  guides?: readonly Guide[];
  /**
   * How the whole document was cropped, resized and rotated so far. The result of an AI run may arrive after such a
   * change, and still needs to find its place.
   */
  matrix?: Matrix;
  /**
   * How many quarter turns of its node are already part of the layers. The picture for the board is saved without them,
   * because the node rotates it. So the node can be rotated at any time, even while the document is being edited.
   */
  turns?: 1 | 2 | 3;
}

export interface Guide {
  /** A guide with "x" is a vertical line. */
  axis: 'x' | 'y';
  at: number;
}

interface LayerFields {
  id: string;
  name: string;
  visible: boolean;
  /** From 0 to 1. */
  opacity: number;
  /** Only groups can have "pass-through". */
  blend: BlendMode;
  /** Visible only where the layer below has pixels. */
  clipped?: true;
  mask?: LayerMask;
}

export interface RasterLayer extends LayerFields, Rect {
  type: 'raster';
  /** Null until the layer has been saved. The box of a layer without pixels is empty. */
  pixels: StoredSurface | null;
  /** Set for layers that were created by an AI tool. */
  origin?: LayerOrigin;
}

export interface TextLayer extends LayerFields {
  type: 'text';
  /** Can contain several lines. */
  text: string;
  /** The start of the first line or, depending on the alignment, its center or end. */
  x: number;
  y: number;
  /** Is applied around the anchor. */
  matrix?: Matrix;
  /** In pixels of the document. */
  size: number;
  /** The line height in percent of the font size. */
  leading: number;
  align: 'left' | 'center' | 'right';
  color: string;
  font: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
}

export interface GroupLayer extends LayerFields {
  type: 'group';
  /** The bottom layer is first. */
  children: readonly ImageLayer[];
  collapsed: boolean;
}

/** Changes the colors of all layers below it in the same group. */
export type AdjustmentLayer = {
  [Kind in AdjustmentKind]: LayerFields & { type: 'adjustment'; kind: Kind; params: AdjustmentParams[Kind] };
}[AdjustmentKind];

export type ImageLayer = RasterLayer | TextLayer | GroupLayer | AdjustmentLayer;

/** White areas are visible, black ones are hidden. */
export interface LayerMask extends Partial<Rect> {
  /** The value outside of the mask's box. */
  fill: 0 | 255;
  enabled: boolean;
  pixels?: StoredSurface | null;
}

export interface LayerOrigin {
  tool: string;
  historyId?: string;
  /** The id of the AI job, so that a result isn't added twice. */
  jobId?: string;
}

/** Pixels that are stored on the server as square tiles. Tiles at the right and bottom edge are smaller. */
export interface StoredSurface extends Size {
  /** The length of a tile's side. */
  tile: number;
  tiles: readonly StoredTile[];
}

export interface StoredTile {
  col: number;
  row: number;
  assetId: string;
  /** The SHA-256 hash of the pixels in URL-safe Base64, to find tiles that are already stored. */
  sha256: string;
}

/** Returns all layers. Groups come before their children. */
export function* walkLayers(layers: readonly ImageLayer[]): Generator<ImageLayer> {
  for (const layer of layers) {
    yield layer;
    if (layer.type === 'group') yield* walkLayers(layer.children);
  }
}

export function findLayer(layers: readonly ImageLayer[], id: string | null): ImageLayer | undefined {
  return walkLayers(layers).find((layer) => layer.id === id);
}

/**
 * Changes all layers, starting with the children of groups. `change` returns the new layer, or several or none to
 * replace it.
 */
export function mapLayers(
  layers: readonly ImageLayer[],
  change: (layer: ImageLayer) => ImageLayer | readonly ImageLayer[],
): readonly ImageLayer[] {
  const next = layers.flatMap((layer) => {
    if (layer.type !== 'group') return change(layer);
    const children = mapLayers(layer.children, change);
    return change(children === layer.children ? layer : { ...layer, children });
  });
  const isSame = next.length === layers.length && next.every((layer, index) => layer === layers[index]);
  return isSame ? layers : next;
}
