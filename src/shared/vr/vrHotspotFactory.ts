/** Creates and normalizes hotspots: links to other scenes, information, and switches between the options of a scene. */
import type { LooseRecord } from '../records/looseValues.ts';
import { memberOf } from '../records/memberOf.ts';
import { finiteNumber } from '../records/numbers.ts';
import { normalizeMediaAssetRef } from './assetRefs.ts';
import * as constants from './constants/vrHotspotConstants.ts';
import { VR_INDIVIDUAL_HOTSPOT_KIND } from './constants/vrOptionConstants.ts';
import type {
  VrHotspotDesignOverrides,
  VrIndividualHotspot,
  VrIndividualHotspotIconStyle,
  VrIndividualOption,
  VrInfoHotspot,
  VrInfoHotspotIconStyle,
  VrInfoHotspotMediaType,
  VrLinkHotspot,
  VrLinkHotspotIcon,
} from './model.ts';
import { cleanNullableString, cleanString, createId, normalizeStrictBoolean, objectOf, stringOf } from './values.ts';
import { normalizeVrHotspotInstanceDesignFields, normalizeVrHotspotShowLabel } from './viewer/hotspotDesign.ts';

/** The fields of a new hotspot. All except the position have defaults. The design is that of its kind. */
type NewHotspot<Hotspot> = Partial<Omit<Hotspot, 'id' | 'kind' | keyof VrHotspotDesignOverrides>>;

/**
 * Picks the permitted fields and leaves the rest to the normalizer, so new and stored hotspots
 * follow the same rules. An ID or design field that a caller passes in spite of the type is
 * ignored, and the hotspot gets a new ID.
 */
export function createVrLinkHotspot(options: NewHotspot<VrLinkHotspot> = {}): VrLinkHotspot {
  const { yaw, pitch, target, rotationDeg, icon, showLabel, photoPreview, label } = options;
  return normalizeVrLinkHotspot({ yaw, pitch, target, rotationDeg, icon, showLabel, photoPreview, label });
}

export function createVrInfoHotspot(options: NewHotspot<VrInfoHotspot> = {}): VrInfoHotspot {
  const { yaw, pitch, rotationDeg, iconStyle, showLabel, mediaType, title, description, image, video } = options;
  const content = { mediaType, title, description, image, video };
  return normalizeVrInfoHotspot({ yaw, pitch, rotationDeg, iconStyle, showLabel, ...content });
}

export function createVrIndividualHotspot(options: NewHotspot<VrIndividualHotspot> = {}): VrIndividualHotspot {
  const { yaw, pitch, rotationDeg, individualOptionId, iconStyle, showLabel, name } = options;
  return normalizeVrIndividualHotspot({ yaw, pitch, rotationDeg, individualOptionId, iconStyle, showLabel, name });
}

/**
 * The design fields are added last and only if the hotspot has valid ones. Otherwise they are
 * absent instead of being filled with defaults, so that the hotspot keeps following the design of
 * its kind.
 */
export function normalizeVrLinkHotspot(hotspot: unknown): VrLinkHotspot {
  const stored = objectOf(hotspot);
  return {
    ...placeOf(stored, 'vr_link'),
    target: cleanNullableString(stored.target),
    icon: normalizeLinkHotspotIcon(stored.icon),
    showLabel: normalizeVrHotspotShowLabel(stored.showLabel),
    photoPreview: normalizeVrLinkHotspotPhotoPreview(stored.photoPreview),
    label: cleanString(stored.label, ''),
    ...normalizeVrHotspotInstanceDesignFields(stored),
  };
}

/**
 * Image and video are both kept whatever the media type is, so switching the type doesn't discard
 * the other asset.
 */
export function normalizeVrInfoHotspot(hotspot: unknown): VrInfoHotspot {
  const stored = objectOf(hotspot);
  return {
    ...placeOf(stored, 'vr_info'),
    iconStyle: normalizeInfoHotspotIconStyle(stored.iconStyle),
    showLabel: normalizeVrHotspotShowLabel(stored.showLabel),
    mediaType: normalizeInfoHotspotMediaType(stored.mediaType),
    title: cleanString(stored.title, ''),
    description: stringOf(stored.description),
    image: normalizeMediaAssetRef(stored.image),
    video: normalizeMediaAssetRef(stored.video),
    ...normalizeVrHotspotInstanceDesignFields(stored),
  };
}

/** If the scene's options are given and the selected one no longer exists, the hotspot is kept without an option. */
export function normalizeVrIndividualHotspot(
  hotspot: unknown,
  individualOptions?: readonly VrIndividualOption[],
): VrIndividualHotspot {
  const stored = objectOf(hotspot);
  // The ID is taken out only so that the kind can directly follow it in the result. The rest of
  // the place is added unchanged.
  const { id, ...place } = placeOf(stored, 'vr_individual_hotspot');
  // An empty name is replaced by the label, because `||` also skips empty text.
  return {
    id,
    kind: VR_INDIVIDUAL_HOTSPOT_KIND,
    ...place,
    individualOptionId: normalizeIndividualOptionId(stored, individualOptions),
    iconStyle: normalizeIndividualHotspotIconStyle(stored.iconStyle),
    showLabel: normalizeVrHotspotShowLabel(stored.showLabel),
    name: cleanString(stored.name || stored.label, ''),
    ...normalizeVrHotspotInstanceDesignFields(stored),
  };
}

