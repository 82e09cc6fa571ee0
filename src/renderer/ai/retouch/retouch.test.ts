// @vitest-environment node
import { expect, test } from 'vitest';
import { toggleAutoAdjust } from './autoAdjust.ts';
import { autoLevelsCurve, buildCurveTable } from './curves.ts';
import { autoPerspective } from './perspective/autoPerspective.ts';
import { cropWithin, destinationQuad, type PerspectiveSettings } from './perspective/geometry.ts';
import { straightenQuad, warpPixels, warpPlanOf } from './perspective/warpPixels.ts';
import { applyColorFringe, blurPixels, fringeShift, type Pixels, sharpenPixels } from './pixels/filters.ts';
import { addCustomRetouchPreset, FILM_PRESETS, MOST_PRESETS, presetSettingsAtIntensity } from './presets.ts';
import { AUTO_PRESET, RETOUCH_DEFAULTS, readRetouchSettings } from './settings.ts';
import { computeToneMatch, type ImageStats } from './toneMatch.ts';

/**
 * Checks the calculations behind the retouch tools without a browser: curves, presets, saved
 * settings, pixel filters and perspective. Pictures are drawn by `picture` from a function of the
 * place, so the expected values can be worked out by hand. The filters change their input, so
 * those tests build a fresh picture for each call. Perspective is tested by its properties, such
 * as corners inside the outline or walls that end up upright, rather than by exact pixels.
 */
function picture(width: number, height: number, colorAt: (x: number, y: number) => number[]): Pixels {
  const data = new Uint8ClampedArray(width * height * 4);
  for (let at = 0; at < width * height; at += 1) {
    data.set([...colorAt(at % width, Math.floor(at / width)), 255], at * 4);
  }
  return { data, width, height };
}

// Black and white are fixed ends if no point is given there: with one point at (128, 200), level
// 64 lies halfway from (0, 0) and gives 100. Of two points at one level, the first counts at that
// level. Between (50, 0) and (200, 255), level 125 is halfway, and 127.5 rounds to 128.
test.each([
  ['one point', [{ x: 128, y: 200 }], { 0: 0, 64: 100, 128: 200, 255: 255 }],
  [
    'two points at one level',
    [
      { x: 100, y: 50 },
      { x: 100, y: 200 },
    ],
    { 100: 50, 255: 255 },
  ],
  [
    'points in any order',
    [
      { x: 200, y: 255 },
      { x: 50, y: 0 },
    ],
    { 20: 0, 50: 0, 125: 128, 230: 255 },
  ],
])('calculates a curve through %s', (_, points, levels) => {
  const table = buildCurveTable(points);
  // A missing table gives undefined here, so the test fails instead of passing unnoticed.
  for (const [level, value] of Object.entries(levels)) expect(table?.[Number(level)]).toBe(value);
});

test('stretches the levels of a low-contrast picture, but not those of a full range or a bright room', () => {
  const curveOf = (levels: number[]) => {
    const hist = new Array(256).fill(0);
    for (const level of levels) hist[level] += 1;
    return autoLevelsCurve({ hist, sampleCount: levels.length });
  };
  // The darkest level goes to black and the lightest to white.
  const flat = [
    { x: 60, y: 0 },
    { x: 180, y: 255 },
  ];
  expect(curveOf([60, 170, 180])).toEqual(flat);
  // On the straight line, 115 would become 117. The additional point raises it to 122, closer to
  // middle gray.
  expect(curveOf([60, 115, 180])).toEqual([flat[0], { x: 115, y: 122 }, flat[1]]);
  expect(curveOf([0, 128, 255])).toEqual([]);
  // A single level has no range to stretch, and the empty histogram below must not lead to a
  // division by zero.
  expect(curveOf([90, 90, 90])).toEqual([]);
  expect(curveOf([])).toEqual([]);
});

