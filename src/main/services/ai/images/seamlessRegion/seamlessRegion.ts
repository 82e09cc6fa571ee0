/**
 * Reduces an image to the surface from which a texture is made: straightened if the corners are known, otherwise
 * cropped. If neither works, the image is returned unchanged with the reason.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../../shared/records/looseValues.ts';
import { imageWork, loadImageLibrary } from '../../../file/assets/images/imageLibrary.ts';
import type { Picture } from '../pictures.ts';
import {
  isCenteredIn,
  isWholePicture,
  type MaterialRegion,
  type RegionBox,
  type RegionQuad,
  readMaterialRegion,
  rectOfBox,
} from './materialRegion.ts';
import { planWarp, type RawPicture, warpPicture } from './perspectiveWarp.ts';

/**
 * Box and quad stay on the 0–1000 scale of the detection, while the output sizes are pixels of the
 * encoded picture and stay null if nothing was applied.
 */
export interface SeamlessRegionMeta {
  box: RegionBox;
  quad: RegionQuad | null;
  /** True if the surface was straightened, false if it was only cropped. */
  warped: boolean;
  confidence: number;
  outputWidth: number | null;
  outputHeight: number | null;
  /**
   * Set if corners were given but could not be used, even when the crop then succeeds.
   */
  warpRejectedReason?: string;
}

/**
 * A reason along with `applied: true` means that straightening was rejected and the picture is a
 * plain crop of the box.
 */
export type SeamlessRegionResult =
  | { applied: true; reason: string | null; picture: Picture; region: SeamlessRegionMeta }
  | { applied: false; reason: string; region: SeamlessRegionMeta | null };

const MOST_PIXELS = 26_000_000;
/**
 * The picture is shrunk before anything is cut, so output sizes refer to the smaller copy: 3072 ×
 * 2048 becomes 1536 × 1024. The region still fits, because its coordinates are relative.
 */
const LONGEST_EDGE = 1536;
const JPEG = { quality: 95, chromaSubsampling: '4:4:4', mozjpeg: true };

/** Calls `detect` only for an image that can be read. An error from it becomes the reason. */
export async function prepareSeamlessRegion(
  source: Uint8Array,
  detect: () => Promise<LooseRecord>,
): Promise<SeamlessRegionResult> {
  const picture = await decode(source).catch(() => null);
  // Later steps read three color channels per pixel, so a picture with fewer is treated like one
  // that can't be decoded.
  if (!picture || picture.channels < 3) return { applied: false, reason: 'decode_failed', region: null };
  let found: MaterialRegion | string;
  try {
    found = readMaterialRegion(await detect());
  } catch (error) {
    found = codeOf(error) ?? 'region_detection_failed';
  }
  if (typeof found === 'string') return { applied: false, reason: found, region: null };

  const region = { ...found, warped: false, outputWidth: null, outputHeight: null };
  // Has three outcomes: null without corners, a text if straightening was rejected, or the encoded
  // picture.
  const straight = found.quad && (await straighten(picture, found, found.quad));
  if (straight && typeof straight !== 'string') {
    return applied(straight, { ...region, warped: true }, null);
  }
  const rejected = straight ? { warpRejectedReason: straight } : {};
  // If the corners span the whole image, there is nothing to cut out, so the box is not tried.
  // After any other rejection the box is the fallback, and rectOfBox may refuse it with a reason
  // of its own.
  const rect = straight === 'region_covers_full_image' ? straight : rectOfBox(found.box, picture);
  if (typeof rect === 'string') return { applied: false, reason: rect, region: { ...region, ...rejected } };
  try {
    const { x: left, y: top, width, height } = rect;
    const cut = await encode(picture, { left, top, width, height });
    // Here `straight` is null or the reason for the rejection, so it doubles as the reason of the
    // result.
    return applied(cut, { ...region, ...rejected }, straight);
  } catch (error) {
    return { applied: false, reason: codeOf(error) ?? 'crop_failed', region: { ...region, ...rejected } };
  }
}

type Encoded = Awaited<ReturnType<typeof encode>>;

/**
 * The size comes from the encoder's output and replaces the nulls that the region started with.
 */
function applied({ data, info }: Encoded, region: SeamlessRegionMeta, reason: string | null): SeamlessRegionResult {
  const size = { outputWidth: info.width, outputHeight: info.height };
  return { applied: true, reason, picture: { data, mime: 'image/jpeg' }, region: { ...region, ...size } };
}

/** Returns a text with the reason if the surface can't be straightened. */
async function straighten(picture: RawPicture, { box }: MaterialRegion, quad: RegionQuad): Promise<Encoded | string> {
  // Tested first, so corners that belong to another place than the box lead to a crop and can't
  // end the work as a full image.
  if (!isCenteredIn(box, quad)) return 'quad_outside_box';
  if (isWholePicture(quad)) return 'region_covers_full_image';
  const warp = planWarp(quad, picture);
  if (typeof warp === 'string') return warp;
  const warped = await warpPicture(picture, warp, nextTurn);
  // A failed encoding becomes a text instead of an error, which lets the caller go on to crop the
  // box.
  return warped ? encode(warped).catch(() => 'warp_encode_failed') : 'homography_failed';
}

async function decode(source: Uint8Array): Promise<RawPicture> {
  const sharp = await loadImageLibrary();
  const { data, info } = await imageWork.run(async () => {
    // The orientation from the metadata is applied to the pixels here, because raw data can't
    // carry it. Images above the pixel limit make sharp throw, which ends as 'decode_failed'.
    const opened = sharp(source, { failOn: 'none', limitInputPixels: MOST_PIXELS }).autoOrient().toColourspace('srgb');
    // A step of its own: sharp would remove the transparency only after resizing, which moves the edges of transparent areas.
    const opaque = await opened.removeAlpha().raw().toBuffer({ resolveWithObject: true });
    return sharp(opaque.data, { raw: opaque.info })
      .resize(LONGEST_EDGE, LONGEST_EDGE, { fit: 'inside', withoutEnlargement: true })
      .raw()
      .toBuffer({ resolveWithObject: true });
  });
  return { pixels: data, width: info.width, height: info.height, channels: info.channels };
}

async function encode(
  { pixels, width, height, channels }: RawPicture,
  rect?: { left: number; top: number; width: number; height: number },
) {
  const sharp = await loadImageLibrary();
  // Raw pixels have no header, so sharp must be told their size and channels; wrong values would
  // shift the rows.
  const whole = sharp(pixels, { raw: { width, height, channels: channels as 3 | 4 } });
  const picture = rect ? whole.extract(rect) : whole;
  return imageWork.run(() => picture.jpeg(JPEG).toBuffer({ resolveWithObject: true }));
}
