/** The options, ranges and defaults of the viewer settings. */
import { deepFreeze } from '../../records/exactRecord.ts';

// Switches
export const VR_VIEWER_DEFAULT_START_PAGE = true;
/**
 * Of the switches in this group, autorotate alone starts turned off. Its speed still has a default
 * below, so a tour that turns it on has a valid speed at once.
 */
export const VR_VIEWER_DEFAULT_AUTOROTATE = false;
export const VR_VIEWER_DEFAULT_INTRO_ANIMATION = true;
export const VR_VIEWER_DEFAULT_SHOW_VIEW_CONTROLS = true;
export const VR_VIEWER_DEFAULT_SHOW_FULLSCREEN = true;
export const VR_VIEWER_DEFAULT_MINIMAP_ENABLED = true;

/**
 * Separate from VR_PROJECT_FORM_TITLE_MAX_LENGTH, which is 60: a title of length 70 is within this
 * limit but too long for the lead form.
 */
export const VR_VIEWER_TITLE_MAX_LENGTH = 80;

export const VR_VIEWER_MOUSE_MODE_DRAG = 'drag';
/**
 * `as const` keeps the literal type 'drag' instead of string, so a type of the permitted modes can
 * be derived from the list. A new mode has to be added here as well as above.
 */
export const VR_VIEWER_MOUSE_MODES = deepFreeze([VR_VIEWER_MOUSE_MODE_DRAG] as const);
export const VR_VIEWER_DEFAULT_MOUSE_VIEW_MODE = VR_VIEWER_MOUSE_MODE_DRAG;

// Motion. The speed is in radians per second; with the default, a full rotation takes two minutes.
export const VR_VIEWER_DEFAULT_AUTOROTATE_SPEED = 0.05;
/**
 * At this minimum a full turn takes 2π / 0.01, about 628 seconds. At the maximum of 0.3 it takes
 * about 21 seconds.
 */
export const VR_VIEWER_AUTOROTATE_SPEED_MIN = 0.01;
export const VR_VIEWER_AUTOROTATE_SPEED_MAX = 0.3;
/**
 * The default lies on a step: 0.01 + 4 × 0.01 = 0.05.
 */
export const VR_VIEWER_AUTOROTATE_SPEED_STEP = 0.01;
export const VR_VIEWER_INTRO_ANIMATION_DURATION_MS = 2200;
/**
 * About 29 degrees. The yaw offset below is about -69 degrees; its sign gives the direction, so it
 * must be kept when the amount is changed.
 */
export const VR_VIEWER_INTRO_ANIMATION_START_PITCH_RADIANS = 0.5;
export const VR_VIEWER_INTRO_ANIMATION_YAW_OFFSET_RADIANS = -1.2;
export const VR_VIEWER_SCENE_TRANSITION_FADE_MS = 400;
export const VR_VIEWER_SCENE_TRANSITION_ZOOM_FACTOR = 0.75;
/**
 * Zooming out and settling add up to 560 ms, which is longer than the fade of 400 ms. The three
 * durations are independent constants, so changing one doesn't adjust the others.
 */
export const VR_VIEWER_SCENE_TRANSITION_ZOOM_OUT_MS = 320;
export const VR_VIEWER_SCENE_TRANSITION_SETTLE_MS = 240;
export const VR_VIEWER_MAX_FOV_RADIANS = 1.919862; // 110 degrees. With a wider field of view, straight walls look bent.

// Positions of overlays, as fractions of the view's width and height.
export const VR_VIEWER_CONTROL_POSITION_TOP_LEFT = 'top-left';
export const VR_VIEWER_CONTROL_POSITION_TOP_RIGHT = 'top-right';
export const VR_VIEWER_CONTROL_POSITION_BOTTOM_LEFT = 'bottom-left';
export const VR_VIEWER_CONTROL_POSITION_BOTTOM_RIGHT = 'bottom-right';
/**
 * vrOptionConstants.ts reads this value while it loads. An import in the opposite direction would
 * create a cycle, in which a constant can be read before it is initialized, and that throws.
 */
