/** The data that the history stores for a texture, so that its tool can be reopened with the same selection. */
import type { Rect } from '../board/geometry/rects.ts';
import { finiteNumberOf, recordOf, textOf } from '../records/looseValues.ts';
import { TEXTURE_FEATURE_VARIANTS } from './textureVariants.ts';

/**
 * Written into each new record and compared when one is read. Raising it makes the records stored
 * before unreadable for `textureHistoryFields`.
 */
export const TEXTURE_RESTORE_VERSION = 1;

export type TextureMode = 'extract' | 'seamless' | 'tiles';

export interface TextureModeInfo {
  feature: string;
  historyType: string;
  /** Null for tiles: they are created in the window and have no variant of the server's texture tool. */
  featureVariant: string | null;
  texturePipeline: string | null;
  sourceProvenance: string;
}

const { get_texture: extract, seamless_texture: seamless } = TEXTURE_FEATURE_VARIANTS;

/**
 * `infoOf` can be called here although it is declared further down, because function declarations
 * are hoisted. Tiles are written out, since they have no entry among the variants.
 */
const MODES: Readonly<Record<TextureMode, TextureModeInfo>> = {
  extract: infoOf('texture', extract),
  seamless: infoOf('seamless_texture', seamless),
  tiles: {
    feature: 'tile_manager',
    historyType: 'TILE_MANAGER',
    featureVariant: null,
    texturePipeline: null,
    sourceProvenance: 'unknown',
  },
};

/**
 * The variant's id serves both as the feature variant and as the provenance of the source.
 */
function infoOf(feature: string, { id, historyType, pipeline }: typeof extract | typeof seamless): TextureModeInfo {
  return { feature, historyType, featureVariant: id, texturePipeline: pipeline, sourceProvenance: id };
}

/**
 * Checks for own keys only, so that an inherited name such as `toString` gives null instead of a
 * function.
 */
export function textureModeInfo(mode: unknown): TextureModeInfo | null {
  return typeof mode === 'string' && Object.hasOwn(MODES, mode) ? MODES[mode as TextureMode] : null;
}

export interface TextureRestoreRecord {
  version: typeof TEXTURE_RESTORE_VERSION;
  /**
   * Tiles are excluded, as `buildTextureRestoreRecord` returns null for them.
   */
  mode: 'extract' | 'seamless';
  historyType: string;
  featureVariant: string | null;
  texturePipeline: string | null;
  source: { assetId: string; nodeId: string };
  /** In pixels of the source image. */
  selection?: { originalSelectionRect: Rect };
}

/** Returns null if there is nothing to restore, for example for an extraction without its selection. */
export function buildTextureRestoreRecord(made: {
  mode: TextureMode;
  sourceAssetId: unknown;
  sourceNodeId: unknown;
  selectionNaturalRect?: unknown;
}): TextureRestoreRecord | null {
  const { mode } = made;
  const info = textureModeInfo(mode);
  const source = { assetId: textOf(made.sourceAssetId), nodeId: textOf(made.sourceNodeId) };
  const rect = rectOf(made.selectionNaturalRect);
  // Both source ids are required. A selection is required only for an extraction; a seamless
  // texture is stored without one if its rectangle is missing or invalid.
  if (!info || mode === 'tiles' || !source.assetId || !source.nodeId || (mode === 'extract' && !rect)) return null;
  const { historyType, featureVariant, texturePipeline } = info;
  return {
    version: TEXTURE_RESTORE_VERSION,
    mode,
    historyType,
    featureVariant,
    texturePipeline,
    source,
    ...(rect && { selection: { originalSelectionRect: rect } }),
  };
}

/** Returns null for records of another version. */
export function textureHistoryFields(restore: unknown) {
  // The record is read as unknown data, so each field that is used is checked again instead of
  // relying on its type.
  const { version, mode, source } = recordOf(restore);
  const info = textureModeInfo(mode);
  const { assetId, nodeId } = recordOf(source);
  // The version must be the number 1; the string `'1'` is refused. Only the asset id is required
  // here, while an empty node id becomes null in the result.
  if (!info || version !== TEXTURE_RESTORE_VERSION || !textOf(assetId)) return null;
  const { feature, historyType, featureVariant, texturePipeline } = info;
  // The variant and pipeline keys are left out if they are null. The record itself is passed on as
  // it is, not copied.
  return {
    feature,
    historyType,
    sourceAssetId: textOf(assetId),
    sourceNodeId: textOf(nodeId) || null,
    ...(featureVariant && { textureFeatureVariant: featureVariant }),
    ...(texturePipeline && { texturePipeline }),
    textureRestore: restore as TextureRestoreRecord,
  };
}

function rectOf(value: unknown): Rect | null {
  const { x, y, width, height } = recordOf(value);
  const [left, top, wide, high] = [x, y, width, height].map(finiteNumberOf);
  // A position of 0 is valid, so it is compared with null, while a width or height of 0 leaves no
  // area and is refused. For example, 300×200 at 0, 0 is accepted, but 0×200 is not.
  if (left == null || top == null || !wide || !high || left < 0 || top < 0 || wide < 0 || high < 0) return null;
  return { x: left, y: top, width: wide, height: high };
}
