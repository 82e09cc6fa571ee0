/** Finds the design fields of hotspots that are removed when a tour is normalized. */

import { listOf } from '../records/looseValues.ts';
import {
  VR_HOTSPOT_DESIGN_KIND_INDIVIDUAL,
  VR_HOTSPOT_DESIGN_KIND_INFO,
  VR_HOTSPOT_DESIGN_KIND_LINK,
  VR_HOTSPOT_INSTANCE_DESIGN_FIELDS,
} from './constants/vrViewerConstants.ts';
import type { VrHotspotDesignDrop, VrHotspotDesignKind } from './model.ts';
import { cleanNullableString, isObject } from './values.ts';
import { normalizeVrHotspotInstanceDesignFields } from './viewer/hotspotDesign.ts';
import { getProjectSceneEntries } from './vrProjectMigrations.ts';

/** The tour must be passed as it is stored, before it is normalized. */
export function collectVrHotspotDesignDrops(project: unknown): VrHotspotDesignDrop[] {
  // Lists the drops scene by scene in the order of `getProjectSceneEntries`, and within a scene by
  // kind: links, info, individual.
  return getProjectSceneEntries(project).flatMap(([sceneId, scene]) => [
    ...collectHotspotDesignDrops(sceneId, VR_HOTSPOT_DESIGN_KIND_LINK, scene.linkHotspots),
    ...collectHotspotDesignDrops(sceneId, VR_HOTSPOT_DESIGN_KIND_INFO, scene.infoHotspots),
    ...collectHotspotDesignDrops(sceneId, VR_HOTSPOT_DESIGN_KIND_INDIVIDUAL, scene.individualHotspots),
  ]);
}

function collectHotspotDesignDrops(
  sceneId: string,
  hotspotKind: VrHotspotDesignKind,
  hotspots: unknown,
): VrHotspotDesignDrop[] {
  // `hotspotIndex` counts skipped entries too, so it still points into the stored list: in `[null,
  // hotspot]`, the hotspot is reported with index 1.
  return listOf(hotspots).flatMap((hotspot, hotspotIndex) => {
    if (!isObject(hotspot)) return [];
    const kept = normalizeVrHotspotInstanceDesignFields(hotspot);
    // Compares keys, not values. A field is reported only if it was stored and its key is absent
    // after normalization, so a value that was merely corrected isn't listed. A hotspot whose
    // stored fields all survive adds nothing.
    const dropped = VR_HOTSPOT_INSTANCE_DESIGN_FIELDS.filter(
      (field) => Object.hasOwn(hotspot, field) && !Object.hasOwn(kept, field),
    );
    // Can be null, in which case only the kind and the index identify the hotspot within its
    // scene.
    const hotspotId = cleanNullableString(hotspot.id);
    const reason = 'hotspot_instance_design_invalid';
    return dropped.map((field) => ({ sceneId, hotspotKind, hotspotId, hotspotIndex, field, reason }));
  });
}
