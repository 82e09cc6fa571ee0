/** Validates documents from the server, because other members of a team may have written them. */
import { z } from 'zod';
import { sha256Hex, wholeNumber } from '../records/shapes.ts';
import { ADJUSTMENT_RANGES, isValidAdjustmentParams } from './adjustments.ts';
import { BLEND_MODES } from './blendModes.ts';
import {
  IMAGE_DOC_MAX_SIDE,
  type ImageDocument,
  type ImageLayer,
  MAX_LAYER_NAME_LENGTH,
  walkLayers,
} from './imageDocument.ts';

/**
 * Includes the layers in groups. The editor doesn't check this limit, so it must be higher than what users can reach:
 * a document with more layers could neither be saved nor restored after a crash.
 */
export const MAX_DOCUMENT_LAYERS = 10_000;
export const MAX_TEXT_LENGTH = 20_000;
const MAX_TILES = 1_000;

export const imageDocId = z.string().regex(/^[A-Za-z0-9_-]{1,64}$/);

const side = wholeNumber(1, IMAGE_DOC_MAX_SIDE);
/** Layers can be larger than the document and outside of it. */
const box = {
  x: z.number().min(-1e6).max(1e6),
  y: z.number().min(-1e6).max(1e6),
  width: z.number().min(0).max(65_536),
  height: z.number().min(0).max(65_536),
};
const matrix = z.tuple([z.number(), z.number(), z.number(), z.number(), z.number(), z.number()]);
const color = z.string().regex(/^#[0-9a-f]{6}$/i);

/** Must not look like an asset id, because the server keeps every asset whose id it finds. */
const pixelDigest = z.string().regex(/^[A-Za-z0-9_-]{43}$/);

const storedSurface = z.strictObject({
  width: wholeNumber(1, 65_536),
  height: wholeNumber(1, 65_536),
  tile: wholeNumber(64, 4096),
  tiles: z
    .array(z.strictObject({ col: wholeNumber(0), row: wholeNumber(0), assetId: sha256Hex, sha256: pixelDigest }))
    .max(MAX_TILES),
});

const layerFields = {
  id: imageDocId,
  name: z.string().max(MAX_LAYER_NAME_LENGTH),
  visible: z.boolean(),
  opacity: z.number().min(0).max(1),
  blend: z.enum([...BLEND_MODES, 'pass-through']),
  clipped: z.literal(true).exactOptional(),
  mask: z
    .strictObject({
      fill: z.literal([0, 255]),
      enabled: z.boolean(),
      x: box.x.exactOptional(),
      y: box.y.exactOptional(),
      width: box.width.exactOptional(),
      height: box.height.exactOptional(),
      pixels: storedSurface.nullable().exactOptional(),
    })
    .exactOptional(),
};

const raster = z.strictObject({
  ...layerFields,
  ...box,
  type: z.literal('raster'),
  pixels: storedSurface.nullable(),
  origin: z
    .strictObject({
      tool: z.string().max(64),
      historyId: z.string().max(200).exactOptional(),
      jobId: z.string().max(200).exactOptional(),
    })
    .exactOptional(),
});

const text = z.strictObject({
  ...layerFields,
  type: z.literal('text'),
  text: z.string().max(MAX_TEXT_LENGTH),
  x: box.x,
  y: box.y,
  matrix: matrix.exactOptional(),
  size: z.number().min(1).max(IMAGE_DOC_MAX_SIDE),
  leading: z.number().min(10).max(1000),
  align: z.enum(['left', 'center', 'right']),
  color,
  font: z.string().max(200),
  bold: z.boolean(),
  italic: z.boolean(),
  underline: z.boolean(),
  strike: z.boolean(),
});

const adjustment = z
  .strictObject({
    ...layerFields,
    type: z.literal('adjustment'),
    kind: z.enum(Object.keys(ADJUSTMENT_RANGES)),
    params: z.record(z.string(), z.number()),
  })
  .refine(({ kind, params }) => isValidAdjustmentParams(kind, params));

const layer: z.ZodType<unknown> = z.lazy(() =>
  z.union([
    raster,
    text,
    adjustment,
    z.strictObject({
      ...layerFields,
      type: z.literal('group'),
      collapsed: z.boolean(),
      children: z.array(layer).max(MAX_DOCUMENT_LAYERS),
    }),
  ]),
);

const document = z.strictObject({
  docId: imageDocId,
  width: side,
  height: side,
  layers: z.array(layer).max(MAX_DOCUMENT_LAYERS),
  activeLayerId: imageDocId.nullable(),
  foreground: color,
  background: color,
  guides: z
    .array(z.strictObject({ axis: z.enum(['x', 'y']), at: box.x }))
    .max(500)
    .exactOptional(),
  matrix: matrix.exactOptional(),
  turns: z.literal([1, 2, 3]).exactOptional(),
});

export function isImageDocument(value: unknown): value is ImageDocument {
  if (!document.safeParse(value).success) return false;
  const layers = [...walkLayers((value as ImageDocument).layers)];
  return layers.length <= MAX_DOCUMENT_LAYERS && new Set(layers.map(({ id }) => id)).size === layers.length;
}

export const imageDocument = z.custom<ImageDocument>(isImageDocument);

/** Returns the ids of all images that the document needs. */
export function assetIdsOf({ layers }: Pick<ImageDocument, 'layers'>): Set<string> {
  const surfaces = [...walkLayers(layers)].flatMap((each: ImageLayer) => [
    each.type === 'raster' ? each.pixels : null,
    each.mask?.pixels,
  ]);
  return new Set(surfaces.flatMap((surface) => surface?.tiles.map(({ assetId }) => assetId) ?? []));
}
