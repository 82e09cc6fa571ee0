/** The rules that the fields of the viewer follow: numbers on a step, choices and colors. */

import { clampNumber, finiteNumber, numberOf } from '../../records/numbers.ts';
import * as viewerConstants from '../constants/vrViewerConstants.ts';
import { isRecord, memberOf, textOf, toSixDecimals } from '../values.ts';

/** A record, so that ranges can be read by the name of their scale. */
const constants = { ...viewerConstants };

/** What a stored value stands for; one that cannot be read gives the field's default. */
export type FieldRule<Value> = (value?: unknown) => Value;

export interface Scale {
  min: number;
  max: number;
  step: number;
  /** Older tours name some scales by size. */
  sizes?: Readonly<Record<string, number>>;
}

type ScaleName = keyof {
  [Key in keyof typeof constants as Key extends `${infer Name}_STEP` ? Name : never]: true;
};

/** Range and step as the constants give them under the scale's name. */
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

/** Within the range, on the step or at an end of the range. */
export function normalizeSteppedNumber(value: unknown, fallback: number, { min, max, step }: Scale): number {
  const number = clampNumber(finiteNumber(value, fallback), min, max);
  // The ends need not lie on the step.
  return toSixDecimals(clampNumber(Math.round(number / step) * step, min, max));
}

/** For a hotspot's own scale: what says nothing leaves the design of its kind in force. */
export function normalizeOptionalScaleMultiplier(value: unknown, scale: Scale): number | undefined {
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const number = namedSize(value, scale) ?? (isNumeric ? numberOf(value) : Number.NaN);
  return Number.isFinite(number) ? normalizeSteppedNumber(number, number, scale) : undefined;
}

/** Six digits after the sign, stored in capitals; no other way to write a color is taken. */
export function normalizeViewerHexColor<Fallback = undefined>(value: unknown, fallback?: Fallback) {
  const color = typeof value === 'string' ? value.trim().toUpperCase() : '';
  return /^#[0-9A-F]{6}$/.test(color) ? color : (fallback as Fallback);
}

/** For what lies under the pointer. */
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

/** The text color with the greater contrast, measured as the accessibility guidelines for the web do. */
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
  return sizes && !isRecord(value) ? memberOf(sizes, textOf(value).trim()) : undefined;
}

function channelsOf(hexColor: string): number[] {
  return [1, 3, 5].map((start) => Number.parseInt(hexColor.slice(start, start + 2), 16));
}
