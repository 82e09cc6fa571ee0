/**
 * Selects a surface automatically: the server detects the surfaces of a room and returns a mask for each. The result is
 * cached on this computer, so that selecting another surface of the same picture needs no further request.
 */
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isRecord, textOf } from '../../../../shared/records/looseValues.ts';
import type { AnalysisElement } from '../../../../shared/vision/caches.ts';
import type { AlphaMask, SurfaceType } from '../../../../shared/vision/masks.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import { readLargePicture } from '../../kit/mask/largePicture.ts';
import type { AnalysisItem } from '../../regions/analysis/analysisItems.ts';
import { analyzeScene } from '../../regions/analysis/sceneAnalysis.ts';
import { morphologyFilter } from '../../vision/masks/morphologyFilter.ts';
import { loadAnalysis, saveAnalysis } from '../../vision/visionCaches.ts';
import { type FoundSurface, resolveExclusionContext } from './exclusion.ts';

interface AnalyzedPicture {
  /** The key of the picture in the cache. */
  key: string;
  assets: ReadableAssets;
  assetId: string;
  nodeId: string | null;
}

/**
 * The running searches, by picture. The number of analyses per day is limited, and users who leave the page and return
 * press the button again.
 */
const searches = createSingleFlight<FoundSurface[]>();

/** Returns null if the picture doesn't contain such a surface. */
export async function autoSelect(picture: AnalyzedPicture, type: SurfaceType): Promise<AlphaMask | null> {
  const known = await knownSurfaces(picture.key);
  const surfaces = known ?? (await searches.run(picture.key, () => findSurfaces(picture)));
  const wanted = surfaces.filter(({ surface }) => surface === type);
  const masks = wanted.flatMap(({ mask }) => (mask ? [mask] : []));
  if (masks.length) return withoutOthers(await joinMasks(masks), { key: picture.key, surfaces, type });
  if (wanted.some(({ hasFailed }) => hasFailed)) throw codedError('material_visualizer_auto_select_empty_mask_bytes');
  return null;
}

async function knownSurfaces(key: string): Promise<FoundSurface[] | null> {
  const known = await loadAnalysis(key);
  return (
    known?.elements.map((element) => ({
      surface: element.surface,
      mask: element.isMaskAvailable ? element.maskBytes : null,
    })) ?? null
  );
}

async function findSurfaces({ key, assets, assetId, nodeId }: AnalyzedPicture): Promise<FoundSurface[]> {
  const picture = await readLargePicture(assets, assetId);
  const asked = { feature: 'material_visualizer_analysis', sourceAssetId: assetId, sourceNodeId: nodeId };
  const { items } = await analyzeScene({ picture, ...asked });
  const elements = items.map(elementOf);
  const { masks, failed } = await requestMasks(picture, elements);
  const hasNoMask = ({ id }: AnalysisElement) => !masks.has(id) && !failed.has(id);
  await saveAnalysis(
    key,
    // After a failure, the result stays incomplete, so that the next attempt asks the server again.
    elements.map((element) => (hasNoMask(element) ? { ...element, maskUnavailable: true } : element)),
    [...masks].map(([id, bytes]) => ({ id, bytes })),
  ).catch((error) => console.warn('[MaterialVisualizer] the surfaces could not be kept:', error));
  return elements.map(({ id, surface }) => ({ surface, mask: masks.get(id) ?? null, hasFailed: failed.has(id) }));
}

function elementOf({
  id,
  label,
  surface,
  material,
  x,
  y,
  box_2d,
  samBox_2d,
  sam_prompt,
}: AnalysisItem): AnalysisElement {
  return {
    id,
    label,
    surface,
    material,
    sam_prompt: sam_prompt || label,
    box_2d: samBox_2d ?? box_2d ?? [y, x, y, x],
    pin_position: { x, y },
  };
}

/** Returns the masks by element, and the elements whose masks could not be created or downloaded. */
async function requestMasks(
  picture: Blob,
  elements: readonly AnalysisElement[],
): Promise<{ masks: Map<string, Uint8Array<ArrayBuffer>>; failed: Set<string> }> {
  const { width: imgW, height: imgH } = await createImageBitmap(picture);
  const data = new Uint8Array(await picture.arrayBuffer()).toBase64();
  const answer = await invokeMain('fal:sam-segment', {
    expectedUserId: currentExpectedUserId() ?? '',
    imageDataUrl: `data:${picture.type};base64,${data}`,
    elements: elements.map((element) => ({ ...element })),
    imgW,
    imgH,
  });
  if (!Array.isArray(answer)) throw codedError('paid_ai_account_changed');
  const masks = new Map<string, Uint8Array<ArrayBuffer>>();
  const failed = new Set<string>();
  for (const [index, result] of answer.filter(isRecord).entries()) {
    const url = textOf(result.maskUrl);
    const id = textOf(result.id) || elements[index]?.id;
    if (!id) continue;
    const mask = url ? await invokeMain('material-visualizer:fetch-mask-image-bytes', { url }) : null;
    if (mask?.ok) masks.set(id, mask.bytes);
    else if (mask || result.error === true) failed.add(id);
  }
  return { masks, failed };
}

/** Otherwise, the material of the floor could cover a part of the wall. */
async function withoutOthers(
  mask: AlphaMask,
  { key, surfaces, type }: { key: string; surfaces: readonly FoundSurface[]; type: SurfaceType },
): Promise<AlphaMask> {
  const analysis = { status: 'ready', sourceImage: key, elements: surfaces };
  const found = { sourceImage: key, analysis, surfaceType: type, alpha: mask.alpha, size: mask };
  const { elements, radius } = resolveExclusionContext(found);
  const others = elements.flatMap((element) => element.mask ?? []);
  if (others.length === 0) return mask;
  const owned = await joinMasks(others);
  if (owned.alpha.length !== mask.alpha.length) return mask;
  const inner = morphologyFilter(owned, radius, false);
  return { ...mask, alpha: mask.alpha.map((value, at) => (inner[at] ? 0 : value)) };
}

async function joinMasks(files: readonly Uint8Array<ArrayBuffer>[]): Promise<AlphaMask> {
  const [first, ...others] = await Promise.all(files.map(readMask));
  if (!first) throw codedError('material_visualizer_auto_select_empty_mask_bytes');
  const { width, height } = first;
  for (const other of others) {
    if (other.width !== width || other.height !== height) continue;
    for (const [at, value] of other.alpha.entries()) if (value) first.alpha[at] = value;
  }
  return first;
}

const THRESHOLD = 128;

/** The mask is either white on black, or opaque on a transparent background. */
async function readMask(file: Uint8Array<ArrayBuffer>): Promise<AlphaMask> {
  const image = await createImageBitmap(new Blob([file]));
  const { width, height } = image;
  const pen = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!pen) throw codedError('canvas_unavailable');
  pen.drawImage(image, 0, 0);
  image.close();
  const { data } = pen.getImageData(0, 0, width, height);
  const isOpaque = data.every((value, at) => at % 4 < 3 || value === 255);
  const alpha = new Uint8Array(width * height);
  for (let pixel = 0; pixel < alpha.length; pixel += 1) {
    const [red = 0, green = 0, blue = 0, opacity = 0] = data.subarray(pixel * 4, pixel * 4 + 4);
    alpha[pixel] = (isOpaque ? Math.max(red, green, blue) : opacity) >= THRESHOLD ? 255 : 0;
  }
  return { width, height, alpha };
}