/** Returns the nearest step from 0 to less than 360. */
export function normalizeRotationDeg(value: unknown): number {
  // Remove full rotations first, because huge numbers can't be rounded to exact multiples of the step.
  const steps = Math.round((finiteNumber(value, 0) % 360) / constants.VR_ROTATION_STEP_DEG);
  // The remainder of a negative number is negative in JavaScript, so 360 is added before the last
  // remainder: -90 becomes 270. An angle that was rounded up to 360 becomes 0, and a negative zero
  // becomes a plain one.
  return (steps * constants.VR_ROTATION_STEP_DEG + 360) % 360;
}

/**
 * Renamed icons have to be translated before the search, because the list contains only current
 * names. What isn't found then becomes the arrow.
 */
export function normalizeLinkHotspotIcon(icon?: unknown): VrLinkHotspotIcon {
  const name = normalizeLegacyKey(icon, constants.VR_LINK_HOTSPOT_LEGACY_ICON_ALIASES);
  return constants.VR_LINK_HOTSPOT_ICONS.find((valid) => valid === name) ?? constants.VR_LINK_HOTSPOT_ICON_ARROW;
}

/**
 * Works like the icon of links, but with its own list and aliases. An old name is therefore
 * translated only for the kind of hotspot it belongs to.
 */
export function normalizeInfoHotspotIconStyle(iconStyle?: unknown): VrInfoHotspotIconStyle {
  const name = normalizeLegacyKey(iconStyle, constants.VR_INFO_HOTSPOT_LEGACY_ICON_ALIASES);
  return constants.VR_INFO_HOTSPOT_ICON_STYLES.find((valid) => valid === name) ?? constants.VR_INFO_HOTSPOT_ICON_INFO;
}

export function normalizeIndividualHotspotIconStyle(iconStyle?: unknown): VrIndividualHotspotIconStyle {
  const name = normalizeLegacyKey(iconStyle, constants.VR_INDIVIDUAL_HOTSPOT_LEGACY_ICON_ALIASES);
  return (
    constants.VR_INDIVIDUAL_HOTSPOT_ICON_STYLES.find((valid) => valid === name) ??
    constants.VR_INDIVIDUAL_HOTSPOT_ICON_SWAP
  );
}

/**
 * Media types have no aliases, so the stored value must match exactly. Anything else makes the
 * hotspot show text.
 */
export function normalizeInfoHotspotMediaType(mediaType?: unknown): VrInfoHotspotMediaType {
  return (
    constants.VR_INFO_HOTSPOT_MEDIA_TYPES.find((valid) => valid === mediaType) ??
    constants.VR_INFO_HOTSPOT_MEDIA_TYPE_TEXT
  );
}

export function normalizeVrLinkHotspotPhotoPreview(photoPreview?: unknown): boolean {
  return normalizeStrictBoolean(photoPreview, constants.VR_LINK_HOTSPOT_DEFAULT_PHOTO_PREVIEW);
}

/**
 * Reads the fields that the three kinds have in common. A stored ID is kept, because a new one is
 * created only if it is empty. Normalizing a hotspot without an ID twice therefore calls createId
 * twice, and the caller has to keep the first result. Yaw and pitch only have to be finite numbers
 * and aren't limited to a range here.
 */
function placeOf({ id, yaw, pitch, rotationDeg }: LooseRecord, idPrefix: string) {
  return {
    id: stringOf(id) || createId(idPrefix),
    yaw: finiteNumber(yaw, 0),
    pitch: finiteNumber(pitch, 0),
    rotationDeg: normalizeRotationDeg(rotationDeg),
  };
}

/** Older hotspots store the option in `optionId`. */
function normalizeIndividualOptionId(stored: LooseRecord, options?: readonly VrIndividualOption[]): string | null {
  // The older field is read only if the current one gives null, so a current option takes
  // precedence.
  const optionId = cleanNullableString(stored.individualOptionId) ?? cleanNullableString(stored.optionId);
  // Without a list the ID can't be checked and is kept. An empty list is different: it means that
  // the scene has no options, so the result is null.
  return !options || options.some(({ id }) => id === optionId) ? optionId : null;
}

/** Returns the current name of a renamed icon. */
function normalizeLegacyKey(value: unknown, aliases: Readonly<Record<string, string>>): string {
  const name = stringOf(value);
  // Names without an alias are returned unchanged, including unknown ones, which the callers then
  // replace with their default icon.
  return memberOf(aliases, name) ?? name;
}
