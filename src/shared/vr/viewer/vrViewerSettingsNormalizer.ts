/** Normalizes the viewer settings of a tour and the positions of its overlays. */
import { memberOf } from '../../records/memberOf.ts';
import { VR_GLOBAL_OPTION_BUTTONS_DEFAULT_POSITION } from '../constants/vrOptionConstants.ts';
import * as constants from '../constants/vrViewerConstants.ts';
import type { VrControlPosition, VrOverlayKey, VrOverlayPosition, VrViewerSettings } from '../model.ts';
import { limitText, normalizeStrictBoolean, objectOf, recordByKeys } from '../values.ts';
import { normalizeSteppedNumber, type Scale, scaleRule } from './fieldRules.ts';
import { normalizeVrViewerDesignSettings } from './viewerDesign.ts';

/**
 * Coordinates are rounded to four decimal places, so 0.123456 becomes 0.1235. A value beyond the
 * range moves to its end, for example a y of 7 to 1.
 */
const COORDINATE: Scale = {
  min: constants.VR_VIEWER_OVERLAY_POSITION_COORDINATE_MIN,
  max: constants.VR_VIEWER_OVERLAY_POSITION_COORDINATE_MAX,
  step: 0.0001,
};
/**
 * Frozen because the same object is returned for every overlay without a default position. A
 * caller that changed it would move the others too.
 */
const CENTER: VrOverlayPosition = Object.freeze({ x: 0.5, y: 0.5 });

export const normalizeViewerAutorotateSpeed = scaleRule(
  'VR_VIEWER_AUTOROTATE_SPEED',
  constants.VR_VIEWER_DEFAULT_AUTOROTATE_SPEED,
);

/**
 * The overlay positions and the design receive the whole viewer object, because older tours store
 * the corners and the button style at its top level. These older fields aren't part of the result.
 * Their values are in the current fields afterwards, so the result can be normalized again.
 */
export function normalizeVrViewerSettings(viewerSettings?: unknown): VrViewerSettings {
  const viewer = objectOf(viewerSettings);
  return {
    viewerTitle: titleOf(viewer.viewerTitle),
    startPageEnabled: normalizeStrictBoolean(viewer.startPageEnabled, constants.VR_VIEWER_DEFAULT_START_PAGE),
    mouseViewMode: normalizeViewerMouseViewMode(),
    autorotate: normalizeStrictBoolean(viewer.autorotate, constants.VR_VIEWER_DEFAULT_AUTOROTATE),
    introAnimation: normalizeStrictBoolean(viewer.introAnimation, constants.VR_VIEWER_DEFAULT_INTRO_ANIMATION),
    showViewControls: normalizeStrictBoolean(viewer.showViewControls, constants.VR_VIEWER_DEFAULT_SHOW_VIEW_CONTROLS),
    showFullscreen: normalizeStrictBoolean(viewer.showFullscreen, constants.VR_VIEWER_DEFAULT_SHOW_FULLSCREEN),
    autorotateSpeed: normalizeViewerAutorotateSpeed(viewer.autorotateSpeed),
    overlayPositions: normalizeViewerOverlayPositions(viewer),
    design: normalizeVrViewerDesignSettings(viewer.design, viewer),
    minimapEnabled: normalizeStrictBoolean(viewer.minimapEnabled, constants.VR_VIEWER_DEFAULT_MINIMAP_ENABLED),
  };
}

/** Always returns the default, because the other modes no longer exist. */
export function normalizeViewerMouseViewMode(_mouseViewMode?: unknown): VrViewerSettings['mouseViewMode'] {
  return constants.VR_VIEWER_DEFAULT_MOUSE_VIEW_MODE;
}

/**
 * Returns the entry found in the list, which gives it the exact type without a cast. The caller
 * chooses what an unknown name becomes, and the fallback may have a different type.
 */
export function normalizeViewerControlPosition<Fallback>(
  position: unknown,
  fallback: Fallback,
): VrControlPosition | Fallback {
  return constants.VR_VIEWER_CONTROL_POSITIONS.find((preset) => preset === position) ?? fallback;
}

