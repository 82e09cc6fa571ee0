/** Constants for alternative versions of rooms: option sets for the whole tour and options of single scenes. */
import { deepFreeze } from '../../records/exactRecord.ts';
import { VR_VIEWER_CONTROL_POSITION_BOTTOM_CENTER } from './vrViewerConstants.ts';

export const VR_MAX_GLOBAL_GROUP_SETS = 3;
export const VR_MAX_GLOBAL_TOGGLE_SETS = 1;
export const VR_MAX_GLOBAL_OPTION_SETS = VR_MAX_GLOBAL_GROUP_SETS + VR_MAX_GLOBAL_TOGGLE_SETS;
export const VR_MAX_INDIVIDUAL_OPTIONS = 3;

export const VR_GLOBAL_OPTION_SET_ROLE_GROUP = 'group';
export const VR_GLOBAL_OPTION_SET_ROLE_TOGGLE = 'toggle';
export const VR_GLOBAL_OPTION_SET_ROLES = deepFreeze([
  VR_GLOBAL_OPTION_SET_ROLE_GROUP,
  VR_GLOBAL_OPTION_SET_ROLE_TOGGLE,
] as const);

export const VR_GLOBAL_OPTION_BASE_SET_ID = 'vr_global_set_base';
export const VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY = '디스플레이';
export const VR_GLOBAL_OPTION_PRESET_NAME_EMPTY = '공실';
export const VR_GLOBAL_OPTION_PRESET_NAME_PAID = '유상 옵션';
export const VR_GLOBAL_OPTION_PRESET_NAMES = deepFreeze([
  VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY,
  VR_GLOBAL_OPTION_PRESET_NAME_EMPTY,
  VR_GLOBAL_OPTION_PRESET_NAME_PAID,
] as const);
export const VR_GLOBAL_OPTION_BUTTONS_DEFAULT_POSITION = VR_VIEWER_CONTROL_POSITION_BOTTOM_CENTER;
export const VR_OPTION_SWAP_TRANSITION_MS = 450;

/** Followed by the number of the option. */
export const VR_INDIVIDUAL_OPTION_DEFAULT_NAME_PREFIX = '옵션 ';
export const VR_INDIVIDUAL_HOTSPOT_KIND = 'individual';

// Older tours stored all versions in the scene.
export const VR_LEGACY_SCENE_OPTION_PRESET_LABEL_DEFAULT = '옵션';
export const VR_LEGACY_SCENE_OPTION_PRESET_LABELS = deepFreeze([
  VR_LEGACY_SCENE_OPTION_PRESET_LABEL_DEFAULT,
  ...VR_GLOBAL_OPTION_PRESET_NAMES,
] as const);