test('scales a preset with its intensity, and makes colors pale at half black and white', () => {
  const presets = { ...FILM_PRESETS, strong: { exposure: 40, blackAndWhite: true } };
  expect(presetSettingsAtIntensity(presets, 'strong')).toMatchObject({ exposure: 40, blackAndWhite: true });
  // Half of 40 is 20. Black and white is replaced by a saturation of -50.
  const half = { exposure: 20, blackAndWhite: false, saturation: -50, filmPreset: 'strong', presetAmount: 50 };
  expect(presetSettingsAtIntensity(presets, 'strong', 50)).toMatchObject(half);
  expect(presetSettingsAtIntensity(presets, 'strong', 0)).toMatchObject({ exposure: 0, saturation: 0 });
  // Every object inherits `constructor`, so this would be found by a lookup that doesn't check for
  // own keys.
  expect(presetSettingsAtIntensity(presets, 'constructor')).toBeNull();
});

test('lists custom presets first, without duplicates and up to the limit', () => {
  const settings = RETOUCH_DEFAULTS;
  let state = addCustomRetouchPreset({ items: [], autoSort: true }, { name: 'a', settings, id: 'a' }).state;
  expect(state.autoSort).toBe(false);
  expect(addCustomRetouchPreset(state, { name: 'again', settings, id: 'a' })).toEqual({ state, preset: null });
  while (state.items.length < MOST_PRESETS) {
    // The length makes each id unique: b1, b2 and so on. Each one is added in front, so `a` ends
    // up last.
    state = addCustomRetouchPreset(state, { name: 'b', settings, id: `b${state.items.length}` }).state;
  }
  expect(state.items.at(-1)?.id).toBe('a');
  // This one gets a generated id, so it is the limit that rejects it and not a duplicate.
  expect(addCustomRetouchPreset(state, { name: 'c', settings }).preset).toBeNull();
});

test('keeps a tone match within its limits', () => {
  const stats = (lightness: number, saturation: number): ImageStats => ({
    count: 9,
    mean: [lightness, 0, 0],
    std: [0, 0, 0],
    saturation,
  });
  expect(computeToneMatch(stats(40, 10), stats(220, 60))).toMatchObject({ exposure: 35, saturation: 25, vibrance: 10 });
  // Both pictures are without color, so a ratio of their saturations would be 0 / 0. The result
  // has to be 0, not NaN.
  expect(computeToneMatch(stats(220, 0), stats(40, 0))).toMatchObject({ exposure: -35, saturation: 0 });
  expect(computeToneMatch({ ...stats(0, 0), count: 0 }, stats(40, 0))).toBeNull();
});

test('restores the previous settings when the automatic adjustment is turned off, and keeps another preset', () => {
  const auto = {
    temperature: -8,
    tint: 2,
    curve: [
      { x: 10, y: 0 },
      { x: 240, y: 255 },
    ],
  };
  // The temperature is replaced by the automatic value and has to come back, while the exposure is
  // not part of `auto` and stays at 12 throughout.
  const before = { ...RETOUCH_DEFAULTS, temperature: 30, exposure: 12 };
  const on = toggleAutoAdjust(before, auto);
  expect(on).toMatchObject({ temperature: -8, exposure: 12, filmPreset: AUTO_PRESET });
  // A reopened result contains the previous settings, too.
  expect(toggleAutoAdjust(readRetouchSettings({ ...on }), auto)).toEqual(before);
  expect(toggleAutoAdjust({ ...on, filmPreset: 'film' }, auto).filmPreset).toBe('film');
});

test('limits damaged settings and those of other versions to the valid range', () => {
  // One case of each kind of damage: a number above the range, one below it, a wrong type, a point
  // outside the levels, an empty point, and an unknown name, which has to disappear.
  const saved = { exposure: 900, blur: -5, tint: 'red', curves: { master: [{ x: 300, y: -4 }, null] }, later: 1 };
  const curves = { ...RETOUCH_DEFAULTS.curves, master: [{ x: 255, y: 0 }] };
  expect(readRetouchSettings(saved)).toEqual({ ...RETOUCH_DEFAULTS, exposure: 100, curves });
});

