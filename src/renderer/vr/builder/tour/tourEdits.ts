/** The edits of a tour. Each one takes the tour and returns a changed copy. */

import { memberOf } from '../../../../shared/records/memberOf.ts';
import type {
  VrHotspotDesignKind,
  VrImageRef,
  VrIndividualHotspot,
  VrInfoHotspot,
  VrInitialView,
  VrLinkHotspot,
  VrProject,
  VrProjectFormConfig,
  VrScene,
  VrSceneFloorplanPos,
  VrSceneYawLimits,
  VrType,
  VrViewerDesign,
  VrViewerSettings,
} from '../../../../shared/vr/model.ts';
import { withLeadFormTexts } from '../../../../shared/vr/newTour.ts';
import { withVrProjectTitle } from '../../../../shared/vr/project.ts';
import { createId, mapMembers } from '../../../../shared/vr/values.ts';
import { getProjectSceneEntries } from '../../../../shared/vr/vrProjectMigrations.ts';
import {
  getBaseGlobalSetId,
  getDefaultSetId,
  normalizeSceneYawLimits,
  normalizeVrInitialView,
  normalizeVrProjectFormConfig,
  normalizeVrSceneFloorplanPos,
  normalizeVrViewerDesignSettings,
  VR_HOTSPOT_DESIGN_KINDS,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { normalizeYawRadians } from '../../../../shared/vr/vrSceneYawLimits.ts';
import type { VrTexts } from '../../../../shared/vr/vrTexts.ts';

/** One degree, because the panel shows whole degrees. */
const MIN_YAW_RANGE = Math.PI / 180;

export type TourEdit = (project: VrProject) => VrProject;

export const renameTour =
  (title: string): TourEdit =>
  (project) =>
    withVrProjectTitle(project, title);

/** Changes only what visitors see as the title. If they can choose a type, they know it by its name, which must stay. */
export const changeShownTitle =
  (title: string): TourEdit =>
  (project) => {
    if (project.settings.viewer.viewerTitle) return patchViewer({ viewerTitle: title })(project);
    return project.types.length > 1 ? { ...project, title } : renameTour(title)(project);
  };

// Scenes

export function updateScene(id: string, change: (scene: VrScene) => VrScene): TourEdit {
  return (project) => {
    const scene = memberOf(project.scenes, id);
    return scene ? { ...project, scenes: { ...project.scenes, [id]: change(scene) } } : project;
  };
}

export const patchScene = (id: string, patch: Partial<VrScene>): TourEdit =>
  updateScene(id, (scene) => ({ ...scene, ...patch }));

/** Keeps the initial view, even if it is outside of the limits. Otherwise, users who only try limits would lose it. */
export const patchYawLimits = (id: string, patch: Partial<VrSceneYawLimits>): TourEdit =>
  updateScene(id, (scene) => ({
    ...scene,
    viewLimits: { yaw: normalizeSceneYawLimits({ ...scene.viewLimits.yaw, ...patch }) },
  }));

/**
 * Sets one end of the range and turns the limits on if the other end is set, too. An end at the same place is removed:
 * visitors could not look around at all, and the user has probably chosen the wrong end.
 */
export const setYawLimit =
  (id: string, side: 'leftYaw' | 'rightYaw', yaw: number): TourEdit =>
  (project) => {
    const other = side === 'leftYaw' ? 'rightYaw' : 'leftYaw';
    const otherYaw = memberOf(project.scenes, id)?.viewLimits.yaw[other] ?? null;
    const isSame = otherYaw !== null && Math.abs(normalizeYawRadians(yaw - otherYaw)) < MIN_YAW_RANGE;
    return patchYawLimits(id, { [side]: yaw, ...(isSame && { [other]: null }), enabled: otherYaw !== null })(project);
  };

/** Returns the initial view as visitors will see it: moved inside the limits. */
export const initialViewOf = ({
  initialView,
  viewLimits,
}: Pick<VrScene, 'initialView' | 'viewLimits'>): VrInitialView => normalizeVrInitialView(initialView, viewLimits.yaw);

/**
 * `createVrScene` stores the panorama under the usual id of a base set. The base set of this tour may have another id.
 */
export function addScene(scene: VrScene): TourEdit {
  return (project) => {
    const id = scene.id ?? createId('vr_scene');
    const images = { [getBaseGlobalSetId(project.globalOptionSets)]: scene.image };
    return {
      ...project,
      scenes: { ...project.scenes, [id]: { ...scene, images } },
      sceneOrder: [...sceneOrderOf(project), id],
    };
  };
}

export function removeScene(id: string): TourEdit {
  return (project) => {
    const { [id]: _removed, ...scenes } = project.scenes;
    return {
      ...project,
      scenes: mapMembers(scenes, (scene) => ({
        ...scene,
        linkHotspots: scene.linkHotspots.map((link) => (link.target === id ? { ...link, target: null } : link)),
      })),
      sceneOrder: sceneOrderOf(project).filter((other) => other !== id),
      types: project.types.map((type) => (type.startSceneId === id ? { ...type, startSceneId: null } : type)),
    };
  };
}

/** Moves the scene to the position of the target scene. */
export function moveScene(id: string, targetId: string): TourEdit {
  return (project) => {
    const order = sceneOrderOf(project);
    const place = order.indexOf(targetId);
    if (id === targetId || place < 0 || !order.includes(id)) return project;
    const others = order.filter((other) => other !== id);
    return { ...project, sceneOrder: others.toSpliced(place, 0, id) };
  };
}

function sceneOrderOf(project: VrProject): string[] {
  return getProjectSceneEntries(project).map(([id]) => id);
}

/** With null, the scene has no panorama for this option set and shows its default one instead. */
export function setSceneImage(sceneId: string, setId: string, image: VrImageRef | null): TourEdit {
  return (project) =>
    updateScene(sceneId, (scene) => {
      const { [setId]: _replaced, ...others } = scene.images;
      return withImages(scene, image ? { ...others, [setId]: image } : others, project);
    })(project);
}

function withImages(scene: VrScene, images: VrScene['images'], { globalOptionSets }: VrProject): VrScene {
  const shown = memberOf(images, getDefaultSetId({ ...scene, images }, globalOptionSets));
  return { ...scene, images, image: shown ?? scene.image };
}

// Hotspots

export interface HotspotsByKind {
  link: VrLinkHotspot;
  info: VrInfoHotspot;
  individual: VrIndividualHotspot;
}

const HOTSPOT_LISTS = {
  link: 'linkHotspots',
  info: 'infoHotspots',
  individual: 'individualHotspots',
} as const satisfies Record<VrHotspotDesignKind, keyof VrScene>;

export function hotspotsOf<Kind extends VrHotspotDesignKind>(scene: VrScene, kind: Kind): HotspotsByKind[Kind][] {
  return scene[HOTSPOT_LISTS[kind]] as HotspotsByKind[Kind][];
}

export function addHotspot<Kind extends VrHotspotDesignKind>(
  sceneId: string,
  kind: Kind,
  hotspot: HotspotsByKind[Kind],
): TourEdit {
  return updateScene(sceneId, (scene) => ({
    ...scene,
    [HOTSPOT_LISTS[kind]]: [...hotspotsOf(scene, kind), hotspot],
  }));
}

/** Fields that are undefined in the patch are removed. */
export function patchHotspot<Kind extends VrHotspotDesignKind>(
  sceneId: string,
  kind: Kind,
  id: string,
  patch: Partial<HotspotsByKind[Kind]>,
): TourEdit {
  return updateScene(sceneId, (scene) => ({
    ...scene,
    [HOTSPOT_LISTS[kind]]: hotspotsOf(scene, kind).map((hotspot) =>
      hotspot.id === id ? withoutUndefined({ ...hotspot, ...patch }) : hotspot,
    ),
  }));
}

export function removeHotspot(sceneId: string, kind: VrHotspotDesignKind, id: string): TourEdit {
  return updateScene(sceneId, (scene) => ({
    ...scene,
    [HOTSPOT_LISTS[kind]]: hotspotsOf(scene, kind).filter((hotspot) => hotspot.id !== id),
  }));
}

function withoutUndefined<Value extends object>(value: Value): Value {
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined)) as Value;
}

