/** The data that the viewer needs. Both the tours of the builder and the public form of a tour have this type. */

import { memberOf } from '../../../shared/records/memberOf.ts';
import { withScheme } from '../../../shared/records/texts.ts';
import type {
  VrAssetRef,
  VrGlobalOptionSet,
  VrIndividualHotspot,
  VrInitialView,
  VrLinkHotspot,
  VrProjectFormConfig,
  VrPublicProjectConfig,
  VrScene,
} from '../../../shared/vr/model.ts';
import { getDefaultSetId } from '../../../shared/vr/options.ts';
import { VR_DEFAULT_FOV } from '../../../shared/vr/scenes.ts';
import { getProjectSceneEntries } from '../../../shared/vr/vrProjectMigrations.ts';
import type { VrTexts } from '../../../shared/vr/vrTexts.ts';

export interface ViewerImage extends VrAssetRef {
  thumbnail?: VrAssetRef;
}

export interface ViewerScene extends Omit<VrScene, 'id' | 'image' | 'images' | 'individualOptions'> {
  images: Readonly<Record<string, ViewerImage>>;
  individualOptions: readonly { id: string; name: string; image: ViewerImage | null }[];
}

export interface ViewerTour extends Omit<VrPublicProjectConfig, 'scenes'> {
  scenes: Readonly<Record<string, ViewerScene>>;
}

export interface SceneEntry {
  id: string;
  scene: ViewerScene;
}

/** The option sets that the visitor has chosen. */
export interface OptionChoice {
  groupSetId: string | null;
  toggleSetIds: readonly string[];
}

/** Returns the scenes in the author's order. */
export function scenesOfType(tour: ViewerTour, typeId: string | null): SceneEntry[] {
  return getProjectSceneEntries(tour).flatMap(([id]) => {
    const scene = memberOf(tour.scenes, id);
    return scene && scene.typeId === typeId ? [{ id, scene }] : [];
  });
}

export const targetOf = (tour: ViewerTour, { target }: VrLinkHotspot) =>
  target === null ? undefined : memberOf(tour.scenes, target);

export const optionOf = (scene: ViewerScene, { individualOptionId }: VrIndividualHotspot) =>
  scene.individualOptions.find(({ id }) => id === individualOptionId);

/** Counts the hotspots that visitors don't see, because they have no target or no photo yet. */
export function countHiddenHotspots(tour: ViewerTour): number {
  const hidden = Object.values(tour.scenes).flatMap((scene) => [
    ...scene.linkHotspots.filter((spot) => !targetOf(tour, spot)),
    ...scene.individualHotspots.filter((spot) => !optionOf(scene, spot)?.image),
  ]);
  return hidden.length;
}

export function startSceneOfType(tour: ViewerTour, typeId: string | null): string | null {
  const entries = scenesOfType(tour, typeId);
  const chosen = tour.types.find(({ id }) => id === typeId)?.startSceneId;
  return (entries.find(({ id }) => id === chosen) ?? entries[0])?.id ?? null;
}

/** Toggles that are on take priority over the group. */
export function resolveSceneImage(
  scene: ViewerScene,
  sets: readonly VrGlobalOptionSet[],
  choice: OptionChoice,
): ViewerImage | null {
  for (const id of [...choice.toggleSetIds, shownGroupSetId(scene, sets, choice)]) {
    const image = memberOf(scene.images, id);
    if (image?.assetId) return image;
  }
  return null;
}

/** Returns the chosen set, or the default one if the scene has no panorama for it. */
export function shownGroupSetId(
  scene: ViewerScene,
  sets: readonly VrGlobalOptionSet[],
  { groupSetId }: OptionChoice,
): string {
  const isAvailable = groupSetId !== null && memberOf(scene.images, groupSetId)?.assetId;
  return isAvailable ? groupSetId : getDefaultSetId(scene, sets);
}

export function resolveVrSceneInitialView(scene: Pick<VrScene, 'initialView'>): VrInitialView {
  const { yaw, pitch, fov } = scene.initialView ?? {};
  return { yaw: numberOr(yaw, 0), pitch: numberOr(pitch, 0), fov: numberOr(fov, VR_DEFAULT_FOV) };
}

/** Replaces texts that the author has deleted by the standard ones. Otherwise, the buttons of the form would be blank. */
export function withoutBlankTexts(form: VrProjectFormConfig, texts: VrTexts['leadForm']): VrProjectFormConfig {
  const { title, submitLabel, consent } = form;
  return {
    ...form,
    title: title.trim() || texts.title,
    submitLabel: submitLabel.trim() || texts.submitLabel,
    consent: { ...consent, label: consent.label.trim() || texts.consentLabel },
  };
}

function numberOr(value: unknown, fallback: number): number {
  const number = value === null || value === '' ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
}

export interface VrSceneMenuItem {
  id: string;
  name: string;
  thumbnailAssetId: string | null;
}

/** The thumbnails show the option sets that the visitor has chosen. */
export function buildVrSceneMenuItems(
  entries: readonly SceneEntry[],
  sets: readonly VrGlobalOptionSet[],
  choice: OptionChoice,
  fallbackLabel: string,
): VrSceneMenuItem[] {
  return entries.map(({ id, scene }) => ({
    id,
    name: scene.name.trim() ? scene.name : fallbackLabel,
    thumbnailAssetId: resolveSceneImage(scene, sets, choice)?.thumbnail?.assetId ?? null,
  }));
}

export interface MenuLink {
  label: string;
  url: string;
}

/** Returns null unless the link is an http or https URL, because the authors of tours are not trusted. */
export function webLinkOf(link: Readonly<Record<string, unknown>>): MenuLink | null {
  const { label, url } = link;
  if (typeof url !== 'string') return null;
  const address = withScheme(url);
  if (!URL.canParse(address)) return null;
  const { protocol, href, host } = new URL(address);
  if (protocol !== 'https:' && protocol !== 'http:') return null;
  return { label: typeof label === 'string' && label.trim() ? label : host, url: href };
}
