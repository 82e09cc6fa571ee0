/** All adjustments of a picture. The values range from -100 to 100, or from 0 to 100 for effects. */
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord, type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { type CurvePoint, readCurve } from './curves.ts';

export const CURVE_CHANNELS = ['master', 'red', 'green', 'blue'] as const;
export type CurveChannel = (typeof CURVE_CHANNELS)[number];
export type Curves = Readonly<Record<CurveChannel, readonly CurvePoint[]>>;

export interface RetouchSettings {
  exposure: number;
  contrast: number;
  highlights: number;
  shadows: number;
  temperature: number;
  tint: number;
  saturation: number;
  vibrance: number;
  blackAndWhite: boolean;
  /** An empty list has no effect. */
  curves: Curves;
  sharpness: number;
  blur: number;
  vignette: number;
  colorFringe: number;
  /** The source of the settings: the id of a preset, `AUTO_PRESET`, or the picture of a tone match. */
  filmPreset: string | null;
  presetAmount: number;
  /** The picture from which the tones were taken. */
  toneReference: string | null;
  /** The settings that the automatic adjustment has replaced; null while it is off. */
  beforeAuto: Pick<RetouchSettings, 'temperature' | 'tint' | 'curves'> | null;
}

export const AUTO_PRESET = 'auto';

export type RetouchNumber = {
  [Key in keyof RetouchSettings]: RetouchSettings[Key] extends number ? Key : never;
}[keyof RetouchSettings];

export const NO_CURVES: Curves = { master: [], red: [], green: [], blue: [] };

export const RETOUCH_DEFAULTS: RetouchSettings = {
  exposure: 0,
  contrast: 0,
  highlights: 0,
  shadows: 0,
  temperature: 0,
  tint: 0,
  saturation: 0,
  vibrance: 0,
  blackAndWhite: false,
  curves: NO_CURVES,
  sharpness: 0,
  blur: 0,
  vignette: 0,
  colorFringe: 0,
  filmPreset: null,
  presetAmount: 100,
  toneReference: null,
  beforeAuto: null,
};

/** These fields only describe where the settings come from. They don't change the picture. */
const ORIGINS: readonly (keyof RetouchSettings)[] = ['filmPreset', 'presetAmount', 'toneReference', 'beforeAuto'];

/** Effects without an opposite start at zero. */
export const LEAST: Partial<Record<RetouchNumber, number>> = { sharpness: 0, blur: 0, colorFringe: 0, presetAmount: 0 };

/** Validates each value, because settings can come from boards, the history and other versions. */
export function readRetouchSettings(saved: LooseRecord): RetouchSettings {
  const settings: RetouchSettings = {
    ...RETOUCH_DEFAULTS,
    blackAndWhite: saved.blackAndWhite === true,
    curves: readCurves(saved.curves),
    filmPreset: textOf(saved.filmPreset) || null,
    toneReference: textOf(saved.toneReference) || null,
    beforeAuto: readBeforeAuto(saved.beforeAuto),
  };
  for (const key of Object.keys(RETOUCH_DEFAULTS) as (keyof RetouchSettings)[]) {
    const value = saved[key];
    if (isNumberKey(key) && typeof value === 'number' && Number.isFinite(value)) {
      settings[key] = Math.min(100, Math.max(LEAST[key] ?? -100, value));
    }
  }
  return settings;
}

function readBeforeAuto(saved: unknown): RetouchSettings['beforeAuto'] {
  if (!isRecord(saved)) return null;
  const { temperature, tint, curves } = readRetouchSettings({ ...saved, beforeAuto: null });
  return { temperature, tint, curves };
}

export function isNumberKey(key: keyof RetouchSettings): key is RetouchNumber {
  return typeof RETOUCH_DEFAULTS[key] === 'number';
}

function readCurves(saved: unknown): Curves {
  const curves = recordOf(saved);
  const read = (channel: CurveChannel) => readCurve(listOf(curves[channel]));
  return { master: read('master'), red: read('red'), green: read('green'), blue: read('blue') };
}

/** Returns true if the settings don't change the picture. */
export function isNeutral(settings: RetouchSettings): boolean {
  return (Object.keys(RETOUCH_DEFAULTS) as (keyof RetouchSettings)[]).every((key) => {
    if (ORIGINS.includes(key)) return true;
    if (key === 'curves') return CURVE_CHANNELS.every((channel) => settings.curves[channel].length === 0);
    return settings[key] === RETOUCH_DEFAULTS[key];
  });
}

/** Returns the settings in the form in which they are saved with a result. */
export function savedSettings(settings: RetouchSettings): PlainRecord {
  return cloneBoardRecord({ ...settings });
}
