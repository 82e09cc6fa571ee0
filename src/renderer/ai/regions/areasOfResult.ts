import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { restoreMask } from '../kit/mask/restoreMask.ts';
import { type Areas, replaceMarks } from './areas.ts';
import type { RegionSettings } from './regionSettings.ts';
import { newAreaId } from './useAreas.ts';

/** Reads the areas, the figures and the sketch of an earlier edit. The returned function shows them as one undo step. */
export async function areasOfResult(
  { areas, sketch, photo }: RegionSettings,
  assets: ReadableAssets,
): Promise<(areas: Areas) => Areas> {
  const stored = areas.map(async ({ maskAssetId, figure, label, prompt, reference, item }) => {
    const shapes = maskAssetId && !figure ? [await restoreMask(assets, maskAssetId)] : [];
    // With the same id, undo would show an earlier area with the text of this one.
    return { selection: { id: newAreaId(), figure, shapes }, facts: { label, prompt, reference, item } };
  });
  const read = await Promise.all(stored);
  const selections = read.map(({ selection }) => selection);
  const facts = Object.fromEntries(read.map(({ selection, facts }) => [selection.id, facts]));
  return (before) => ({ ...replaceMarks(before, { selections, sketch }, facts), ...(photo && { photo }) });
}
