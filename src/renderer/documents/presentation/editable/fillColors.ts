/** Reduces fills to a single color, for lines, cells and charts, which have no gradients or patterns. */

import { mixColors, shadeColor } from '../drawing/colorTransforms.ts';
import type { PresetPath } from '../geometry/presetGeometry.ts';
import type { Fill } from '../model/appearance.ts';
import { lightenColor } from '../smartArt/diagramShapes.ts';

export interface SingleColor {
  color?: string;
  /** Whether the fill has no color that could represent it. */
  dropped: boolean;
}

export function singleFillColor(fill: Fill | undefined, { keepAlpha = false } = {}): SingleColor {
  const normalized = (color: string | undefined) => (keepAlpha ? color : color?.slice(0, 7));
  switch (fill?.type) {
    case undefined:
    case 'none':
      return { dropped: false };
    case 'solid':
      return { color: normalized(fill.color), dropped: false };
    case 'gradient': {
      const middle = fill.stops[Math.floor(fill.stops.length / 2)];
      return middle ? { color: normalized(middle.color), dropped: false } : { dropped: true };
    }
    case 'pattern':
      return { color: normalized(fill.bg || fill.fg), dropped: false };
    default:
      return { dropped: true };
  }
}

/** Mixes a transparent color with the one below it, for objects that don't support transparency. */
export function opaqueColor(color: string, below: string): string {
  const alpha = color.length > 7 ? Number.parseInt(color.slice(7), 16) / 255 : 1;
  return mixColors(color, alpha, below);
}

/** Some parts of a preset shape are lighter or darker than the rest, like the sides of a cube. */
export function partColor(color: string, part: PresetPath['fill']): string {
  const alpha = color.slice(7);
  const changed = {
    norm: color.slice(0, 7),
    none: 'transparent',
    lighten: lightenColor(color, 0.6),
    lightenLess: lightenColor(color, 0.8),
    darken: shadeColor(color, 0.6),
    darkenLess: shadeColor(color, 0.8),
  }[part];
  return changed === 'transparent' ? changed : changed + alpha;
}
