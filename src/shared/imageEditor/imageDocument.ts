/**
 * A layered document of the image editor. It is plain data: each change makes a new record. The pixels of its layers are in the
 * surface store of the window, and on the server as tiles.
 */
import type { Rect } from '../board/geometry/rects.ts';
import type { Size } from '../board/model.ts';
import type { AdjustmentKind, AdjustmentParams } from './adjustments.ts';
import type { BlendMode } from './blendModes.ts';

/** In pixels. The largest document therefore has 100 megapixels. */
export const IMAGE_DOC_MAX_SIDE = 10_000;
export const MAX_LAYER_NAME_LENGTH = 120;

export interface ImageDocument extends Size {
  docId: string;
  /** The bottom layer is first. */
  layers: readonly ImageLayer[];
  activeLayerId: string | null;
  foreground: string;
  background: string;
  guides?: readonly Guide[];
}

export interface Guide {
  /** A guide at x is a vertical line. */
  axis: 'x' | 'y';
  at: number;
}

interface LayerFields {
  id: string;
  name: string;
  visible: boolean;
  /** 0 to 1. */
  opacity: number;
  /** "pass-through" is for groups only. */
  blend: BlendMode;
  /** Shows only where the layer below it has pixels. */
  clipped?: true;
  mask?: LayerMask;
}

export interface RasterLayer extends LayerFields, Rect {
  type: 'raster';
  /** Null until the layer is saved. A layer without pixels has an empty box. */
  pixels: StoredSurface | null;
  /** For a layer that an AI tool made. */
  origin?: LayerOrigin;
}

export interface TextLayer extends LayerFields {
  type: 'text';
  /** May have several lines. */
  text: string;
  /** Where the first line starts; in its middle or at its end for other alignments. */
  x: number;
  y: number;
  /** As in `DOMMatrix`. It applies around the anchor. */
  matrix?: readonly [a: number, b: number, c: number, d: number, e: number, f: number];
  /** In pixels of the document. */
  size: number;
  /** The distance of the lines in percent of the size. */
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

/** Changes the colors of everything below it, within its group. */
export type AdjustmentLayer = {
  [Kind in AdjustmentKind]: LayerFields & { type: 'adjustment'; kind: Kind; params: AdjustmentParams[Kind] };
}[AdjustmentKind];

export type ImageLayer = RasterLayer | TextLayer | GroupLayer | AdjustmentLayer;

/** White shows, black hides. */
export interface LayerMask extends Partial<Rect> {
  /** What is outside the box of the mask. */
  fill: 0 | 255;
  enabled: boolean;
  pixels?: StoredSurface | null;
}

export interface LayerOrigin {
  tool: string;
  historyId?: string;
  /** Keeps a result from being added twice. */
  jobId?: string;
}

/** Pixels on the server, cut into squares. Tiles at the right and bottom edges are smaller. */
export interface StoredSurface extends Size {
  /** The side of a tile. */
  tile: number;
  tiles: readonly StoredTile[];
}

export interface StoredTile {
  col: number;
  row: number;
  assetId: string;
  /** SHA-256 of the pixels, in Base64 for addresses. Finds tiles that are stored already. */
  sha256: string;
}

/** Every layer, groups before their children. */
export function* walkLayers(layers: readonly ImageLayer[]): Generator<ImageLayer> {
  for (const layer of layers) {
    yield layer;
    if (layer.type === 'group') yield* walkLayers(layer.children);
  }
}

export function findLayer(layers: readonly ImageLayer[], id: string | null): ImageLayer | undefined {
  return walkLayers(layers).find((layer) => layer.id === id);
}

/** Children first. The change returns the layer as it is, another one, several in its place, or none. */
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
