/*
 * Checks how stored viewer settings of the wrong type, out of range or from older tours become
 * valid ones. The rules for single numbers and colors come first, then whole settings, overlay
 * positions, the viewer's design and the design of hotspots. Where toMatchObject is used, fields
 * that aren't named there can change without failing the test. The cases share no state, so they
 * can run in any order.
 */
import { describe, expect, it } from 'vitest';
import * as constants from '../constants/vrViewerConstants.ts';
import {
  darkenColor,
  getVrPointContrastTextColor,
  normalizeOptionalScaleMultiplier,
  normalizeSteppedNumber,
} from './fieldRules.ts';
import {
  hasVrHotspotInstanceDesignOverride,
  normalizeVrHotspotInstanceDesignFields,
  normalizeVrHotspotsDesignSettings,
  resolveVrHotspotDesignSettings,
} from './hotspotDesign.ts';
import { normalizeVrViewerDesignSettings } from './viewerDesign.ts';
import { normalizeViewerOverlayPositions, normalizeVrViewerSettings } from './vrViewerSettingsNormalizer.ts';

const scale = { min: 0.5, max: 2, step: 0.05, sizes: { lg: 1.2 } };

// An unusable text such as 'wide' gives the fallback 1, but null and '' give the minimum 0.5.
// 1.23456 is 24.69 steps of 0.05, so it becomes 25 steps, 1.25. The last sum is slightly more than
// 0.7 in floating point, and toBe requires exactly 0.7.
it.each([
  [1.23456, 1.25],
  [7, 2],
  ['1.5', 1.5],
  ['0x1', 1],
  ['wide', 1],
  [null, 0.5],
  ['', 0.5],
  [0.1 + 0.2 + 0.4, 0.7],
])('rounds %j to the step %s', (stored, value) => {
  expect(normalizeSteppedNumber(stored, 1, scale)).toBe(value);
});

it('reaches the end of the range even if it is not a multiple of the step', () => {
  // The nearest multiple of 0.05 would be 2, which is beyond the maximum of 1.98. The maximum
  // itself must stay reachable.
  expect(normalizeSteppedNumber(2, 1, { ...scale, max: 1.98 })).toBe(1.98);
  // This is half a step below zero, which Math.round turns into -0. Since toBe distinguishes -0
  // from 0, the result must be a plain 0.
  expect(normalizeSteppedNumber(-0.025, 1, { ...scale, min: -1 })).toBe(0);
});

// Here undefined means that the hotspot has no scale of its own, so blank, null and unknown values
// must not become the minimum. A stored 0 is a number and is raised to 0.5, and a size name is
// found despite the spaces around it.
it.each([
  [' ', undefined],
  [null, undefined],
  [true, undefined],
  ['huge', undefined],
  [0, 0.5],
  ['1.25', 1.25],
  [' lg ', 1.2],
])('normalizes the scale of a single hotspot from %j to %s', (stored, value) => {
  expect(normalizeOptionalScaleMultiplier(stored, scale)).toBe(value);
});

// Each channel is multiplied by 1 minus the ratio and rounded: 255 * 0.9 = 229.5 becomes 230,
// which is E6. Ratios above 1 give black, negative ones leave the color as it is, and a color name
// falls back to the panel color.
it.each([
  ['#ffffff', 0.1, '#E6E6E6'],
  ['#3366CC', 0.2, '#2952A3'],
  ['#010101', 0.5, '#010101'],
  ['#3366CC', 2, '#000000'],
  ['#3366cc', -1, '#3366CC'],
  ['red', 0, constants.VR_VIEWER_DEFAULT_MENU_PANEL_COLOR],
])('%s darkened by %s is %s', (color, ratio, darker) => {
  expect(darkenColor(color, ratio)).toBe(darker);
});

it('chooses a readable text color for each background', () => {
  const { VR_VIEWER_CONTRAST_TEXT_DARK: dark, VR_VIEWER_CONTRAST_TEXT_LIGHT: light } = constants;
  // The grays #767676 and #757575 differ by one per channel and lie on either side of the change
  // from dark to light text.
  const colors = ['#FFFFFF', '#FF0000', '#00FF00', '#767676', '#000000', '#0000FF', '#757575'];
  expect(colors.map(getVrPointContrastTextColor)).toEqual([dark, dark, dark, dark, light, light, light]);
});

describe('viewer settings', () => {
  // Normalizing a second time must not change the result of the first.
  it('have default values that do not change when they are normalized', () => {
    const settings = normalizeVrViewerSettings();
    expect(normalizeVrViewerSettings(settings)).toEqual(settings);
    expect(settings.design.hotspots.link).toMatchObject({ iconBgColor: constants.VR_HOTSPOT_DEFAULT_ICON_BG_COLOR });
    expect(settings.design).toMatchObject({
      menu: { scale: constants.VR_VIEWER_DEFAULT_MENU_SCALE, barBgColor: constants.VR_VIEWER_DEFAULT_MENU_BG_COLOR },
      toggleButtons: { bgColor: constants.VR_VIEWER_DEFAULT_TOGGLE_BUTTON_BG_COLOR },
    });
  });

  // A line break becomes a space and the outer spaces stay. The emoji consists of two UTF-16 units
  // and is dropped whole, not cut in half. The text 'true' isn't a boolean, so the default
  // applies.
  it.each([
    [{ viewerTitle: ' a\nb ' }, { viewerTitle: ' a b ' }],
    [{ viewerTitle: `${'x'.repeat(79)}😀` }, { viewerTitle: 'x'.repeat(79) }],
    [
      { viewerTitle: 5, autorotate: 'true', mouseViewMode: 'old' },
      { viewerTitle: '', autorotate: false, mouseViewMode: 'drag' },
    ],
    [
      { showFullscreen: false, autorotateSpeed: 9 },
      { showFullscreen: false, autorotateSpeed: 0.3 },
    ],
  ])('%j', (stored, settings) => {
    expect(normalizeVrViewerSettings(stored)).toMatchObject(settings);
  });
});

