/**
 * AI edits of an image, stored as layers above it. `LayerStack` is the record on the server, which all computers of an
 * account or all members of a team board share. `LayerStackSnapshot` is stored in the image's node, so that the board
 * can show the layers without loading that record.
 */
import { z } from 'zod';
import { textFingerprint } from '../board/content/fingerprint.ts';
import type { BoardNode } from '../board/model.ts';
import { recordOf } from '../records/looseValues.ts';
import { sha256Hex, wholeNumber } from '../records/shapes.ts';
import { LAYER_ADJUST_LIMIT, layerAdjustOf } from './layerAdjust.ts';

export const MAX_LAYERS = 20;
/** The longest side of a frame in pixels. */
export const MAX_FRAME_SIDE = 20_000;
/** The maximum size of a frame, as width times height. */
export const MAX_FRAME_PIXELS = 40_000_000;
export const MAX_LAYER_NAME_LENGTH = 80;
const MAX_SUMMARY_LENGTH = 400;
const MAX_OWNER_LENGTH = 128;

export const SIZE_RULES = ['scale_up', 'same', 'result_full'] as const;
export const SIZE_CHOICES = ['fit', 'full'] as const;
/** From this ratio on, the frame is enlarged unless the user has chosen otherwise. */
export const FULL_RESULT_RATIO = 1.5;
export const LAYER_ENGINES = ['gpt', 'gemini'] as const;
/** "merged" layers replace the layers from which they were created. */
export const LAYER_KINDS = ['result', 'merged'] as const;

export const LAYER_STACK_SCHEMA = 'tarvexbrd.layer-stack.v1';
export const PENDING_LAYER_SCHEMA = 'tarvexbrd.pending-layer.v1';

/** For stacks and layers. */
export const layerStoreId = z.string().regex(/^[A-Za-z0-9_-]{8,128}$/);
const side = wholeNumber(1, MAX_FRAME_SIDE);
export const layerFrame = z.strictObject({ width: side, height: side });
const base = z.strictObject({ sourceAssetId: sha256Hex, width: side, height: side });
const adjustValue = z.int().min(-LAYER_ADJUST_LIMIT).max(LAYER_ADJUST_LIMIT).optional();
export const layerAdjust = z.strictObject({ brightness: adjustValue, contrast: adjustValue, temperature: adjustValue });

const align = z.strictObject({
  sx: z.number().min(0.8).max(1.2),
  sy: z.number().min(0.8).max(1.2),
  tx: z.number().min(-0.2).max(0.2),
  ty: z.number().min(-0.2).max(0.2),
});

export const layerRecord = z
  .strictObject({
    layerId: layerStoreId,
    createdAt: z.iso.datetime(),
    /** The name that the user has entered. Without a name, the number of the layer is shown. */
    name: z.string().max(MAX_LAYER_NAME_LENGTH).nullable(),
    /** A summary of the prompt. */
    promptSummary: z.string().max(MAX_SUMMARY_LENGTH),
    resultAssetId: sha256Hex,
    /** Null shows the whole result. */
    maskAssetId: sha256Hex.nullable(),
    align,
    sizeRule: z.enum(SIZE_RULES),
    opacity: z.number().min(0).max(1),
    adjust: layerAdjust.optional(),
    /**
     * The node for which the result was requested. Only this node shows the new layer immediately; copies of it don't.
     */
    boardId: z.string().max(256).nullable(),
    nodeId: z.string().max(256).nullable(),
    mergedLayerIds: z.array(layerStoreId).max(MAX_LAYERS).optional(),
  })
  .refine(({ maskAssetId, sizeRule }) => maskAssetId !== null || sizeRule === 'result_full');

const view = z.strictObject({
  /** The image with its visible layers, or null if no layer is visible and the source is shown. */
  assetId: sha256Hex.nullable(),
  /** The layer that was added last. It identifies the version of the stack. */
  versionLayerId: layerStoreId,
  visibleLayerIds: z.array(layerStoreId).max(MAX_LAYERS),
  mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp']).optional(),
});

const layerStackSnapshot = z.strictObject({
  schema: z.literal(LAYER_STACK_SCHEMA),
  stackId: layerStoreId,
  ownerUserId: z.string().min(1).max(MAX_OWNER_LENGTH),
  base,
  frame: layerFrame,
  /** From bottom to top. */
  layers: z.array(layerRecord).min(1).max(MAX_LAYERS),
  view,
});

const version = z.object({
  versionLayerId: layerStoreId,
  visibleLayerIds: z.array(layerStoreId).max(MAX_LAYERS),
  viewAssetId: sha256Hex,
});

const layerStack = z.object({
  stackId: layerStoreId,
  sourceAssetId: sha256Hex,
  ownerUserId: z.string(),
  isDefault: z.boolean(),
  base: layerFrame,
  frame: layerFrame,
  revision: wholeNumber(1),
  layers: z
    .array(z.object({ layer: layerRecord, kind: z.enum(LAYER_KINDS), revision: wholeNumber(1) }))
    .max(MAX_LAYERS),
  version: version.nullish(),
});

const pendingLayer = z.strictObject({
  schema: z.literal(PENDING_LAYER_SCHEMA),
  stackId: layerStoreId,
  parentNodeId: z.string().min(1).max(256).nullable(),
  base,
  frame: layerFrame,
  engine: z.enum(LAYER_ENGINES),
  /** The image that was sent to the AI. */
  inputAssetId: sha256Hex,
  intent: z.strictObject({
    /** White where the user wants changes. See `LayerAnalyzeRequest`. */
    maskAssetId: sha256Hex.nullable(),
  }),
  visibleLayerIds: z.array(layerStoreId).max(MAX_LAYERS),
  promptSummary: z.string().max(MAX_SUMMARY_LENGTH),
  sizeChoice: z.enum(SIZE_CHOICES).optional(),
  whole: z.literal(true).optional(),
  open: z.literal(true).optional(),
});

