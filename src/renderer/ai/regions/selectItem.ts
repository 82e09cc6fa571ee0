/** Creates an area from a detected item. */
import { pause } from '../../../shared/async/pause.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { textOf as translated } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { readLargePicture } from '../kit/mask/largePicture.ts';
import type { MaskShape } from '../kit/mask/maskShapes.ts';
import { shapeOfMaskFile } from '../kit/mask/restoreMask.ts';
import type { AnalysisItem } from './analysis/analysisItems.ts';
import { itemName } from './areaName.ts';
import { addArea, describeArea, listAreas, MOST_AREAS, outlineArea } from './areas.ts';
import { changeAreas, newAreaId } from './useAreas.ts';

export async function selectItem(
  key: string,
  item: AnalysisItem,
  picture: { assets: ReadableAssets; assetId: string },
): Promise<void> {
  const id = newAreaId();
  let isFull = false;
  changeAreas(key, (areas) => {
    const active = listAreas(areas).find((area) => area.id === areas.activeId);
    const isUnused = active && !active.shapes.length && !active.item && !active.figure;
    const facts = { item, label: itemName(item) };
    const next = isUnused ? describeArea(areas, active.id, facts) : addArea(areas, id, facts);
    isFull = next === areas;
    return next;
  });
  if (isFull) {
    addToast({ type: 'warning', message: translated('regions:areasFull', { most: MOST_AREAS }), replaceKey: 'areas' });
    return;
  }
  const search = addOutline(key, item, picture);
  searches.add(search);
  await search.finally(() => searches.delete(search));
}

const searches = new Set<Promise<void>>();
/** The segmentation usually takes a few seconds. */
const OUTLINE_TIMEOUT_MS = 20_000;

/**
 * Waits for the outlines of items that were just selected. Otherwise, the user would pay for a request that only
 * contains the positions of their pins.
 */
export async function untilOutlined(): Promise<void> {
  if (searches.size > 0) await Promise.race([Promise.all(searches), pause(OUTLINE_TIMEOUT_MS)]);
}

async function addOutline(key: string, item: AnalysisItem, picture: Parameters<typeof outlineOf>[1]): Promise<void> {
  // Without an outline, the request only contains the position of the pin. The user can still draw a selection.
  const shape = await outlineOf(item, picture).catch((error) => {
    console.warn('[ai] there is no outline for:', item.label, messageOf(error));
    return null;
  });
  if (!shape) return;
  changeAreas(key, (areas) => {
    const areaId = Object.keys(areas.facts).findLast((each) => memberOf(areas.facts, each)?.item?.id === item.id);
    return areaId ? outlineArea(areas, areaId, shape) : areas;
  });
}

/** Returns null if the segmentation finds nothing at this position. */
export async function outlineOf(
  item: AnalysisItem,
  { assets, assetId }: { assets: ReadableAssets; assetId: string },
): Promise<MaskShape | null> {
  return outlineIn(item, await readLargePicture(assets, assetId));
}

export async function outlineIn(item: AnalysisItem, picture: Blob): Promise<MaskShape | null> {
  const { width, height } = await sizeOf(picture);
  const data = new Uint8Array(await picture.arrayBuffer()).toBase64();
  const answer = await invokeMain('fal:sam-segment', {
    expectedUserId: currentExpectedUserId() ?? '',
    imageDataUrl: `data:${picture.type};base64,${data}`,
    elements: [item],
    imgW: width,
    imgH: height,
  });
  if (!Array.isArray(answer)) throw codedError(textOf(recordOf(answer).error));
  const maskUrl = textOf(recordOf(answer[0]).maskUrl);
  if (!maskUrl) return null;
  const mask = await invokeMain('material-visualizer:fetch-mask-image-bytes', { url: maskUrl });
  if (!mask.ok) throw codedError(mask.code, { message: mask.error });
  return shapeOfMaskFile(new Blob([Uint8Array.from(mask.bytes)], { type: mask.mimeType }));
}

async function sizeOf(picture: Blob) {
  const bitmap = await createImageBitmap(picture);
  const { width, height } = bitmap;
  bitmap.close();
  return { width, height };
}