describe('positions of overlays', () => {
  const { 'top-left': topLeft, 'bottom-center': bottomCenter } = constants.VR_VIEWER_OVERLAY_PRESET_POSITION_MAP;
  const own = { x: 0.2, y: 0.3 };

  // The last two columns are the positions expected for the group buttons and the toggle buttons.
  // In the last case, only the group buttons have an x of their own, so their y and the whole
  // position of the toggle buttons come from the corner.
  it.each([
    ['a corner in an older tour', { globalButtonsPosition: 'top-left' }, topLeft, topLeft],
    ['an unknown corner', { globalButtonsPosition: 'middle' }, bottomCenter, bottomCenter],
    ['a common position', { globalButtonsPosition: 'top-left', overlayPositions: { globalButtons: own } }, own, own],
    [
      'separate positions',
      { overlayPositions: { globalButtons: own, globalToggleButtons: { x: '0.25', y: 7 } } },
      own,
      { x: 0.25, y: 1 },
    ],
    [
      'an incomplete position',
      { globalButtonsPosition: 'top-left', overlayPositions: { globalGroupButtons: { x: 0.5 } } },
      { x: 0.5, y: topLeft.y },
      topLeft,
    ],
  ])('option buttons: %s', (_, stored, globalGroupButtons, globalToggleButtons) => {
    expect(normalizeViewerOverlayPositions(stored)).toMatchObject({ globalGroupButtons, globalToggleButtons });
  });

  it('also converts the positions of the minimap and view controls', () => {
    // An empty name counts as no corner at all, so the view controls get their default overlay
    // position.
    const positions = normalizeViewerOverlayPositions({ minimapPosition: 'top-left', viewControlsPosition: '' });
    expect(positions.minimap).toEqual(topLeft);
    expect(positions.viewControls).toEqual(constants.VR_VIEWER_DEFAULT_OVERLAY_POSITIONS.viewControls);
  });
});

// The scale 'wide' is set but invalid, so it gives the default 1 and not the older 1.5. The icon
// color isn't set in `controls`, so the older one is used.
it('reads the design of older tours, but not as a replacement for invalid values', () => {
  const older = { controlsIconScale: 1.5, controlsIconColor: '#111111', buttonScale: 'lg', pointColor: '#222222' };
  const stored = {
    ...older,
    controls: { iconScale: 'wide' },
    menu: { bgColor: '#333333' },
    minimap: { contentScale: 2 },
  };
  // Both groups of buttons take over the same older scale, color and style. The size name 'lg'
  // becomes 1.2.
  const buttons = { style: 'boxed', buttonScale: 1.2, bgColor: '#222222' };
  expect(normalizeVrViewerDesignSettings(stored, { globalButtonsStyle: 'boxed' })).toMatchObject({
    controls: { iconScale: 1, iconColor: '#111111', buttonScale: 1.2 },
    groupButtons: buttons,
    toggleButtons: buttons,
    menu: { barBgColor: '#333333' },
    minimap: { titleScale: 2 },
  });
});

describe('hotspot design', () => {
  it('has an icon background for links only', () => {
    // Links have two more fields than information hotspots, and the unknown kind `other` is
    // dropped.
    const { link, info, ...others } = normalizeVrHotspotsDesignSettings({ other: {} });
    expect([Object.keys(link).length, Object.keys(info).length, Object.keys(others)]).toEqual([9, 7, ['individual']]);
  });

  it('can be overridden field by field with valid values', () => {
    const hotspot = {
      iconBgEnabled: false,
      iconScale: 0,
      labelScale: ' ',
      labelBgColor: null,
      iconColor: '#abcdef',
      yaw: 1,
    };
    // The scale 0 is raised to the minimum and still counts as an override, while the blank and
    // null fields are left out. The yaw isn't part of the design.
    const overrides = { iconColor: '#ABCDEF', iconScale: constants.VR_HOTSPOT_ICON_SCALE_MIN, iconBgEnabled: false };
    expect(normalizeVrHotspotInstanceDesignFields(hotspot)).toEqual(overrides);
    // The blank label scale of the hotspot lets the 1.5 of its kind through.
    expect(resolveVrHotspotDesignSettings({ labelScale: 1.5 }, hotspot, 'info')).toMatchObject({
      ...overrides,
      labelScale: 1.5,
    });
    // False is a value of its own, so an override can't be detected by testing whether the field
    // is truthy.
    expect(hasVrHotspotInstanceDesignOverride(hotspot, 'iconBgEnabled')).toBe(true);
    expect(hasVrHotspotInstanceDesignOverride(hotspot, 'labelBgColor')).toBe(false);
  });
});