/** Older tours have a corner instead of a position, and one position for all option buttons. */
export function normalizeViewerOverlayPositions(viewerSettings?: unknown): Record<VrOverlayKey, VrOverlayPosition> {
  const viewer = objectOf(viewerSettings);
  const stored = objectOf(viewer.overlayPositions);
  // The position shared by all option buttons comes from the stored common position, then from the
  // corner, then from the default of the group buttons. A common position with only one coordinate
  // takes the other from the corner or default.
  const optionButtons = normalizeViewerOverlayPosition(
    memberOf(stored, constants.VR_VIEWER_OVERLAY_KEY_GLOBAL_BUTTONS),
    presetPosition(viewer.globalButtonsPosition, VR_GLOBAL_OPTION_BUTTONS_DEFAULT_POSITION) ??
      defaultViewerOverlayPosition(constants.VR_VIEWER_OVERLAY_KEY_GLOBAL_GROUP_BUTTONS),
  );
  // These are the fallbacks for overlays without a position of their own. The option buttons have
  // one in any case, so toggle buttons with nothing stored appear where the group buttons would by
  // default. The entries for the minimap and the view controls are undefined if no corner is
  // stored.
  const older: Partial<Record<VrOverlayKey, VrOverlayPosition>> = {
    [constants.VR_VIEWER_OVERLAY_KEY_GLOBAL_GROUP_BUTTONS]: optionButtons,
    [constants.VR_VIEWER_OVERLAY_KEY_GLOBAL_TOGGLE_BUTTONS]: optionButtons,
    [constants.VR_VIEWER_OVERLAY_KEY_MINIMAP]: presetPosition(
      viewer.minimapPosition,
      constants.VR_VIEWER_DEFAULT_MINIMAP_POSITION,
    ),
    [constants.VR_VIEWER_OVERLAY_KEY_VIEW_CONTROLS]: presetPosition(
      viewer.viewControlsPosition,
      constants.VR_VIEWER_DEFAULT_VIEW_CONTROLS_POSITION,
    ),
  };
  // A position stored for the overlay itself takes precedence. With a stored { x: 0.5 } and the
  // corner 'top-left', x is 0.5 and y is that of the corner.
  return recordByKeys(constants.VR_VIEWER_OVERLAY_POSITION_KEYS, (key) =>
    normalizeViewerOverlayPosition(stored[key], older[key] ?? defaultViewerOverlayPosition(key)),
  );
}

/**
 * Treats x and y separately and returns a new object, so the shared fallback isn't handed out.
 */
export function normalizeViewerOverlayPosition(position: unknown, fallback: VrOverlayPosition): VrOverlayPosition {
  const { x, y } = objectOf(position);
  return { x: normalizeViewerOverlayCoordinate(x, fallback.x), y: normalizeViewerOverlayCoordinate(y, fallback.y) };
}

export function normalizeViewerOverlayCoordinate(value: unknown, fallback: number): number {
  return normalizeSteppedNumber(value, fallback, COORDINATE);
}

/**
 * Accepts any text as a key. One without a default position gives the shared, frozen center, so
 * the result must not be modified.
 */
export function defaultViewerOverlayPosition(overlayKey: string): VrOverlayPosition {
  return memberOf<VrOverlayPosition>(constants.VR_VIEWER_DEFAULT_OVERLAY_POSITIONS, overlayKey) ?? CENTER;
}

/**
 * Distinguishes between no name and an unknown one. Without a name the result is undefined, and
 * the caller goes on to its own default. An unknown name such as 'middle' gives the position of
 * the fallback corner.
 */
function presetPosition(name: unknown, fallback: VrControlPosition): VrOverlayPosition | undefined {
  return name
    ? constants.VR_VIEWER_OVERLAY_PRESET_POSITION_MAP[normalizeViewerControlPosition(name, fallback)]
    : undefined;
}

/** Removes line breaks but doesn't trim the text, because the user may still be typing. */
function titleOf(value: unknown): string {
  // Each control character becomes one space, so the words on both sides of a line break stay
  // apart. Values that aren't text give an empty title.
  const line = typeof value === 'string' ? value.replace(/[\u0000-\u001f\u007f]/g, ' ') : '';
  return limitText(line, constants.VR_VIEWER_TITLE_MAX_LENGTH);
}
