/** Maps the layers of Photoshop files to our layers. */
import type { BlendMode as PsdBlendMode, Layer as PsdLayer, RGB } from 'ag-psd';
import {
  type AdjustmentKind,
  type AdjustmentParams,
  defaultAdjustmentParams,
  isValidAdjustmentParams,
  setAdjustmentParam,
} from '../../../../shared/imageEditor/adjustments.ts';
import type { BlendMode } from '../../../../shared/imageEditor/blendModes.ts';
import { isRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';

const BLEND_MODES: Readonly<Partial<Record<PsdBlendMode, BlendMode>>> = {
  'pass through': 'pass-through',
  normal: 'normal',
  darken: 'darken',
  multiply: 'multiply',
  'color burn': 'color-burn',
  lighten: 'lighten',
  screen: 'screen',
  'color dodge': 'color-dodge',
  'linear dodge': 'linear-dodge',
  overlay: 'overlay',
  'soft light': 'soft-light',
  'hard light': 'hard-light',
  difference: 'difference',
  exclusion: 'exclusion',
  hue: 'hue',
  saturation: 'saturation',
  color: 'color',
  luminosity: 'luminosity',
};

/** Canvases don't support these blend modes. Each is replaced by the most similar one. */
const SIMILAR_MODES: Readonly<Partial<Record<PsdBlendMode, BlendMode>>> = {
  'darker color': 'darken',
  'linear burn': 'multiply',
  'lighter color': 'lighten',
  'vivid light': 'hard-light',
  'linear light': 'hard-light',
  'pin light': 'hard-light',
  'hard mix': 'hard-light',
  subtract: 'difference',
  divide: 'color-dodge',
};

export function blendFromPsd(mode: PsdBlendMode = 'normal'): { blend: BlendMode; isExact: boolean } {
  const exact = BLEND_MODES[mode];
  return { blend: exact ?? SIMILAR_MODES[mode] ?? 'normal', isExact: exact !== undefined };
}

export function blendToPsd(blend: BlendMode): PsdBlendMode {
  const found = Object.entries(BLEND_MODES).find(([, own]) => own === blend);
  return (found?.[0] as PsdBlendMode | undefined) ?? 'normal';
}

/** Returns the color of a layer that is filled with a single one, or null for gradients, patterns and other layers. */
export function fillColorOf({ vectorFill, vectorMask, mask }: PsdLayer): RGB | null {
  if (vectorFill?.type !== 'color') return null;
  // Without the pixels of its outline, a shape would cover the whole picture.
  if (vectorMask && !mask?.fromVectorData) return null;
  const { color } = vectorFill;
  if ('r' in color) return { r: color.r, g: color.g, b: color.b };
  return 'fr' in color ? { r: color.fr * 255, g: color.fg * 255, b: color.fb * 255 } : null;
}

/** Maps our parameter names to the names in the file. */
const PARAMETERS: { readonly [Kind in AdjustmentKind]: Readonly<Record<string, string>> } = {
  levels: {
    inBlack: 'shadowInput',
    inWhite: 'highlightInput',
    gamma: 'midtoneInput',
    outBlack: 'shadowOutput',
    outWhite: 'highlightOutput',
  },
  brightnessContrast: { brightness: 'brightness', contrast: 'contrast' },
  hueSaturation: { hue: 'hue', saturation: 'saturation', lightness: 'lightness' },
};

export interface ImportedAdjustment {
  kind: AdjustmentKind;
  params: AdjustmentParams[AdjustmentKind];
}

/** Returns null for kinds that we don't support and for invalid values. */
export function psdAdjustmentToLayer(adjustment: unknown): ImportedAdjustment | null {
  const source = sourceOf(recordOf(adjustment));
  if (!source) return null;
  const { kind, values } = source;
  let params: AdjustmentParams[AdjustmentKind] = defaultAdjustmentParams(kind);
  for (const [own, theirs] of Object.entries(PARAMETERS[kind])) {
    const value = values[theirs];
    if (typeof value === 'number' && Number.isFinite(value)) params = setAdjustmentParam(kind, params, own, value);
  }
  return isValidAdjustmentParams(kind, params) ? { kind, params } : null;
}

function sourceOf(adjustment: Readonly<Record<string, unknown>>) {
  const { type, rgb, channels, master } = adjustment;
  if (type === 'brightness/contrast') return { kind: 'brightnessContrast' as const, values: adjustment };
  if (type === 'hue/saturation') return isRecord(master) ? { kind: 'hueSaturation' as const, values: master } : null;
  if (type !== 'levels') return null;
  // The first channel applies to all colors. A file without channels has neutral levels.
  const all = rgb ?? (Array.isArray(channels) ? (channels[0] ?? {}) : null);
  return isRecord(all) ? { kind: 'levels' as const, values: all } : null;
}

/** Returns true if the adjustment treats color channels differently, which can't be imported. */
export function hasOtherChannels(adjustment: unknown): boolean {
  const { type, channels, colorize, ...rest } = recordOf(adjustment);
  if (type === 'levels') return listOf(channels).length > 1;
  if (type !== 'hue/saturation') return false;
  const colors = ['reds', 'yellows', 'greens', 'cyans', 'blues', 'magentas'].map((name) => recordOf(rest[name]));
  return colorize === true || colors.some(({ hue, saturation, lightness }) => Boolean(hue || saturation || lightness));
}

export function adjustmentToPsd({ kind, params }: ImportedAdjustment): NonNullable<PsdLayer['adjustment']> {
  if (kind === 'brightnessContrast') {
    // The older one of Photoshop's two formulas, which is also the one that we use.
    return { type: 'brightness/contrast', ...(params as AdjustmentParams['brightnessContrast']), useLegacy: true };
  }
  if (kind === 'hueSaturation') {
    return { type: 'hue/saturation', master: params as AdjustmentParams['hueSaturation'] };
  }
  const { inBlack, inWhite, gamma, outBlack, outWhite } = params as AdjustmentParams['levels'];
  const all = {
    shadowInput: inBlack,
    highlightInput: inWhite,
    midtoneInput: gamma,
    shadowOutput: outBlack,
    highlightOutput: outWhite,
  };
  return { type: 'levels', channels: [all] };
}