export const VR_VIEWER_CONTROL_POSITION_BOTTOM_CENTER = 'bottom-center';
export const VR_VIEWER_CONTROL_POSITIONS = deepFreeze([
  VR_VIEWER_CONTROL_POSITION_TOP_LEFT,
  VR_VIEWER_CONTROL_POSITION_TOP_RIGHT,
  VR_VIEWER_CONTROL_POSITION_BOTTOM_LEFT,
  VR_VIEWER_CONTROL_POSITION_BOTTOM_RIGHT,
  VR_VIEWER_CONTROL_POSITION_BOTTOM_CENTER,
] as const);
/**
 * Corresponds to the coordinates of the view controls in VR_VIEWER_DEFAULT_OVERLAY_POSITIONS, x
 * 0.02 and y 0.97. They are written out there, so a change here must be repeated by hand.
 */
export const VR_VIEWER_DEFAULT_VIEW_CONTROLS_POSITION = VR_VIEWER_CONTROL_POSITION_BOTTOM_LEFT;
/**
 * Likewise tied to the minimap's default coordinates below, x 0.98 and y 0.03.
 */
export const VR_VIEWER_DEFAULT_MINIMAP_POSITION = VR_VIEWER_CONTROL_POSITION_TOP_RIGHT;

/**
 * 0 is the left or top edge and 1 the right or bottom edge, as the presets below show: y grows
 * downwards.
 */
export const VR_VIEWER_OVERLAY_POSITION_COORDINATE_MIN = 0;
export const VR_VIEWER_OVERLAY_POSITION_COORDINATE_MAX = 1;
/**
 * Translates each named position into coordinates. The corners keep a margin of 2 percent of the
 * width and 3 percent of the height: in a view of 1000 × 800 pixels, "top-left" is the point (20,
 * 24) and "bottom-right" is (980, 776). The computed keys keep the map in step with the names, but
 * a new position needs its own entry.
 */
export const VR_VIEWER_OVERLAY_PRESET_POSITION_MAP = deepFreeze({
  [VR_VIEWER_CONTROL_POSITION_TOP_LEFT]: { x: 0.02, y: 0.03 },
  [VR_VIEWER_CONTROL_POSITION_TOP_RIGHT]: { x: 0.98, y: 0.03 },
  [VR_VIEWER_CONTROL_POSITION_BOTTOM_LEFT]: { x: 0.02, y: 0.97 },
  [VR_VIEWER_CONTROL_POSITION_BOTTOM_RIGHT]: { x: 0.98, y: 0.97 },
  [VR_VIEWER_CONTROL_POSITION_BOTTOM_CENTER]: { x: 0.5, y: 0.97 },
});

/** Older tours stored one position for all option buttons. */
export const VR_VIEWER_OVERLAY_KEY_GLOBAL_BUTTONS = 'globalButtons';
/**
 * Groups and toggles have a key each, so their buttons can be placed independently. One old
 * position under 'globalButtons' therefore corresponds to two keys here.
 */
export const VR_VIEWER_OVERLAY_KEY_GLOBAL_GROUP_BUTTONS = 'globalGroupButtons';
export const VR_VIEWER_OVERLAY_KEY_GLOBAL_TOGGLE_BUTTONS = 'globalToggleButtons';
export const VR_VIEWER_OVERLAY_KEY_MINIMAP = 'minimap';
export const VR_VIEWER_OVERLAY_KEY_VIEW_CONTROLS = 'viewControls';
export const VR_VIEWER_OVERLAY_KEY_NOTICE = 'notice';
export const VR_VIEWER_OVERLAY_KEY_MENU = 'menu';
export const VR_VIEWER_OVERLAY_KEY_LEAD_FAB = 'leadFab';
/**
 * The key 'globalButtons' of older tours is left out on purpose of the current format: code that
 * goes through this list doesn't meet it and has to read it separately.
 */
