/**
 * Fits the source image of an edit and its guide images to the size that the image model needs. The returned metadata
 * describes the change: the prompt's coordinates are adjusted accordingly, and the server crops the result back. The
 * pixels are processed by an image engine.
 */

import { isRecord, type LooseRecord, listOf, recordOf } from '../records/looseValues.ts';
import {
  getPaddingTarget,
  isHardEdgeEditMaskRole,
  type PaddingTarget,
  shouldDropProviderImage,
  shouldPadWithSource,
  shouldRequireSourcePadding,
} from './detailEditProviderInputPolicy.ts';
import {
  STANDARD_ASPECT_CROP_RESIZE_SOFT_SKIP,
  STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND,
} from './standardAspectGeometry.ts';

export interface ProviderPicture<Data> {
  data: Data;
  mime: string;
}

/** `metadata` describes the change, such as the border that was added. */
export type TransformResult<Data> =
  | (ProviderPicture<Data> & { metadata: LooseRecord; skippedReason?: undefined })
  | { skippedReason: string; plan?: object | null };

/**
 * How the added border is filled: with the repeated edge pixels of the image or with transparency.
 */
type PadMode = 'edge-repeat' | 'transparent';

/** The `…Transform` functions apply the same change to a guide image that was applied to the source. */
export interface ProviderImageEngine<Data> {
  /** The name of the engine in the metadata. */
  preparedIn?: string;
  /** Returns null if the value doesn't contain an image. */
  readPicture(value: unknown, mime: unknown): Promise<ProviderPicture<Data> | null>;
  /**
   * Each method either returns the changed picture with metadata or reports a `skippedReason`. The
   * caller here decides whether a skip is acceptable or an error.
   */
  applySafePadding(picture: ProviderPicture<Data>, target: PaddingTarget): Promise<TransformResult<Data>>;
  applySafePaddingTransform(picture: ProviderPicture<Data>, source: LooseRecord): Promise<TransformResult<Data>>;
  applyStandardAspectCropResize(picture: ProviderPicture<Data>, target: PaddingTarget): Promise<TransformResult<Data>>;
  applyStandardAspectCropResizeTransform(
    picture: ProviderPicture<Data>,
    source: LooseRecord,
  ): Promise<TransformResult<Data>>;
  applyStandardAspectPadResize(picture: ProviderPicture<Data>, target: PaddingTarget): Promise<TransformResult<Data>>;
  applyStandardAspectPadResizeTransform(
    picture: ProviderPicture<Data>,
    source: LooseRecord,
    padMode: PadMode,
  ): Promise<TransformResult<Data>>;
  /** Returns a smaller encoding of a guide image, or null if its quality would suffer. */
  maybeReencodeGuide?(image: LooseRecord, picture: ProviderPicture<Data>): Promise<ProviderPicture<Data> | null>;
}

export interface ProviderInput {
  sourceData?: unknown;
  sourceMime?: unknown;
  extraImages?: unknown;
  requestPolicy?: unknown;
}

export interface ProviderInputBundle<Data> {
  sourceData: Data;
  sourceMime: string;
  /** Guide images that were adjusted have new `data` and `mime`. All other images are unchanged. */
  extraImages: readonly LooseRecord[];
  paddingMetadata: LooseRecord;
}

/** How the source was changed: padded, cropped or not at all. */
interface Frame<Data> {
  picture: ProviderPicture<Data>;
  /**
   * At most one of `padding` and `transform` is set. It holds the engine's metadata, which is also
   * the input for applying the same change to the guide images.
   */
  padding: LooseRecord | null;
  transform: LooseRecord | null;
  /**
   * While this is set, guide images are passed on unchanged as well, so that they still match the
   * source.
   */
  skipReason?: string;
  cropResizePlan?: object | null;
  padResizePlan?: object | null;
}

/**
 * Fits the source first, then each guide according to what happened to the source, and finally
 * combines both into the metadata. Rejects if the source can't be read or a required step is
 * skipped.
 */