// Plans, types and option sets

/** Does nothing if the scene and the plan belong to different types. */
export function placeSceneOnFloorplan(
  project: VrProject,
  sceneId: string,
  floorplanId: string,
  patch: Partial<VrSceneFloorplanPos>,
): VrProject {
  const scene = memberOf(project.scenes, sceneId);
  const floorplan = project.floorplans.find(({ id }) => id === floorplanId);
  if (!scene || !floorplan || scene.typeId !== floorplan.typeId) return project;
  const earlier = scene.floorplanPos?.floorplanId === floorplanId ? scene.floorplanPos : {};
  const floorplanPos = normalizeVrSceneFloorplanPos({ ...earlier, ...patch, floorplanId }, project.floorplans);
  return patchScene(sceneId, { floorplanPos })(project);
}

export function removeFloorplan(floorplanId: string): TourEdit {
  return (project) => ({
    ...project,
    floorplans: project.floorplans.filter(({ id }) => id !== floorplanId),
    scenes: mapMembers(project.scenes, (scene) =>
      scene.floorplanPos?.floorplanId === floorplanId ? { ...scene, floorplanPos: null } : scene,
    ),
  });
}

export function patchType(typeId: string, patch: Partial<VrType>): TourEdit {
  return (project) => ({
    ...project,
    types: project.types.map((type) => (type.id === typeId ? { ...type, ...patch } : type)),
  });
}

/** A negative number of `places` moves the type up. */
export function moveType(typeId: string, places: number): TourEdit {
  return (project) => ({ ...project, types: moved(project.types, typeId, places) });
}