export const VR_VIEWER_OVERLAY_POSITION_KEYS = deepFreeze([
  VR_VIEWER_OVERLAY_KEY_GLOBAL_GROUP_BUTTONS,
  VR_VIEWER_OVERLAY_KEY_GLOBAL_TOGGLE_BUTTONS,
  VR_VIEWER_OVERLAY_KEY_MINIMAP,
  VR_VIEWER_OVERLAY_KEY_VIEW_CONTROLS,
  VR_VIEWER_OVERLAY_KEY_NOTICE,
  VR_VIEWER_OVERLAY_KEY_MENU,
  VR_VIEWER_OVERLAY_KEY_LEAD_FAB,
] as const);
/**
 * Has one entry for each key in the list above, so a new key needs a default here too. Most values
 * repeat a preset: both kinds of option buttons start at bottom center, the menu at top left and
 * the lead button at bottom right. The notice is the exception, with y 0.12, which no preset
 * contains.
 */
export const VR_VIEWER_DEFAULT_OVERLAY_POSITIONS = deepFreeze({
  [VR_VIEWER_OVERLAY_KEY_GLOBAL_GROUP_BUTTONS]: { x: 0.5, y: 0.97 },
  [VR_VIEWER_OVERLAY_KEY_GLOBAL_TOGGLE_BUTTONS]: { x: 0.5, y: 0.97 },
  [VR_VIEWER_OVERLAY_KEY_MINIMAP]: { x: 0.98, y: 0.03 },
  [VR_VIEWER_OVERLAY_KEY_VIEW_CONTROLS]: { x: 0.02, y: 0.97 },
  [VR_VIEWER_OVERLAY_KEY_NOTICE]: { x: 0.5, y: 0.12 },
  [VR_VIEWER_OVERLAY_KEY_MENU]: { x: 0.02, y: 0.03 },
  [VR_VIEWER_OVERLAY_KEY_LEAD_FAB]: { x: 0.98, y: 0.97 },
});

// Fonts
export const VR_VIEWER_FONT_FAMILY_PRETENDARD = 'pretendard';
export const VR_VIEWER_FONT_FAMILY_SYSTEM = 'system';
/**
 * The stacks of 'serif' and 'nanum-myeongjo' leave out "Pretendard Variable", because it has no
 * serifs. They fall back to Batang and then to the browser's own serif font.
 */
export const VR_VIEWER_FONT_FAMILY_SERIF = 'serif';
export const VR_VIEWER_FONT_FAMILY_NOTO_SANS_KR = 'noto-sans-kr';
export const VR_VIEWER_FONT_FAMILY_NANUM_GOTHIC = 'nanum-gothic';
export const VR_VIEWER_FONT_FAMILY_NANUM_MYEONGJO = 'nanum-myeongjo';
export const VR_VIEWER_FONT_FAMILY_GOWUN_DODUM = 'gowun-dodum';
export const VR_VIEWER_FONT_FAMILY_IBM_PLEX_SANS_KR = 'ibm-plex-sans-kr';
/**
 * `stack` is the list of CSS fonts. If the visitor doesn't have a font, the next one is used. Every tour contains
 * "Pretendard Variable", the others depend on the visitor's computer.
 */
export const VR_VIEWER_FONT_FAMILY_PRESETS = deepFreeze([
  { key: VR_VIEWER_FONT_FAMILY_PRETENDARD, stack: '"Pretendard Variable", Pretendard, system-ui, sans-serif' },
  { key: VR_VIEWER_FONT_FAMILY_SYSTEM, stack: 'system-ui, sans-serif' },
  { key: VR_VIEWER_FONT_FAMILY_SERIF, stack: '"Noto Serif KR", "Nanum Myeongjo", Batang, serif' },
  { key: VR_VIEWER_FONT_FAMILY_NOTO_SANS_KR, stack: '"Noto Sans KR", "Pretendard Variable", system-ui, sans-serif' },
  { key: VR_VIEWER_FONT_FAMILY_NANUM_GOTHIC, stack: '"Nanum Gothic", "Pretendard Variable", system-ui, sans-serif' },
  { key: VR_VIEWER_FONT_FAMILY_NANUM_MYEONGJO, stack: '"Nanum Myeongjo", Batang, serif' },
  { key: VR_VIEWER_FONT_FAMILY_GOWUN_DODUM, stack: '"Gowun Dodum", "Pretendard Variable", system-ui, sans-serif' },
  {
    key: VR_VIEWER_FONT_FAMILY_IBM_PLEX_SANS_KR,
    stack: '"IBM Plex Sans KR", "Pretendard Variable", system-ui, sans-serif',
  },
] as const);
/**
 * Derived from the presets, so a font that is added there is accepted here as well, in the same
 * order. The two can't drift apart.
 */