export async function prepareDetailEditProviderImages<Data>(
  input: ProviderInput,
  engine: ProviderImageEngine<Data>,
): Promise<ProviderInputBundle<Data>> {
  const requestPolicy = recordOf(input.requestPolicy);
  const picture = await engine.readPicture(input.sourceData, input.sourceMime);
  if (!picture) throw new Error('[render] provider input preparation requires sourceData');
  const target = getPaddingTarget(requestPolicy);
  const isRequired = shouldRequireSourcePadding(requestPolicy);
  // This has to finish before the loop, because the resulting frame decides how every guide is
  // treated.
  const source = await fitSource(picture, target, engine, isRequired);

  const extraImages: LooseRecord[] = [];
  const steps: LooseRecord[] = [];
  // Entries that aren't records are ignored. The remaining guides keep their order.
  for (const image of listOf(input.extraImages).filter(isRecord)) {
    if (shouldDropProviderImage(image)) continue;
    // These guides are kept as they are and get no entry in `steps`, so the positions in `steps`
    // and `extraImages` don't correspond.
    if (!shouldPadWithSource(image) || source.skipReason) {
      extraImages.push(image);
      continue;
    }
    // `||` rather than `??`, so that an empty string also moves on to the next field.
    const pixels = image.data || image.dataUrl || image.base64;
    const guide = await engine.readPicture(pixels, image.mime || image.mimeType || source.picture.mime);
    if (!guide) continue;
    const fitted = await fitGuide(guide, image, { source, target, isRequired }, engine);
    // Runs after the fitting, because the encoding has to contain the final pixels. Without this
    // optional method, or if it returns null, the fitted picture is used.
    const lighter = await engine.maybeReencodeGuide?.(image, fitted.picture);
    // The picture is spread last so that its `data` and `mime` replace the old ones, while the
    // role, label and other fields survive.
    extraImages.push({ ...image, ...(lighter ?? fitted.picture) });
    steps.push({
      role: image.role,
      label: image.label ?? null,
      cropMetadata: fitted.padding,
      transformMetadata: fitted.transform,
      sourceAligned: source.padding !== null,
      sourceTransformAligned: source.transform !== null,
    });
  }
  // Here `extraImages` is the list of step descriptions, not the images themselves.
  const paddingMetadata = { ...describe(source, target, engine.preparedIn), extraImages: steps };
  return { sourceData: source.picture.data, sourceMime: source.picture.mime, extraImages, paddingMetadata };
}

/**
 * The target's mode decides: passthrough changes nothing, transparent padding has its own step,
 * and any other mode tries to crop first and may then pad.
 */
async function fitSource<Data>(
  picture: ProviderPicture<Data>,
  target: PaddingTarget,
  engine: ProviderImageEngine<Data>,
  isRequired: boolean,
): Promise<Frame<Data>> {
  const unchanged = { picture, padding: null, transform: null };
  if (target.mode === 'provider-input-passthrough') return { ...unchanged, skipReason: target.mode };
  if (target.mode === 'transparent-64-multiple-padding') {
    const padded = await engine.applySafePadding(picture, target);
    // The last argument is false if the step is optional, otherwise the step's name for the error
    // message.
    return frameOf(padded, 'padding') ?? unchangedOrThrow(unchanged, padded, isRequired && 'padding');
  }
  const cut = await engine.applyStandardAspectCropResize(picture, target);
  const frame = frameOf(cut, 'transform');
  if (frame) return frame;
  // Only the soft skip leads on to padding. With any other reason the image stays unchanged, or
  // the request fails if the step is required.
  if (cut.skippedReason !== STANDARD_ASPECT_CROP_RESIZE_SOFT_SKIP) {
    return unchangedOrThrow(unchanged, cut, isRequired && 'crop-resize');
  }
  // Cropping would remove too much of the image. Add a narrow border instead, or leave it unchanged.
  const padded = await engine.applyStandardAspectPadResize(picture, target);
  // `planOf` is null for a successful step. After a successful border, `cropResizePlan` therefore
  // still shows the crop that was turned down, and `padResizePlan` is null.
  const plans = { cropResizePlan: planOf(cut), padResizePlan: planOf(padded) };
  // A skipped border doesn't throw here, even if `isRequired` is set. Its reason is recorded, and
  // the guides then stay unchanged too.
  const grown = frameOf(padded, 'padding') ?? { ...unchanged, skipReason: padded.skippedReason };
  return { ...grown, ...plans };
}

/**
 * Repeats the source's change on a guide, using the source's metadata instead of a new
 * calculation. A guide fitted on its own could get a different crop or border and no longer line
 * up with the source.
 */
