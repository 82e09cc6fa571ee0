/**
 * Normalizes the design of each part of the viewer. In expressions such as `own.a ?? older.b`, the second one is the
 * name of the field in older tours. If the current field is set but invalid, the default is used and not the older
 * field.
 */
import * as constants from '../constants/vrViewerConstants.ts';
import type {
  VrButtonDesign,
  VrControlsDesign,
  VrMenuDesign,
  VrMinimapDesign,
  VrNoticeDesign,
  VrViewerDesign,
} from '../model.ts';
import { normalizeStrictBoolean, objectOf } from '../values.ts';
import { choiceRule, colorRule, scaleRule } from './fieldRules.ts';
import { normalizeVrHotspotsDesignSettings } from './hotspotDesign.ts';

/**
 * The rules are functions that are built once, when the module is loaded, from the permitted
 * values and a default. They are exported so that a single field can be normalized in the same way
 * as the whole design.
 */
export const normalizeViewerFontFamily = choiceRule(
  constants.VR_VIEWER_FONT_FAMILIES,
  constants.VR_VIEWER_DEFAULT_FONT_FAMILY,
);
export const normalizeViewerGlobalButtonsStyle = choiceRule(
  constants.VR_VIEWER_GLOBAL_BUTTONS_STYLES,
  constants.VR_VIEWER_DEFAULT_GLOBAL_BUTTONS_STYLE,
);
export const normalizeViewerMenuLayout = choiceRule(
  constants.VR_VIEWER_MENU_LAYOUTS,
  constants.VR_VIEWER_DEFAULT_MENU_LAYOUT,
);
export const normalizeViewerMenuAlign = choiceRule(
  constants.VR_VIEWER_MENU_ALIGNS,
  constants.VR_VIEWER_DEFAULT_MENU_ALIGN,
);

/**
 * Only this scale is given named sizes, because a button scale can be stored as a name: 'lg'
 * becomes 1.2. The result is a number in either case.
 */
export const normalizeViewerButtonScale = scaleRule(
  'VR_VIEWER_BUTTON_SCALE',
  constants.VR_VIEWER_DEFAULT_BUTTON_SCALE,
  constants.VR_VIEWER_BUTTON_SCALE_MULTIPLIERS,
);
/**
 * Used for the text of the option buttons and also for that of the menu, so a change to its
 * default or range affects both.
 */
export const normalizeViewerTextScale = scaleRule('VR_VIEWER_TEXT_SCALE', constants.VR_VIEWER_DEFAULT_TEXT_SCALE);
export const normalizeViewerControlsIconScale = scaleRule(
  'VR_VIEWER_CONTROLS_ICON_SCALE',
  constants.VR_VIEWER_DEFAULT_CONTROLS_ICON_SCALE,
);
export const normalizeViewerMinimapTitleScale = scaleRule(
  'VR_VIEWER_MINIMAP_TITLE_SCALE',
  constants.VR_VIEWER_DEFAULT_MINIMAP_TITLE_SCALE,
);
/** The former name of the title's scale. */
export const normalizeViewerMinimapContentScale = normalizeViewerMinimapTitleScale;
export const normalizeViewerMinimapMapScale = scaleRule(
  'VR_VIEWER_MINIMAP_MAP_SCALE',
  constants.VR_VIEWER_DEFAULT_MINIMAP_MAP_SCALE,
);
export const normalizeViewerMinimapPointerScale = scaleRule(
  'VR_VIEWER_MINIMAP_POINTER_SCALE',
  constants.VR_VIEWER_DEFAULT_MINIMAP_POINTER_SCALE,
);
export const normalizeViewerNoticeScale = scaleRule('VR_VIEWER_NOTICE_SCALE', constants.VR_VIEWER_DEFAULT_NOTICE_SCALE);
export const normalizeViewerMenuScale = scaleRule('VR_VIEWER_MENU_SCALE', constants.VR_VIEWER_DEFAULT_MENU_SCALE);

/**
 * A color rule differs from the others only in its default, which replaces values that aren't
 * valid colors.
 */