export const VR_VIEWER_FONT_FAMILIES = deepFreeze(VR_VIEWER_FONT_FAMILY_PRESETS.map(({ key }) => key));
export const VR_VIEWER_DEFAULT_FONT_FAMILY = VR_VIEWER_FONT_FAMILY_PRETENDARD;

// Buttons and menu
export const VR_VIEWER_GLOBAL_BUTTONS_STYLE_PILL = 'pill';
export const VR_VIEWER_GLOBAL_BUTTONS_STYLE_BOXED = 'boxed';
export const VR_VIEWER_GLOBAL_BUTTONS_STYLE_TEXT = 'text';
/**
 * A new style must be added to this list too, since declaring its constant alone doesn't make it
 * part of the list.
 */
export const VR_VIEWER_GLOBAL_BUTTONS_STYLES = deepFreeze([
  VR_VIEWER_GLOBAL_BUTTONS_STYLE_PILL,
  VR_VIEWER_GLOBAL_BUTTONS_STYLE_BOXED,
  VR_VIEWER_GLOBAL_BUTTONS_STYLE_TEXT,
] as const);
export const VR_VIEWER_DEFAULT_GLOBAL_BUTTONS_STYLE = VR_VIEWER_GLOBAL_BUTTONS_STYLE_PILL;

export const VR_VIEWER_MENU_LAYOUT_DROPDOWN = 'dropdown';
export const VR_VIEWER_MENU_LAYOUT_INLINE = 'inline';
export const VR_VIEWER_MENU_LAYOUT_THUMBNAIL = 'thumbnail';
/**
 * The literal types survive through `as const`, so a switch over the layouts can be checked for
 * completeness by the compiler.
 */
export const VR_VIEWER_MENU_LAYOUTS = deepFreeze([
  VR_VIEWER_MENU_LAYOUT_DROPDOWN,
  VR_VIEWER_MENU_LAYOUT_INLINE,
  VR_VIEWER_MENU_LAYOUT_THUMBNAIL,
] as const);
/**
 * Must be a member of the list above. Referring to the constant instead of repeating the string
 * lets the compiler catch a removed layout.
 */
export const VR_VIEWER_DEFAULT_MENU_LAYOUT = VR_VIEWER_MENU_LAYOUT_DROPDOWN;
export const VR_VIEWER_MENU_ALIGN_LEFT = 'left';
export const VR_VIEWER_MENU_ALIGN_CENTER = 'center';
export const VR_VIEWER_MENU_ALIGN_RIGHT = 'right';
export const VR_VIEWER_MENU_ALIGNS = deepFreeze([
  VR_VIEWER_MENU_ALIGN_LEFT,
  VR_VIEWER_MENU_ALIGN_CENTER,
  VR_VIEWER_MENU_ALIGN_RIGHT,
] as const);
export const VR_VIEWER_DEFAULT_MENU_ALIGN = VR_VIEWER_MENU_ALIGN_LEFT;
export const VR_VIEWER_DEFAULT_MENU_SHOW_DIVIDERS = false;
/**
 * A fraction, so 0.08 means 8 percent. The entries of the menu use the slightly weaker 6 percent
 * below.
 */
export const VR_VIEWER_MENU_HOVER_DARKEN_RATIO = 0.08;
export const VR_VIEWER_MENU_ITEM_HOVER_DARKEN_RATIO = 0.06;
/**
 * A factor and not a size: with a base size of 16 pixels, the title would have 18.4 pixels.
 */
export const VR_VIEWER_MENU_TITLE_SCALE_MULTIPLIER = 1.15;
export const VR_VIEWER_MENU_HOVER_CLOSE_DELAY_MS = 240;