async function fitGuide<Data>(
  guide: ProviderPicture<Data>,
  { role }: LooseRecord,
  { source, target, isRequired }: { source: Frame<Data>; target: PaddingTarget; isRequired: boolean },
  engine: ProviderImageEngine<Data>,
): Promise<Frame<Data>> {
  const unchanged = { picture: guide, padding: null, transform: null };
  const { transform, padding } = source;
  if (transform) {
    const cut = await engine.applyStandardAspectCropResizeTransform(guide, transform);
    return frameOf(cut, 'transform') ?? unchangedOrThrow(unchanged, cut, isRequired && 'crop-resize transform');
  }
  // The source was neither changed nor given a skip reason, so there is nothing to repeat, and the
  // guide is fitted by its own dimensions.
  if (!padding) return fitSource(guide, target, engine, isRequired);
  // Both kinds of border arrive in `padding`, and `kind` tells which engine method can repeat it.
  if (padding.kind !== STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND) {
    const padded = await engine.applySafePaddingTransform(guide, padding);
    return frameOf(padded, 'padding') ?? unchangedOrThrow(unchanged, padded, isRequired && 'padding');
  }
  // Repeating the edge pixels of a mask would carry its edge values into the border, so a
  // hard-edge mask gets a transparent one.
  const padMode = isHardEdgeEditMaskRole(role) ? 'transparent' : 'edge-repeat';
  const padded = await engine.applyStandardAspectPadResizeTransform(guide, padding, padMode);
  return frameOf(padded, 'padding') ?? unchangedOrThrow(unchanged, padded, isRequired && 'edge padding transform');
}

/**
 * Returns null for a skipped result, so that callers can continue with `??`. The computed key
 * comes last and replaces one of the two nulls with the metadata.
 */
function frameOf<Data>(result: TransformResult<Data>, step: 'padding' | 'transform'): Frame<Data> | null {
  // Compared with undefined, so an empty reason still counts as skipped.
  if (result.skippedReason !== undefined) return null;
  const { data, mime, metadata } = result;
  return { picture: { data, mime }, padding: null, transform: null, [step]: metadata };
}

/**
 * Returns the unchanged image, or throws if `requiredStep` is set, because the request can't continue without that
 * step.
 */
function unchangedOrThrow<Data>(
  unchanged: Frame<Data>,
  { skippedReason }: TransformResult<Data>,
  requiredStep: string | false,
): Frame<Data> {
  if (!requiredStep) return unchanged;
  throw new Error(`[render] provider input ${requiredStep} failed: ${skippedReason || 'unknown'}`);
}

function planOf(result: TransformResult<unknown>): object | null {
  return result.skippedReason === undefined ? null : (result.plan ?? null);
}

/**
 * Missing values become null or false, so nearly all keys are present in every case. Only
 * `preparedIn` is left out if the engine has no name.
 */
function describe<Data>(source: Frame<Data>, target: PaddingTarget, preparedIn: string | undefined): LooseRecord {
  return {
    kind: kindOf(source),
    ...(preparedIn && { preparedIn }),
    strategy: target.providerInputStrategy ?? null,
    source: source.padding,
    providerInputTransform: source.transform,
    targetLongEdge: target.targetLongEdge ?? null,
    allowUpscale: target.allowUpscale,
    preserveSourceResolution: target.preserveSourceResolution ?? false,
    exactAspectRatioPadding: source.padding?.exactAspectRatioPadding ?? null,
    transformSkipped: source.skipReason !== undefined,
    transformSkipReason: source.skipReason ?? null,
    cropResizePlan: source.cropResizePlan ?? null,
    padResizePlan: source.padResizePlan ?? null,
  };
}

function kindOf({ transform, padding, skipReason }: Frame<unknown>): string {
  if (transform) return 'standard-aspect-crop-resize';
  // A border that was skipped after a refused crop is reported like an intended passthrough.
  // `transformSkipReason` tells the two apart.
  if (skipReason !== undefined) return 'provider-input-passthrough';
  const isEdgePadded = padding?.kind === STANDARD_ASPECT_EDGE_PAD_RESIZE_KIND;
  return isEdgePadded ? 'standard-aspect-edge-pad-resize' : 'transparent-64-multiple-padding';
}
