/** Routes that analyze a picture and respond immediately: its surfaces, their outlines and the material of a crop. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { finiteNumberOf, type LooseRecord, listOf, recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { findAsset } from '../assets/objects.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { createDrawingThread } from './drawing/drawingThread.ts';
import type { SceneElement } from './drawing/scene.ts';

/**
 * Each route checks the body, lets `pictureOf` turn inline base64 or an asset id into bytes, and
 * asks the shared drawing thread to `look` or to `segment`. The answers of the thread are then
 * reshaped into the fields that clients expect. Interior pictures pass through `certainOnes`
 * before they are described, while exterior ones keep all their elements. Only the segment route
 * writes objects: it stores masks and answers with signed addresses. Unusable pictures end in a
 * `Refusal`, but a picture without surfaces still gets a successful answer.
 */
const request = z.looseObject({});
const UNREADABLE = { message: 'The picture cannot be read.', details: { providerAttempted: false } };
/**
 * Korean labels by surface word. `describe` falls back to the word itself, so a surface that is
 * missing here still gets a label.
 */
const LABELS: Readonly<Record<string, string>> = {
  wall: '벽',
  floor: '바닥',
  ceiling: '천장',
  window: '창문',
  rug: '러그',
  sofa: '소파',
  plant: '식물',
  furniture: '가구',
  object: '물건',
  sky: '하늘',
  landscape: '조경',
  tree: '나무',
  road: '길',
  facade: '외벽',
  roof: '지붕',
};
/**
 * Elements beyond this limit are missing from the response altogether, not just left without a
 * mask.
 */
const MAX_SEGMENTS = 40;
const MASK_ADDRESS_SECONDS = 60 * 60;

/** Separate from the thread of the jobs, so that these quick tools don't have to wait for videos. */
const drawingThread = createDrawingThread();

export const helperRoutes: RouteFamily['routes'] = {
  async 'POST /api/ai/helpers/gemini/analyze'({ user, body }, cloud) {
    const input = requireBody(request, body);
    const picture = await pictureOf(cloud, user, input.base64, input.sourceAssetId);
    const { isExterior, elements } = await drawingThread.ask('look', picture);
    const target = textOf(input.auditTarget);
    // The target is free text that is searched for surface words: "wall and floor" keeps both
    // surfaces, and an empty target keeps everything. Interior surfaces have already been renamed
    // by `certainOnes` at this point.
    const shown = (isExterior ? elements : certainOnes(elements)).filter(
      ({ surface }) => !target || target.includes(surface),
    );
    const stage = { stage: 'analyze', provider: 'stand-in', model: 'colour-regions', finishReason: 'STOP' };
    const result = {
      scene_type: isExterior ? 'Exterior' : 'Interior',
      elements: shown.map(describe),
      ...(input.includeMetadata === true && { metadata: { ...stage, providerRequests: [stage] } }),
    };
    return { body: { success: true, result } };
  },

  async 'POST /api/ai/helpers/fal/sam-segment'({ user, body }, cloud) {
    const input = requireBody(request, body);
    // There is no asset id to fall back on here, so a request without an inline picture is
    // refused.
    const picture = await pictureOf(cloud, user, input.imageDataUrl, null);
    const elements = listOf(input.elements).slice(0, MAX_SEGMENTS).map(recordOf);
    // Elements without a usable box are sent as null instead of being dropped, because the masks
    // are matched to the elements by index below.
    const masks = await drawingThread.ask('segment', picture, elements.map(boxOf));
    const result = await Promise.all(
      elements.map(async (element, index) => {
        const mask = masks[index];
        const maskUrl = mask ? await storeMask(cloud, user, mask) : null;
        // The last fallback counts from 0, so a third element without any id becomes
        // `analysis_element_2`.
        const id =
          textOf(element.id) ||
          textOf(element.sornRegionId) ||
          textOf(element.analysisAreaId) ||
          `analysis_element_${index}`;
        // The client's own fields come first, so that the values computed here replace fields of
        // the same name.
        return {
          ...element,
          id,
          sam_hint: element.sam_hint ?? null,
          maskUrl,
          isMaskAvailable: maskUrl !== null,
          error: false,
        };
      }),
    );
    return { body: { success: true, result } };
  },

  async 'POST /api/ai/helpers/texture/material-analysis'({ user, body }, cloud) {
    const input = requireBody(request, body);
    const picture = await pictureOf(cloud, user, input.imageBase64, input.inputAssetId ?? input.sourceAssetId);
    // Nothing is sorted here: the first element counts as the largest, so this depends on the
    // order in which the thread lists them.
    const [largest] = (await drawingThread.ask('look', picture)).elements;
    // Coverage is rounded to two decimals: a share of 0.4567 becomes 0.46. Without any element,
    // the material is "painted" and the other two values are null.
    const materialAnalysis = {
      material: largest?.material ?? 'painted',
      colour: largest?.color ?? null,
      coverage: largest ? Math.round(largest.share * 100) / 100 : null,
    };
    return {
      body: { success: true, materialAnalysis, analysisMetadata: { provider: 'stand-in', model: 'colour-regions' } },
    };
  },

  /** A texture is made from the largest surface. */
  async 'POST /api/ai/helpers/texture/region-prep'({ user, body }, cloud) {
    const input = requireBody(request, body);
    const picture = await pictureOf(cloud, user, input.imageBase64, input.inputAssetId ?? input.sourceAssetId);
    const [largest] = (await drawingThread.ask('look', picture)).elements;
    if (!largest) return { body: { success: true, detected: false, reason: 'material_region_not_found' } };
    // The confidence grows with the share of the picture: 0.2 gives 0.7, and everything from 0.45
    // upwards stays at 0.95.
    const region = { box: largest.box, confidence: Math.min(0.95, 0.5 + largest.share) };
    return { body: { success: true, detected: true, region } };
  },
};

