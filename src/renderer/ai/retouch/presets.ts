/** Presets: film looks, white balances, and the user's own. */
import type { CurvePoint } from './curves.ts';
import {
  CURVE_CHANNELS,
  type Curves,
  isNumberKey,
  NO_CURVES,
  RETOUCH_DEFAULTS,
  type RetouchSettings,
} from './settings.ts';

/**
 * Turns a named look into complete settings, and keeps the list of looks that users save. A look
 * names just the values it changes; `presetSettingsAtIntensity` starts from the defaults, moves
 * each number part of the way to the look, and flattens its curves with `weakerCurves`. Custom
 * presets hold complete settings instead, and `addCustomRetouchPreset` returns a new collection
 * rather than changing the given one.
 */
export type PresetLook = Partial<RetouchSettings>;

const master = (...points: [x: number, y: number][]): Curves => ({
  ...NO_CURVES,
  master: points.map(([x, y]) => ({ x, y })),
});

/** A curve with raised black levels, as in faded prints. */
const FADED = master([0, 22], [64, 72], [192, 196], [255, 244]);

export const FILM_PRESETS = {
  daylight: { exposure: 10, shadows: 25, highlights: -20, temperature: -6, vibrance: 12 },
  bright: { exposure: 18, shadows: 35, highlights: -30, contrast: -5, saturation: -4 },
  nordic: { exposure: 12, shadows: 20, temperature: -14, saturation: -22, contrast: 6 },
  evening: { temperature: 26, tint: 4, shadows: 10, highlights: -20, vibrance: 10 },
  soft: { contrast: -18, shadows: 22, highlights: -12, saturation: -8, curves: FADED },
  crisp: { contrast: 24, sharpness: 35, vibrance: 14, highlights: -10 },
  film: { contrast: 14, temperature: 8, saturation: -10, vignette: 14, curves: FADED },
  moody: { exposure: -14, contrast: 22, saturation: -18, vignette: 28, highlights: -18 },
  mono: { blackAndWhite: true, contrast: 18 },
  monoSoft: { blackAndWhite: true, shadows: 20, curves: FADED },
} as const satisfies Record<string, PresetLook>;

export type FilmPreset = keyof typeof FILM_PRESETS;

/**
 * Each entry gives both values, so changing from one to another leaves no tint behind.
 */
export const WHITE_BALANCES = {
  asShot: { temperature: 0, tint: 0 },
  daylight: { temperature: 8, tint: 2 },
  cloudy: { temperature: 18, tint: 3 },
  tungsten: { temperature: -38, tint: 0 },
  fluorescent: { temperature: -18, tint: 14 },
} as const;

export type WhiteBalance = keyof typeof WHITE_BALANCES;

/** Returns the settings of a preset at a lower intensity, or null for an unknown preset. */
export function presetSettingsAtIntensity(
  presets: Readonly<Record<string, PresetLook>>,
  key: string,
  intensity = 100,
): RetouchSettings | null {
  // Without the check for own keys, a name such as "constructor" would find an inherited member.
  const preset = Object.hasOwn(presets, key) ? presets[key] : undefined;
  if (!preset) return null;
  const presetAmount = Math.min(100, Math.max(0, intensity));
  const share = presetAmount / 100;
  // Starting from the defaults means that adjustments made before the preset are not kept.
  const settings: RetouchSettings = { ...RETOUCH_DEFAULTS, filmPreset: key, presetAmount };
  for (const name of Object.keys(RETOUCH_DEFAULTS) as (keyof RetouchSettings)[]) {
    const value = preset[name];
    // `presetAmount` is a number too, but it holds the intensity and must not be scaled.
    if (isNumberKey(name) && name !== 'presetAmount' && typeof value === 'number') {
      // An exposure of 40 at intensity 50 becomes 20.
      settings[name] = Math.round(RETOUCH_DEFAULTS[name] + (value - RETOUCH_DEFAULTS[name]) * share);
    }
  }
  if (preset.curves) settings.curves = weakerCurves(preset.curves, share);
  // A switch has no half position, so anything below full intensity uses saturation instead.
  settings.blackAndWhite = preset.blackAndWhite === true && share === 1;
  // A black-and-white preset at half intensity makes the colors pale.
  if (preset.blackAndWhite && share < 1) {
    // The lower value wins, so a preset that is already paler stays so. At intensity 50 the limit
    // is -50. Subtracting from 0 avoids a negative zero at intensity 0.
    settings.saturation = Math.min(settings.saturation, 0 - Math.round(share * 100));
  }
  return settings;
}

/**
 * Moves each point vertically toward the diagonal, where output equals input. At half share, (0,
 * 22) becomes (0, 11) and (255, 244) becomes (255, 250). A share of 0 gives empty lists instead of
 * points on the diagonal.
 */
function weakerCurves(curves: Curves, share: number): Curves {
  const weaker = (points: readonly CurvePoint[]) =>
    share === 0 ? [] : points.map(({ x, y }) => ({ x, y: Math.round(x + (y - x) * share) }));
  // Relies on `CURVE_CHANNELS` listing master, red, green and blue in this order.
  const [masterCurve, red, green, blue] = CURVE_CHANNELS.map((channel) => weaker(curves[channel]));
  return { master: masterCurve ?? [], red: red ?? [], green: green ?? [], blue: blue ?? [] };
}

export interface CustomPreset {
  id: string;
  kind: 'custom';
  name: string;
  settings: RetouchSettings;
  uses: number;
  /** In milliseconds since 1970. */
  createdAt: number;
}

export interface PresetCollection {
  items: readonly CustomPreset[];
  /** If true, the most used presets come first. */
  autoSort: boolean;
}

export const MOST_PRESETS = 50;

export interface NewPreset {
  name: string;
  settings: RetouchSettings;
  /** If true, the preset is added in front of the others. */
  front?: boolean;
  id?: string;
  createdAt?: number;
}

/** `preset` is null if the maximum number is reached, or if there is already one with the same id. */
export function addCustomRetouchPreset(
  state: PresetCollection,
  { name, settings, front = true, createdAt = Date.now(), id = newPresetId(createdAt) }: NewPreset,
): { state: PresetCollection; preset: CustomPreset | null } {
  const { items } = state;
  // The caller gets the same state object back, so nothing appears to have changed.
  if (items.length >= MOST_PRESETS || items.some((item) => item.id === id)) return { state, preset: null };
  const preset: CustomPreset = { id, kind: 'custom', name, settings, uses: 0, createdAt };
  // Sorting by use is turned off, because a new preset has 0 uses and would lose the place that
  // `front` gives it.
  return { state: { items: front ? [preset, ...items] : [...items, preset], autoSort: false }, preset };
}

function newPresetId(createdAt: number): string {
  // The random part separates presets made in the same millisecond. It is padded, because a short
  // random fraction can give fewer than six characters.
  return `custom_${createdAt}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
}
