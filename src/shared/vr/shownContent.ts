import { memberOf } from '../records/memberOf.ts';
import type { VrFloorplan, VrProject, VrScene, VrType } from './model.ts';
import { resolveVrProjectStartSceneId } from './project.ts';
import { mapMembers } from './values.ts';

/**
 * Removes what the viewer doesn't show. Everybody can read the configuration and the files of a published tour, so they
 * must not contain anything that its author has hidden. Call this before you list the files of the tour.
 */
export function withoutHiddenContent(project: VrProject): VrProject {
  const { settings, menu, notice, globalOptionSets, sceneOrder } = project;
  const types = shownTypesOf(project);
  const isOfShownType = ({ typeId }: VrScene | VrFloorplan) => types.some(({ id }) => id === typeId);
  const scenes = mapMembers(project.scenes, (scene) => (isOfShownType(scene) ? shownPartOf(scene) : null));
  const isShownSet = (id: string) => Object.values(scenes).some(({ images }) => memberOf(images, id)?.assetId);
  // Visitors see the display title instead of the name of the tour, if it has one. So do readers of its report.
  const title = settings.viewer.viewerTitle.trim() || (project.title ?? '');
  return {
    ...project,
    title,
    // Visitors see the names of types only if they can choose one. A single type often has the internal name of the tour.
    types: types.length > 1 ? types : types.map((type) => ({ ...type, name: title })),
    menu: menu.enabled ? menu : { ...menu, links: [] },
    notice: notice.enabled ? notice : { enabled: false, text: '', html: '' },
    // Visitors only see floor plans in the minimap.
    floorplans: settings.viewer.minimapEnabled ? project.floorplans.filter(isOfShownType) : [],
    // The first one is the base set, which every tour needs.
    globalOptionSets: globalOptionSets.filter(({ id }, position) => position === 0 || isShownSet(id)),
    scenes,
    ...(sceneOrder && { sceneOrder: sceneOrder.filter((id) => memberOf(scenes, id)) }),
  };
}

/** Links, floor plans and the scene menu never lead to another type. Visitors can only choose one in the menu. */
function shownTypesOf(project: VrProject): VrType[] {
  const { menu, types, scenes } = project;
  const start = memberOf(scenes, resolveVrProjectStartSceneId(project) ?? '');
  if (!start) return types;
  const shown = menu.enabled && menu.showTypeSelector ? Object.values(scenes) : [start];
  return types.filter(({ id }) => shown.some(({ typeId }) => typeId === id));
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