/** Maximum number of elements per surface. Colors alone can't distinguish more of them. */
const MOST_OF_A_ROOM: Readonly<Record<string, number>> = { wall: 2, floor: 1, ceiling: 1, object: 4 };

/** Keeps only reliably detected surfaces, because a name for every patch of color would not help users. */
function certainOnes(elements: readonly SceneElement[]): SceneElement[] {
  const counts = new Map<string, number>();
  return elements.flatMap((element) => {
    // Surfaces without a limit of their own, such as a sofa, become "object" and share its limit
    // of 4.
    const surface = element.surface in MOST_OF_A_ROOM ? element.surface : 'object';
    const count = (counts.get(surface) ?? 0) + 1;
    // The count is saved only after this check, so an uncertain element doesn't use up a place. Of
    // three certain walls, the first two are kept.
    if (!element.isCertain || count > (MOST_OF_A_ROOM[surface] ?? 0)) return [];
    counts.set(surface, count);
    return [{ ...element, surface }];
  });
}

/**
 * The index is the position in the filtered list, not a count per surface: a wall followed by a
 * floor gives `wall_1` and `floor_2`. The pin is sent twice, as `pin_position` and as separate
 * fields.
 */
function describe({ surface, material, color, box, pin }: SceneElement, index: number) {
  return {
    id: `${surface}_${index + 1}`,
    label: memberOf(LABELS, surface) ?? surface,
    surface,
    category: surface,
    material,
    texture: material,
    colour: color,
    sam_prompt: surface,
    box_2d: box,
    pin_position: pin,
    ...pin,
  };
}

/**
 * Returns the sides in the order top, left, bottom, right, or null if one is missing or the box
 * has no area. For example, [100, 200, 100, 400] has no height and gives null.
 */
function boxOf(element: LooseRecord): number[] | null {
  const box = listOf(element.samBox_2d ?? element.box_2d).map(finiteNumberOf);
  const [top, left, bottom, right] = box;
  // Compares with null instead of testing for truth, because 0 is a valid side at the edge of the
  // picture.
  return top != null && left != null && bottom != null && right != null && bottom > top && right > left
    ? [top, left, bottom, right]
    : null;
}

/**
 * An inline picture wins over an asset id. The asset is looked up together with the user's id, and
 * an unknown asset gets the same refusal as an object that is gone.
 */
async function pictureOf(cloud: Cloud, user: CloudUser, sent: unknown, assetId: unknown): Promise<Uint8Array> {
  const text = textOf(sent).replace(/^data:[^,;]*;base64,/i, '');
  // `Buffer.from` skips invalid base64 characters instead of throwing, so `readable` has to find
  // out whether the bytes are a picture.
  if (text) return readable(Buffer.from(text, 'base64'));
  const asset = textOf(assetId) ? await findAsset(cloud.database, user.id, textOf(assetId)) : undefined;
  const bytes = asset && (await cloud.objects.read(cloud.buckets.assets, asset.object_key));
  if (!bytes) throw new Refusal(400, 'source_asset_not_readable', { details: { providerAttempted: false } });
  return bytes;
}

/** Returns the bytes if they are a picture, regardless of the declared type. Throws a refusal otherwise. */
async function readable(bytes: Uint8Array): Promise<Uint8Array> {
  // Loaded on first use, because it would slow down every start of the cloud.
  const { default: sharp } = await import('sharp');
  // `metadata` reads the header without decoding the pixels. Its rejection becomes null, so that
  // the client gets a 422 instead of a general error.
  const facts = await sharp(bytes)
    .metadata()
    .catch(() => null);
  if (!facts) throw new Refusal(422, 'picture_not_readable', UNREADABLE);
  return bytes;
}

async function storeMask(cloud: Cloud, user: CloudUser, mask: Uint8Array): Promise<string> {
  // The key contains the hash of the mask, so the same mask of the same user is stored once,
  // however often it is requested.
  const key = `users/${user.id}/masks/${createHash('sha256').update(mask).digest('hex')}.png`;
  await cloud.objects.write(cloud.buckets.assets, key, mask, 'image/png');
  return cloud.objects.presignGet(cloud.buckets.assets, key, { expiresSeconds: MASK_ADDRESS_SECONDS });
}
