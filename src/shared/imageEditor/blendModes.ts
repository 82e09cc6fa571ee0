/** How a layer is blended with the layers below it. `COMPOSITE_OPERATIONS` maps them to the operations of a canvas. */
export const BLEND_MODES = Object.freeze([
  'normal',
  'darken',
  'multiply',
  'color-burn',
  'lighten',
  'screen',
  'color-dodge',
  'linear-dodge',
  'overlay',
  'soft-light',
  'hard-light',
  'difference',
  'exclusion',
  'hue',
  'saturation',
  'color',
  'luminosity',
] as const);

/** The layers of a "pass-through" group are blended with the layers below the group, as if there were no group. */
export type BlendMode = (typeof BLEND_MODES)[number] | 'pass-through';

export type CompositeOperation =
  'source-over' | 'lighter' | Exclude<BlendMode, 'normal' | 'linear-dodge' | 'pass-through'>;

export function compositeOperationOf(blend: BlendMode): CompositeOperation {
  if (blend === 'normal' || blend === 'pass-through') return 'source-over';
  return blend === 'linear-dodge' ? 'lighter' : blend;
}