/** Removes the type with its scenes and plans. Does nothing for the last type. */
export function removeType(typeId: string): TourEdit {
  return (project) => {
    const types = project.types.filter(({ id }) => id !== typeId);
    const [first] = types;
    if (!first) return project;
    const scenes = mapMembers(project.scenes, (scene) => (scene.typeId === typeId ? null : scene));
    return {
      ...project,
      types,
      activeTypeId: project.activeTypeId === typeId ? first.id : project.activeTypeId,
      scenes,
      sceneOrder: sceneOrderOf(project).filter((id) => memberOf(scenes, id)),
      floorplans: project.floorplans.filter((floorplan) => floorplan.typeId !== typeId),
    };
  };
}

/** The base set always stays first, because most scenes show its panorama by default. */
export function moveOptionSet(setId: string, places: number): TourEdit {
  return (project) => {
    const [base, ...others] = project.globalOptionSets;
    return base ? { ...project, globalOptionSets: [base, ...moved(others, setId, places)] } : project;
  };
}

function moved<Item extends { id: string }>(items: readonly Item[], id: string, places: number): Item[] {
  const place = items.findIndex((item) => item.id === id);
  const item = items[place];
  return item && items[place + places] ? items.toSpliced(place, 1).toSpliced(place + places, 0, item) : [...items];
}

/**
 * Removes the option set and its panoramas in all scenes. Scenes that have no other panorama keep it for the base set. Does
 * nothing for the base set.
 */
export function removeOptionSet(setId: string): TourEdit {
  return (project) => {
    const baseId = getBaseGlobalSetId(project.globalOptionSets);
    if (setId === baseId) return project;
    return {
      ...project,
      globalOptionSets: project.globalOptionSets.filter(({ id }) => id !== setId),
      scenes: mapMembers(project.scenes, (scene) => {
        const { [setId]: removed, ...images } = scene.images;
        const isDefault = setId === getDefaultSetId(scene, project.globalOptionSets);
        const kept = removed && isDefault && !memberOf(images, baseId) ? { [baseId]: removed } : {};
        return withImages(scene, { ...images, ...kept }, project);
      }),
    };
  };
}

// Viewer and form

export function patchViewer(patch: Partial<VrViewerSettings>): TourEdit {
  return (project) => {
    const { settings } = project;
    return { ...project, settings: { ...settings, viewer: { ...settings.viewer, ...patch } } };
  };
}

type Sections = Omit<VrViewerDesign, 'fontFamily' | 'hotspots'>;
export type VrViewerDesignPatch = { [Section in keyof Sections]?: Partial<Sections[Section]> } & {
  fontFamily?: VrViewerDesign['fontFamily'];
  hotspots?: { [Kind in VrHotspotDesignKind]?: Partial<VrViewerDesign['hotspots'][Kind]> };
};

const DESIGN_SECTIONS = ['controls', 'minimap', 'notice', 'groupButtons', 'toggleButtons', 'menu'] as const;

export function mergeVrViewerDesign(design: VrViewerDesign, patch: VrViewerDesignPatch): VrViewerDesign {
  const sections = DESIGN_SECTIONS.map((name) => [name, { ...design[name], ...patch[name] }] as const);
  const hotspots = VR_HOTSPOT_DESIGN_KINDS.map(
    (kind) => [kind, { ...design.hotspots[kind], ...patch.hotspots?.[kind] }] as const,
  );
  return normalizeVrViewerDesignSettings({
    ...design,
    ...patch,
    ...Object.fromEntries(sections),
    hotspots: Object.fromEntries(hotspots),
  });
}

export interface LeadFormPatch extends Partial<Omit<VrProjectFormConfig, 'fields' | 'reservation' | 'consent'>> {
  fields?: Partial<VrProjectFormConfig['fields']>;
  reservation?: Partial<VrProjectFormConfig['reservation']>;
  consent?: Partial<VrProjectFormConfig['consent']>;
}

/**
 * Fills in the texts of the user's language when the form is turned on. Personal data must not be collected without a
 * stated purpose, so the form is disabled if there is none.
 */
export function mergeVrLeadFormConfig(
  form: VrProjectFormConfig,
  patch: LeadFormPatch,
  texts: VrTexts['leadForm'],
): VrProjectFormConfig {
  const start = patch.enabled && !form.enabled ? withLeadFormTexts(form, texts) : form;
  const merged = normalizeVrProjectFormConfig({
    ...start,
    ...patch,
    fields: { ...start.fields, ...patch.fields },
    reservation: { ...start.reservation, ...patch.reservation },
    consent: { ...start.consent, ...patch.consent },
  });
  if (!merged.enabled || merged.consent.purposeText.trim()) return merged;
  const purposeText = texts.consentPurpose.trim();
  return normalizeVrProjectFormConfig({
    ...merged,
    enabled: purposeText !== '',
    consent: { ...merged.consent, purposeText },
  });
}