export type Layer = z.infer<typeof layerRecord>;
export type LayerAlign = z.infer<typeof align>;
export type LayerKind = (typeof LAYER_KINDS)[number];
export type LayerEngine = (typeof LAYER_ENGINES)[number];
export type SizeRule = (typeof SIZE_RULES)[number];
export type SizeChoice = (typeof SIZE_CHOICES)[number];
export type LayerStackView = z.infer<typeof view>;
export type LayerStackSnapshot = z.infer<typeof layerStackSnapshot>;
export type LayerStackVersion = z.infer<typeof version>;
export type LayerStack = z.infer<typeof layerStack>;
export type PendingLayer = z.infer<typeof pendingLayer>;

export function isValidLayerStack(value: unknown): value is LayerStack {
  const parsed = layerStack.safeParse(value);
  return parsed.success && hasDistinctIds(parsed.data.layers.map(({ layer: { layerId } }) => layerId));
}

export function isValidLayerStackView(value: unknown, layerIds: ReadonlySet<string>): value is LayerStackView {
  const parsed = view.safeParse(value);
  if (!parsed.success) return false;
  const { versionLayerId, visibleLayerIds } = parsed.data;
  return hasDistinctIds(visibleLayerIds) && [versionLayerId, ...visibleLayerIds].every((id) => layerIds.has(id));
}

export function isValidLayerStackSnapshot(value: unknown): value is LayerStackSnapshot {
  const parsed = layerStackSnapshot.safeParse(value);
  if (!parsed.success) return false;
  const ids = parsed.data.layers.map(({ layerId }) => layerId);
  return hasDistinctIds(ids) && isValidLayerStackView(parsed.data.view, new Set(ids));
}

/**
 * Stored in the image's node beside its layers. When several people change the layers at the same time, the layers are
 * merged, but the node still shows the image of only one of them.
 */
export type LayerImage = { assetId: string; fingerprint: string };

export function layerImageOf(stack: LayerStackSnapshot, assetId: string): LayerImage {
  const shown = visibleLayers(stack).map((layer) => [
    layer.layerId,
    layer.opacity,
    Object.values(layerAdjustOf(layer)),
  ]);
  const { width, height } = stack.frame;
  return { assetId, fingerprint: textFingerprint(JSON.stringify([width, height, shown])) };
}

/** Returns the layers of an image on a board, or null if it has none or was cropped or replaced in the meantime. */
export function layersOf({ data }: Pick<BoardNode, 'data'>): LayerStackSnapshot | null {
  const { layerStack, layerImage, assetId } = data;
  if (!isValidLayerStackSnapshot(layerStack)) return null;
  const { view, base } = layerStack;
  // The original comes back if one person undoes the first layer while another one changes the layers.
  const images = [view.assetId, recordOf(layerImage).assetId, base.sourceAssetId];
  return images.includes(assetId) ? layerStack : null;
}

/** Returns true if the image of the node has to be created again, because it doesn't show all changes of its layers. */
export function isLayerImageOutdated(node: Pick<BoardNode, 'data'>): boolean {
  const stack = layersOf(node);
  if (!stack) return false;
  const { assetId, fingerprint } = recordOf(node.data.layerImage);
  if (assetId === node.data.assetId) return layerImageOf(stack, '').fingerprint !== fingerprint;
  if (stack.base.sourceAssetId === node.data.assetId) return visibleLayers(stack).length > 0;
  // Images from older versions of the program have no fingerprint.
  return stack.view.assetId !== node.data.assetId;
}

export function visibleLayers({ layers, view }: Pick<LayerStackSnapshot, 'layers' | 'view'>): Layer[] {
  return layers.filter(({ layerId, opacity }) => view.visibleLayerIds.includes(layerId) && opacity > 0);
}

/**
 * Returns the numbers that are shown for layers, in the order in which the layers were created. A merged layer gets the
 * highest number of the layers that it replaces.
 */
export function numberLayers(
  layers: readonly Pick<Layer, 'layerId' | 'createdAt' | 'mergedLayerIds'>[],
): ReadonlyMap<string, number> {
  const results = layers.filter(({ mergedLayerIds }) => !mergedLayerIds);
  const byTime = results.toSorted((one, other) => {
    const [a, b] = [one.createdAt + one.layerId, other.createdAt + other.layerId];
    return a < b ? -1 : a > b ? 1 : 0;
  });
  const numbers = new Map(byTime.map(({ layerId }, index) => [layerId, index + 1]));
  let passed = 0;
  return new Map(
    layers.map(({ layerId, mergedLayerIds }) => {
      if (!mergedLayerIds) {
        passed += 1;
        return [layerId, numbers.get(layerId) ?? passed];
      }
      const replaced = mergedLayerIds.flatMap((id) => numbers.get(id) ?? []);
      return [layerId, replaced.length ? Math.max(...replaced) : passed];
    }),
  );
}

export function isValidPendingLayer(value: unknown): value is PendingLayer {
  return pendingLayer.safeParse(value).success;
}

function hasDistinctIds(ids: readonly string[]): boolean {
  return new Set(ids).size === ids.length;
}