export const normalizeViewerDefaultColor = colorRule(constants.VR_VIEWER_DEFAULT_COLOR);
export const normalizeViewerControlsIconColor = colorRule(constants.VR_VIEWER_DEFAULT_CONTROLS_ICON_COLOR);
export const normalizeViewerMinimapBgColor = colorRule(constants.VR_VIEWER_DEFAULT_MINIMAP_BG_COLOR);
export const normalizeViewerMinimapBaseColor = colorRule(constants.VR_VIEWER_DEFAULT_MINIMAP_BASE_COLOR);
export const normalizeViewerMinimapPointColor = colorRule(constants.VR_VIEWER_DEFAULT_MINIMAP_POINT_COLOR);
export const normalizeViewerNoticeBgColor = colorRule(constants.VR_VIEWER_DEFAULT_NOTICE_BG_COLOR);
export const normalizeViewerNoticeTextColor = colorRule(constants.VR_VIEWER_DEFAULT_NOTICE_TEXT_COLOR);
export const normalizeViewerMenuBgColor = colorRule(constants.VR_VIEWER_DEFAULT_MENU_BG_COLOR);
export const normalizeViewerMenuPanelColor = colorRule(constants.VR_VIEWER_DEFAULT_MENU_PANEL_COLOR);
export const normalizeViewerMenuTextColor = colorRule(constants.VR_VIEWER_DEFAULT_MENU_TEXT_COLOR);

/**
 * The two groups of option buttons are normalized by the same function and differ only in these
 * default colors. This pair is also the default of that function's last parameter.
 */
const GROUP_BUTTON_COLORS = {
  bgColor: constants.VR_VIEWER_DEFAULT_GROUP_BUTTON_BG_COLOR,
  textColor: constants.VR_VIEWER_DEFAULT_GROUP_BUTTON_TEXT_COLOR,
};
const TOGGLE_BUTTON_COLORS = {
  bgColor: constants.VR_VIEWER_DEFAULT_TOGGLE_BUTTON_BG_COLOR,
  textColor: constants.VR_VIEWER_DEFAULT_TOGGLE_BUTTON_TEXT_COLOR,
};

/**
 * Builds the design from a fixed set of parts, so unknown fields are dropped, and so are the older
 * ones after their values have moved to the current fields. Without arguments, the result consists
 * of defaults. The second argument is the object with the viewer settings, not the design.
 */
export function normalizeVrViewerDesignSettings(
  designSettings?: unknown,
  legacyViewerSettings?: unknown,
): VrViewerDesign {
  const design = objectOf(designSettings);
  // Older tours keep most button fields directly in the design, but the style in the viewer
  // settings. Both are merged here so that the button function needs only one older source. The
  // style comes last in the literal and therefore replaces a field of that name in the design,
  // even with undefined.
  const olderButtons = { ...design, globalButtonsStyle: objectOf(legacyViewerSettings).globalButtonsStyle };
  return {
    fontFamily: normalizeViewerFontFamily(design.fontFamily),
    controls: normalizeViewerControlsDesignSettings(design.controls, design),
    minimap: normalizeViewerMinimapDesignSettings(design.minimap),
    notice: normalizeViewerNoticeDesignSettings(design.notice),
    groupButtons: normalizeViewerButtonDesignSettings(design.groupButtons, olderButtons, GROUP_BUTTON_COLORS),
    toggleButtons: normalizeViewerButtonDesignSettings(design.toggleButtons, olderButtons, TOGGLE_BUTTON_COLORS),
    menu: normalizeViewerMenuDesignSettings(design.menu),
    hotspots: normalizeVrHotspotsDesignSettings(design.hotspots),
  };
}

/**
 * The second argument is the whole design, because the older fields aren't inside `controls`. With
 * `??`, only null and undefined lead to the older field: a stored icon scale of 0 is still the
 * tour's own value and goes to the scale rule.
 */