// Scales, relative to the default size. Older tours use names for some of them.
export const VR_VIEWER_BUTTON_SCALE_SM = 'sm';
export const VR_VIEWER_BUTTON_SCALE_MD = 'md';
export const VR_VIEWER_BUTTON_SCALE_LG = 'lg';
/**
 * These names and the numeric scales further down describe the same setting in two forms. The
 * multipliers below connect them.
 */
export const VR_VIEWER_BUTTON_SCALES = deepFreeze([
  VR_VIEWER_BUTTON_SCALE_SM,
  VR_VIEWER_BUTTON_SCALE_MD,
  VR_VIEWER_BUTTON_SCALE_LG,
] as const);
/**
 * Each result is a valid numeric scale: it lies between 0.6 and 2 and on a step of 0.05. For
 * example, "sm" gives 0.85 = 0.6 + 5 × 0.05. "md" must stay 1 to match the numeric default.
 */
export const VR_VIEWER_BUTTON_SCALE_MULTIPLIERS = deepFreeze({
  [VR_VIEWER_BUTTON_SCALE_SM]: 0.85,
  [VR_VIEWER_BUTTON_SCALE_MD]: 1,
  [VR_VIEWER_BUTTON_SCALE_LG]: 1.2,
});
/**
 * The strings are the same as for buttons, but the sizes differ: "lg" is 1.4 for hotspot icons and
 * 1.2 for buttons. The two tables can't be exchanged.
 */
export const VR_HOTSPOT_ICON_SCALE_SM = 'sm';
export const VR_HOTSPOT_ICON_SCALE_MD = 'md';
export const VR_HOTSPOT_ICON_SCALE_LG = 'lg';
export const VR_HOTSPOT_ICON_SCALES = deepFreeze([
  VR_HOTSPOT_ICON_SCALE_SM,
  VR_HOTSPOT_ICON_SCALE_MD,
  VR_HOTSPOT_ICON_SCALE_LG,
] as const);
/**
 * These values also fit the numeric range of the icons, which is 0.4 to 3: "sm" is 0.4 + 7 × 0.05
 * = 0.75.
 */
export const VR_HOTSPOT_ICON_SCALE_MULTIPLIERS = deepFreeze({
  [VR_HOTSPOT_ICON_SCALE_SM]: 0.75,
  [VR_HOTSPOT_ICON_SCALE_MD]: 1,
  [VR_HOTSPOT_ICON_SCALE_LG]: 1.4,
});

/**
 * In this and the following groups, the default of 1 lies inside the range and on a step. Here it
 * is 0.6 + 8 × 0.05. If a minimum or step is changed, this should still hold, or a slider that
 * counts from the minimum can't return to the default.
 */
export const VR_VIEWER_DEFAULT_BUTTON_SCALE = 1;
export const VR_VIEWER_BUTTON_SCALE_MIN = 0.6;
export const VR_VIEWER_BUTTON_SCALE_MAX = 2;
/**
 * 0.05 has no exact binary form, so adding it repeatedly can end slightly beside the expected
 * number. An exact comparison of such a sum with 1 or 2 may fail.
 */
export const VR_VIEWER_BUTTON_SCALE_STEP = 0.05;
export const VR_VIEWER_DEFAULT_CONTROLS_ICON_SCALE = 1;
export const VR_VIEWER_CONTROLS_ICON_SCALE_MIN = 0.6;
export const VR_VIEWER_CONTROLS_ICON_SCALE_MAX = 2;
export const VR_VIEWER_CONTROLS_ICON_SCALE_STEP = 0.05;
export const VR_VIEWER_DEFAULT_MINIMAP_TITLE_SCALE = 1;
export const VR_VIEWER_MINIMAP_TITLE_SCALE_MIN = 0.6;
export const VR_VIEWER_MINIMAP_TITLE_SCALE_MAX = 2;
export const VR_VIEWER_MINIMAP_TITLE_SCALE_STEP = 0.05;
/**
 * The map and its pointer have a wider range than the minimap's title: 0.5 to 3 in 50 steps,
 * instead of 0.6 to 2 in 28.
 */
