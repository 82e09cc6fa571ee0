/** Rules for the fields of the viewer settings: numbers with steps, options and colors. */

import { memberOf } from '../../records/memberOf.ts';
import { clampNumber, finiteNumber, numberOf } from '../../records/numbers.ts';
import * as viewerConstants from '../constants/vrViewerConstants.ts';
import { isObject, stringOf, toSixDecimals } from '../values.ts';

/** A plain object, so that constants can be looked up by name. */
const constants = { ...viewerConstants };

/** Normalizes a stored value. Invalid values are replaced by the default. */
export type FieldRule<Value> = (value?: unknown) => Value;

export interface Scale {
  min: number;
  max: number;
  step: number;
  /** The values of named sizes in older tours. */
  sizes?: Readonly<Record<string, number>>;
}

type ScaleName = keyof {
  [Key in keyof typeof constants as Key extends `${infer Name}_STEP` ? Name : never]: true;
};

/** Returns the range and the step from the constants with this name. */
export function scaleOf(name: ScaleName, sizes?: Scale['sizes']): Scale {
  return {
    min: constants[`${name}_MIN` as const],
    max: constants[`${name}_MAX` as const],
    step: constants[`${name}_STEP` as const],
    sizes,
  };
}

export function scaleRule(name: ScaleName, fallback: number, sizes?: Scale['sizes']): FieldRule<number> {
  const scale = scaleOf(name, sizes);
  return (value) => normalizeSteppedNumber(namedSize(value, scale) ?? value, fallback, scale);
}

export function colorRule(fallback: string): FieldRule<string> {
  return (value) => normalizeViewerHexColor(value, fallback);
}

export function choiceRule<Choice, Fallback extends Choice>(
  choices: readonly Choice[],
  fallback: Fallback,
): FieldRule<Choice> {
  return (value) => choices.find((choice) => choice === value) ?? fallback;
}

/** Rounds to the nearest step and limits the value to the range. */
export function normalizeSteppedNumber(value: unknown, fallback: number, { min, max, step }: Scale): number {
  const number = clampNumber(finiteNumber(value, fallback), min, max);
  // The ends of the range may not be multiples of the step.
  return toSixDecimals(clampNumber(Math.round(number / step) * step, min, max));
}

/**
 * For scales that a single hotspot overrides. Returns undefined for invalid values, so that the general design is used.
 */
export function normalizeOptionalScaleMultiplier(value: unknown, scale: Scale): number | undefined {
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const number = namedSize(value, scale) ?? (isNumeric ? numberOf(value) : Number.NaN);
  return Number.isFinite(number) ? normalizeSteppedNumber(number, number, scale) : undefined;
}

/** Accepts only six digits after the "#", and returns them in upper case. */
export function normalizeViewerHexColor<Fallback = undefined>(value: unknown, fallback?: Fallback) {
  const color = typeof value === 'string' ? value.trim().toUpperCase() : '';
  return /^#[0-9A-F]{6}$/.test(color) ? color : (fallback as Fallback);
}

/** Returns the color for elements under the pointer. */
export function darkenColor(hexColor: unknown, ratio: unknown = constants.VR_VIEWER_MENU_HOVER_DARKEN_RATIO): string {
  const share = clampNumber(finiteNumber(ratio, constants.VR_VIEWER_MENU_HOVER_DARKEN_RATIO), 0, 1);
  const channels = channelsOf(normalizeViewerHexColor(hexColor, constants.VR_VIEWER_DEFAULT_MENU_PANEL_COLOR));
  const digits = channels.map((channel) =>
    Math.round(channel * (1 - share))
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${digits.join('').toUpperCase()}`;
}

/** Returns the text color with the higher contrast, calculated according to WCAG. */
export function getVrPointContrastTextColor(hexColor: unknown): string {
  const [red = 0, green = 0, blue = 0] = channelsOf(
    normalizeViewerHexColor(hexColor, constants.VR_VIEWER_DEFAULT_COLOR),
  ).map((channel) => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  const luminance = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  const isDarkBetter = (luminance + 0.05) / 0.05 >= 1.05 / (luminance + 0.05);
  return isDarkBetter ? constants.VR_VIEWER_CONTRAST_TEXT_DARK : constants.VR_VIEWER_CONTRAST_TEXT_LIGHT;
}

function namedSize(value: unknown, { sizes }: Scale): number | undefined {
  return sizes && !isObject(value) ? memberOf(sizes, stringOf(value).trim()) : undefined;
}

function channelsOf(hexColor: string): number[] {
  return [1, 3, 5].map((start) => Number.parseInt(hexColor.slice(start, start + 2), 16));
}