test('shifts red and blue for fringes, and blurs and sharpens with the average of the neighbors', () => {
  expect([9, 10, 100].map((amount) => fringeShift(amount))).toEqual([0, 1, 5]);
  const step = () => picture(6, 5, (x) => (x < 3 ? [40, 40, 40] : [160, 160, 160]));
  // Reads the middle one of the five rows, which is far enough from the top and bottom for a full
  // window.
  const row = ({ data, width }: Pixels, channel = 0) =>
    Array.from({ length: width }, (_, x) => data[(2 * width + x) * 4 + channel]);
  const fringed = step();
  applyColorFringe(fringed, 1);
  // Red moves one pixel to the right, blue one to the left, and green stays.
  expect([row(fringed, 0), row(fringed, 1), row(fringed, 2)]).toEqual([
    [40, 40, 40, 40, 160, 160],
    [40, 40, 40, 160, 160, 160],
    [40, 40, 160, 160, 160, 160],
  ]);
  const blurred = step();
  blurPixels(blurred, 0.3);
  // At x = 2 the average is (40 + 40 + 160) / 3 = 80, and 30% of the way from 40 gives 52. At x =
  // 3 it is 120, which gives 148.
  expect(row(blurred)).toEqual([40, 40, 52, 148, 160, 160]);
  const sharpened = step();
  sharpenPixels(sharpened, 0.5, 1, 1);
  // The same averages, but moved away from by half the distance: 40 - 20 = 20 and 160 + 20 = 180.
  expect(row(sharpened)).toEqual([40, 40, 20, 180, 160, 160]);
});

const SIZE = { width: 300, height: 200 };

test.each<Partial<PerspectiveSettings>>([
  {},
  { vertical: 100 },
  { vertical: -70, rotation: 9 },
  { horizontal: 80, vertical: 80, rotation: -15 },
])('crops away the empty corners of a picture with %o', (given) => {
  const settings = { vertical: 0, horizontal: 0, rotation: 0, ...given };
  const quad = destinationQuad(SIZE, settings);
  const { x, y, width, height } = cropWithin(quad, SIZE);
  expect(width / height).toBeCloseTo(1.5);
  // A tiny crop would also avoid the empty corners, so a minimum size is required.
  expect(width).toBeGreaterThan(SIZE.width * 0.35);
  for (const [cornerX, cornerY] of [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ] as const) {
    for (const [index, from] of quad.entries()) {
      const to = quad[(index + 1) % 4] ?? from;
      // The cross product is positive if the corner lies on the inner side of this edge, for
      // corners listed clockwise with y pointing down. The tolerance below allows for rounding.
      const side = (to.x - from.x) * (cornerY - from.y) - (to.y - from.y) * (cornerX - from.x);
      expect(side).toBeGreaterThan(-0.01);
    }
  }
});

test('straightens a part of the picture', () => {
  const floor = picture(100, 100, (x, y) => (y < 50 ? [0, 0, 0] : x < 50 ? [200, 0, 0] : [0, 200, 0]));
  // Clockwise from the top left. The shape is symmetric around x = 50, where red meets green, so
  // the four resulting pixels are two red and two green. It starts at y = 52, below the black
  // part.
  const corners = [
    { x: 30, y: 52 },
    { x: 70, y: 52 },
    { x: 98, y: 98 },
    { x: 2, y: 98 },
  ] as const;
  const { data } = straightenQuad(floor, corners, { width: 4, height: 1 });
  expect([...data]).toEqual([200, 0, 0, 255, 200, 0, 0, 255, 0, 200, 0, 255, 0, 200, 0, 255]);
});

test('detects and straightens leaning walls', () => {
  const walls = picture(600, 400, (x) => (Math.floor(x / 50) % 2 ? [220, 220, 220] : [60, 60, 60]));
  const tilted = warpPixels(walls, warpPlanOf(walls, { vertical: -40, horizontal: 0, rotation: 3 }));
  const found = autoPerspective(tilted);
  expect(found.confidence.level).toBe('high');
  const upright = autoPerspective(warpPixels(tilted, warpPlanOf(tilted, found.settings)));
  // Measures what is left after the correction. The picture was tilted by -40 and 3, so about a
  // tenth may remain.
  expect(Math.abs(upright.settings.vertical)).toBeLessThan(4);
  expect(Math.abs(upright.settings.rotation)).toBeLessThan(0.4);
});