export const VR_VIEWER_DEFAULT_MINIMAP_MAP_SCALE = 1;
export const VR_VIEWER_MINIMAP_MAP_SCALE_MIN = 0.5;
export const VR_VIEWER_MINIMAP_MAP_SCALE_MAX = 3;
export const VR_VIEWER_MINIMAP_MAP_SCALE_STEP = 0.05;
export const VR_VIEWER_DEFAULT_MINIMAP_POINTER_SCALE = 1;
export const VR_VIEWER_MINIMAP_POINTER_SCALE_MIN = 0.5;
export const VR_VIEWER_MINIMAP_POINTER_SCALE_MAX = 3;
export const VR_VIEWER_MINIMAP_POINTER_SCALE_STEP = 0.05;
export const VR_VIEWER_DEFAULT_TEXT_SCALE = 1;
export const VR_VIEWER_TEXT_SCALE_MIN = 0.6;
export const VR_VIEWER_TEXT_SCALE_MAX = 2;
export const VR_VIEWER_TEXT_SCALE_STEP = 0.05;
export const VR_VIEWER_DEFAULT_MENU_SCALE = 1;
export const VR_VIEWER_MENU_SCALE_MIN = 0.6;
export const VR_VIEWER_MENU_SCALE_MAX = 2;
export const VR_VIEWER_MENU_SCALE_STEP = 0.05;
export const VR_VIEWER_DEFAULT_NOTICE_SCALE = 1;
export const VR_VIEWER_NOTICE_SCALE_MIN = 0.6;
export const VR_VIEWER_NOTICE_SCALE_MAX = 2;
export const VR_VIEWER_NOTICE_SCALE_STEP = 0.05;
/**
 * Icons have the lowest minimum of all scales, 0.4. The default is 12 steps above it.
 */
export const VR_HOTSPOT_DEFAULT_ICON_SCALE = 1;
export const VR_HOTSPOT_ICON_SCALE_MIN = 0.4;
export const VR_HOTSPOT_ICON_SCALE_MAX = 3;
export const VR_HOTSPOT_ICON_SCALE_STEP = 0.05;
/**
 * The thickness of the lines is set apart from the icon's size and in coarser steps: 0.5 + 5 × 0.1
 * = 1.
 */
export const VR_HOTSPOT_DEFAULT_ICON_STROKE_SCALE = 1;
export const VR_HOTSPOT_ICON_STROKE_SCALE_MIN = 0.5;
export const VR_HOTSPOT_ICON_STROKE_SCALE_MAX = 3;
export const VR_HOTSPOT_ICON_STROKE_SCALE_STEP = 0.1;
export const VR_HOTSPOT_DEFAULT_LABEL_SCALE = 1;
export const VR_HOTSPOT_LABEL_SCALE_MIN = 0.6;
export const VR_HOTSPOT_LABEL_SCALE_MAX = 2;
export const VR_HOTSPOT_LABEL_SCALE_STEP = 0.05;
/**
 * Separate from the scale of the label itself. A single hotspot can override one without the
 * other.
 */
export const VR_HOTSPOT_DEFAULT_LABEL_TEXT_SCALE = 1;
export const VR_HOTSPOT_LABEL_TEXT_SCALE_MIN = 0.6;
export const VR_HOTSPOT_LABEL_TEXT_SCALE_MAX = 2;
export const VR_HOTSPOT_LABEL_TEXT_SCALE_STEP = 0.05;

// Colors are in upper case because they are stored that way. A default in lower case would look like a change.
export const VR_VIEWER_DEFAULT_COLOR = '#3A64CC';
export const VR_VIEWER_DEFAULT_CONTROLS_ICON_COLOR = '#FFFFFF';
export const VR_VIEWER_DEFAULT_MINIMAP_BG_COLOR = '#FFFFFF';
export const VR_VIEWER_DEFAULT_MINIMAP_BASE_COLOR = '#2C2A27';
/**
 * The same blue as VR_VIEWER_DEFAULT_COLOR, but written out. Changing that constant leaves this
 * one, the toggle buttons and the lead form's button as they are.
 */