export function normalizeViewerControlsDesignSettings(
  controlsSettings?: unknown,
  legacyDesignSettings?: unknown,
): VrControlsDesign {
  const own = objectOf(controlsSettings);
  const older = objectOf(legacyDesignSettings);
  // The older `buttonScale` is also read for both groups of option buttons. One stored value can
  // therefore set three scales, until each part has its own.
  return {
    iconScale: normalizeViewerControlsIconScale(own.iconScale ?? older.controlsIconScale),
    iconColor: normalizeViewerControlsIconColor(own.iconColor ?? older.controlsIconColor),
    buttonScale: normalizeViewerButtonScale(own.buttonScale ?? older.buttonScale),
  };
}

/**
 * The former field `contentScale` is in the same object as the current one, so no older source has
 * to be passed. With { contentScale: 2 }, the title scale becomes 2. If both fields are set,
 * `titleScale` wins.
 */
export function normalizeViewerMinimapDesignSettings(minimapSettings?: unknown): VrMinimapDesign {
  const own = objectOf(minimapSettings);
  return {
    titleScale: normalizeViewerMinimapTitleScale(own.titleScale ?? own.contentScale),
    mapScale: normalizeViewerMinimapMapScale(own.mapScale),
    bgColor: normalizeViewerMinimapBgColor(own.bgColor),
    baseColor: normalizeViewerMinimapBaseColor(own.baseColor),
    pointColor: normalizeViewerMinimapPointColor(own.pointColor),
    pointerScale: normalizeViewerMinimapPointerScale(own.pointerScale),
  };
}

/**
 * Has no older field names to consider. Each field is checked separately, so an invalid color
 * doesn't affect the scale or the other color.
 */
export function normalizeViewerNoticeDesignSettings(noticeSettings?: unknown): VrNoticeDesign {
  const own = objectOf(noticeSettings);
  return {
    bgColor: normalizeViewerNoticeBgColor(own.bgColor),
    textColor: normalizeViewerNoticeTextColor(own.textColor),
    scale: normalizeViewerNoticeScale(own.scale),
  };
}

/**
 * Handles the buttons of one group. The caller selects the group through `defaults`, and only the
 * two colors depend on it.
 */
export function normalizeViewerButtonDesignSettings(
  buttonSettings?: unknown,
  legacyDesignSettings?: unknown,
  defaults: Pick<VrButtonDesign, 'bgColor' | 'textColor'> = GROUP_BUTTON_COLORS,
): VrButtonDesign {
  const own = objectOf(buttonSettings);
  const older = objectOf(legacyDesignSettings);
  // The style uses `||` and not `??`, so an empty text also leads to the next source: first the
  // group's own style, then `buttonStyle`, then the style from the viewer settings. An unknown but
  // non-empty style ends the search and gives the default.
  return {
    style: normalizeViewerGlobalButtonsStyle(own.style || older.buttonStyle || older.globalButtonsStyle),
    buttonScale: normalizeViewerButtonScale(own.buttonScale ?? older.buttonScale),
    textScale: normalizeViewerTextScale(own.textScale),
    bgColor: colorRule(defaults.bgColor)(own.bgColor ?? older.pointColor),
    textColor: colorRule(defaults.textColor)(own.textColor),
  };
}

/**
 * The color of the menu bar was formerly stored as `bgColor`, which is read only if `barBgColor`
 * is null or undefined. For the dividers, only a real boolean counts, and anything else gives the
 * default.
 */
export function normalizeViewerMenuDesignSettings(menuSettings?: unknown): VrMenuDesign {
  const own = objectOf(menuSettings);
  return {
    layout: normalizeViewerMenuLayout(own.layout),
    align: normalizeViewerMenuAlign(own.align),
    scale: normalizeViewerMenuScale(own.scale),
    textScale: normalizeViewerTextScale(own.textScale),
    barBgColor: normalizeViewerMenuBgColor(own.barBgColor ?? own.bgColor),
    panelColor: normalizeViewerMenuPanelColor(own.panelColor),
    textColor: normalizeViewerMenuTextColor(own.textColor),
    showDividers: normalizeStrictBoolean(own.showDividers, constants.VR_VIEWER_DEFAULT_MENU_SHOW_DIVIDERS),
  };
}
