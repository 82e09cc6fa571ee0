/** Normalizes the floor plans of a tour. Each belongs to one type. */

import { listOf } from '../records/looseValues.ts';
import { normalizeFloorplanImageRef } from './assetRefs.ts';
import type { VrFloorplan, VrType } from './model.ts';
import { getTypeIds, normalizeVrTypeId } from './types.ts';
import { claimId, cleanNullableString, cleanString, objectOf } from './values.ts';

/** Removes plans without an image. Default names are based on the original position in the list. */
export function normalizeVrFloorplans(
  floorplans: unknown,
  types: readonly VrType[],
  fallbackTypeId: string | null = null,
): VrFloorplan[] {
  const typeIds = getTypeIds(types);
  const usedIds = new Set<string>();
  return listOf(floorplans).flatMap((floorplan, index) => {
    const stored = objectOf(floorplan);
    // Older plans contain the fields of the image directly.
    const image = normalizeFloorplanImageRef(stored.image || stored);
    if (!image) return [];
    return {
      id: claimId(cleanNullableString(stored.id), 'vr_floorplan', usedIds),
      name: cleanString(stored.name || stored.label, `Floorplan ${index + 1}`),
      typeId: normalizeVrTypeId(stored.typeId, typeIds, fallbackTypeId),
      image,
    };
  });
}