export const VR_VIEWER_DEFAULT_MINIMAP_POINT_COLOR = '#3A64CC';
export const VR_VIEWER_DEFAULT_NOTICE_BG_COLOR = '#2C2A27';
export const VR_VIEWER_DEFAULT_NOTICE_TEXT_COLOR = '#FFFFFF';
export const VR_VIEWER_DEFAULT_GROUP_BUTTON_BG_COLOR = '#2C2A27';
export const VR_VIEWER_DEFAULT_GROUP_BUTTON_TEXT_COLOR = '#FFFFFF';
export const VR_VIEWER_DEFAULT_TOGGLE_BUTTON_BG_COLOR = '#3A64CC';
export const VR_VIEWER_DEFAULT_TOGGLE_BUTTON_TEXT_COLOR = '#FFFFFF';
export const VR_VIEWER_DEFAULT_MENU_BG_COLOR = '#FFFFFF';
export const VR_VIEWER_DEFAULT_MENU_PANEL_COLOR = '#FFFFFF';
export const VR_VIEWER_DEFAULT_MENU_TEXT_COLOR = '#2C2A27';
export const VR_HOTSPOT_DEFAULT_LABEL_BG_COLOR = '#2C2A27';
export const VR_HOTSPOT_DEFAULT_LABEL_TEXT_COLOR = '#FFFFFF';
export const VR_HOTSPOT_DEFAULT_ICON_BG_COLOR = '#FFFFFF';
/**
 * Pure black, unlike the softer #2C2A27 of the default texts. With black and white to choose from,
 * one of them reaches a contrast of at least 4.5:1 on any opaque background.
 */
export const VR_VIEWER_CONTRAST_TEXT_DARK = '#000000';
export const VR_VIEWER_CONTRAST_TEXT_LIGHT = '#FFFFFF';
/**
 * Contains all default colors from above, so a default can be picked again after a change. A new
 * default color should be added here to keep that true.
 */
export const VR_VIEWER_COLOR_SWATCHES = deepFreeze([
  '#FFFFFF',
  '#F3EFE7',
  '#D8CFC0',
  '#8C8377',
  '#2C2A27',
  '#000000',
  '#B8402F',
  '#D9A441',
  '#5E8C61',
  '#2F7F86',
  '#3A64CC',
  '#7A5AA6',
]);
/**
 * Opacity is kept apart from the colors, because their six digits have no room for it. At 0.88,
 * white over black gives 0.88 × 255 ≈ 224, a light gray.
 */
export const VR_VIEWER_MINIMAP_BG_ALPHA = 0.88;
export const VR_VIEWER_NOTICE_BG_ALPHA = 0.88;
/**
 * Less transparent than the other overlays: 8 percent of the background shows through instead of
 * 12.
 */
export const VR_VIEWER_MENU_BAR_BG_ALPHA = 0.92;
export const VR_HOTSPOT_ICON_BG_ALPHA = 0.88;

// The design of hotspots.
export const VR_HOTSPOT_DESIGN_KIND_LINK = 'link';
export const VR_HOTSPOT_DESIGN_KIND_INFO = 'info';
/**
 * The same string as VR_INDIVIDUAL_HOTSPOT_KIND in vrOptionConstants.ts. The two are declared
 * independently, so they must be changed together.
 */
export const VR_HOTSPOT_DESIGN_KIND_INDIVIDUAL = 'individual';
export const VR_HOTSPOT_DESIGN_KINDS = deepFreeze([
  VR_HOTSPOT_DESIGN_KIND_LINK,
  VR_HOTSPOT_DESIGN_KIND_INFO,
  VR_HOTSPOT_DESIGN_KIND_INDIVIDUAL,
] as const);
/**
 * A single hotspot can override this with `iconBgEnabled`. There `false` is a real choice, so it
 * has to be told apart from a missing value.
 */
export const VR_HOTSPOT_DEFAULT_ICON_BG_ENABLED = true;
/** The fields that a single hotspot can override. */
export const VR_HOTSPOT_INSTANCE_DESIGN_FIELDS = deepFreeze([
  'iconColor',
  'iconScale',
  'iconStrokeScale',
  'iconBgColor',
  'iconBgEnabled',
  'labelScale',
  'labelTextScale',
  'labelBgColor',
  'labelTextColor',
] as const);
