import type { VrProject, VrScene } from './model.ts';
import { mapMembers } from './values.ts';

/**
 * Removes what the viewer doesn't show. Everybody can read the configuration and the files of a published tour, so they
 * must not contain anything that its author has hidden. Call this before you list the files of the tour.
 */
export function withoutHiddenContent(project: VrProject): VrProject {
  const { settings, menu, notice, floorplans, scenes } = project;
  return {
    ...project,
    menu: menu.enabled ? menu : { ...menu, links: [] },
    notice: notice.enabled ? notice : { enabled: false, text: '', html: '' },
    // Visitors only see floor plans in the minimap.
    floorplans: settings.viewer.minimapEnabled ? floorplans : [],
    scenes: mapMembers(scenes, shownPartOf),
  };
}

function shownPartOf(scene: VrScene): VrScene {
  const optionIds = new Set(scene.individualHotspots.map(({ individualOptionId }) => individualOptionId));
  return {
    ...scene,
    // Visitors can only choose options that have a hotspot.
    individualOptions: scene.individualOptions.filter(({ id }) => optionIds.has(id)),
    // The builder keeps the photo and the video of a hotspot when its author switches to another kind of content.
    infoHotspots: scene.infoHotspots.map((hotspot) => ({
      ...hotspot,
      image: hotspot.mediaType === 'image' ? hotspot.image : null,
      video: hotspot.mediaType === 'video' ? hotspot.video : null,
    })),
  };
}
