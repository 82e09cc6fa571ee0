/** The icons and media types of hotspots. */
import { deepFreeze } from '../../records/exactRecord.ts';

/**
 * In degrees; eight steps make a full turn.
 */
export const VR_ROTATION_STEP_DEG = 45;

/**
 * Tours refer to icons by these strings. If one is renamed, the old name needs an entry in the
 * alias table below, or older tours can't be matched to an icon.
 */
export const VR_LINK_HOTSPOT_ICON_ARROW = 'arrow';
export const VR_LINK_HOTSPOT_ICON_RING = 'ring';
export const VR_LINK_HOTSPOT_ICON_DOOR = 'door';
export const VR_LINK_HOTSPOT_ICON_FLOOR_ARROW = 'floor-arrow';
/**
 * `as const` keeps the exact strings in the type, so a union of the icon names can be derived from
 * the list. A new icon must be added here as well as declared above.
 */
export const VR_LINK_HOTSPOT_ICONS = deepFreeze([
  VR_LINK_HOTSPOT_ICON_ARROW,
  VR_LINK_HOTSPOT_ICON_RING,
  VR_LINK_HOTSPOT_ICON_DOOR,
  VR_LINK_HOTSPOT_ICON_FLOOR_ARROW,
] as const);
/** These icons lie flat on the floor, so a thumbnail above them would seem to float. */
export const VR_LINK_HOTSPOT_THUMBNAIL_DISABLED_ICONS = deepFreeze([VR_LINK_HOTSPOT_ICON_FLOOR_ARROW] as const);
export const VR_LINK_HOTSPOT_DEFAULT_PHOTO_PREVIEW = true;

export const VR_INFO_HOTSPOT_ICON_INFO = 'info';
export const VR_INFO_HOTSPOT_ICON_HELP = 'help';
export const VR_INFO_HOTSPOT_ICON_PIN = 'pin';
export const VR_INFO_HOTSPOT_ICON_STYLES = deepFreeze([
  VR_INFO_HOTSPOT_ICON_INFO,
  VR_INFO_HOTSPOT_ICON_HELP,
  VR_INFO_HOTSPOT_ICON_PIN,
] as const);
export const VR_INFO_HOTSPOT_MEDIA_TYPE_TEXT = 'text';
export const VR_INFO_HOTSPOT_MEDIA_TYPE_IMAGE = 'image';
export const VR_INFO_HOTSPOT_MEDIA_TYPE_VIDEO = 'video';
/**
 * Text is a media type of its own, so a hotspot without an image or video still has a valid one.
 */
export const VR_INFO_HOTSPOT_MEDIA_TYPES = deepFreeze([
  VR_INFO_HOTSPOT_MEDIA_TYPE_TEXT,
  VR_INFO_HOTSPOT_MEDIA_TYPE_IMAGE,
  VR_INFO_HOTSPOT_MEDIA_TYPE_VIDEO,
] as const);

export const VR_INDIVIDUAL_HOTSPOT_ICON_SWAP = 'swap';
export const VR_INDIVIDUAL_HOTSPOT_ICON_LAYERS = 'layers';
export const VR_INDIVIDUAL_HOTSPOT_ICON_STAR = 'star';
export const VR_INDIVIDUAL_HOTSPOT_ICON_STYLES = deepFreeze([
  VR_INDIVIDUAL_HOTSPOT_ICON_SWAP,
  VR_INDIVIDUAL_HOTSPOT_ICON_LAYERS,
  VR_INDIVIDUAL_HOTSPOT_ICON_STAR,
] as const);

// Icon names in older tours.
export const VR_LINK_HOTSPOT_LEGACY_ICON_ALIASES = deepFreeze({
  chevron: VR_LINK_HOTSPOT_ICON_ARROW,
  circle: VR_LINK_HOTSPOT_ICON_RING,
  floor: VR_LINK_HOTSPOT_ICON_FLOOR_ARROW,
  floorArrow: VR_LINK_HOTSPOT_ICON_FLOOR_ARROW,
});
/**
 * Maps old names to current ones: 'question' leads to 'help' and 'marker' to 'pin'. Current names
 * aren't keys here, so a lookup of 'pin' finds nothing and the caller has to keep the name it had.
 */
export const VR_INFO_HOTSPOT_LEGACY_ICON_ALIASES = deepFreeze({
  question: VR_INFO_HOTSPOT_ICON_HELP,
  marker: VR_INFO_HOTSPOT_ICON_PIN,
});
/**
 * Kept apart from the other alias tables because each kind of hotspot has its own set of icons.
 */
export const VR_INDIVIDUAL_HOTSPOT_LEGACY_ICON_ALIASES = deepFreeze({
  option: VR_INDIVIDUAL_HOTSPOT_ICON_SWAP,
  layer: VR_INDIVIDUAL_HOTSPOT_ICON_LAYERS,
});
