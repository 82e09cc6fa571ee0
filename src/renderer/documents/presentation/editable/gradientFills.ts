/** Converts gradients to the form that the canvas stores with an object. */
import type { PresetPath } from '../geometry/presetGeometry.ts';
import type { GradientFill } from '../model/appearance.ts';
import { partColor } from './fillColors.ts';
import type { OverlayGradient } from './overlayObjects.ts';
import { rounded } from './placement.ts';

interface Area {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * `shape` is the area that the gradient covers, and `drawn` the bounding box of the part to fill. The canvas counts the
 * coordinates from the corner of that box.
 */
export function overlayGradient(
  { stops, angle = 0, scaled, path, fillTo }: GradientFill,
  part: PresetPath['fill'],
  { shape, drawn }: { shape: Pick<Area, 'w' | 'h'>; drawn: Area },
): OverlayGradient {
  const { w, h } = shape;
  const look = {
    colorStops: stops.map(({ pos, color }) => ({ offset: pos, color: partColor(color, part) })),
    offsetX: 0,
    offsetY: 0,
    gradientUnits: 'pixels' as const,
  };
  const at = (x: number, y: number) => [rounded(x - drawn.x), rounded(y - drawn.y)] as const;
  if (path) {
    const { l, t, r, b } = fillTo ?? { l: 0.5, t: 0.5, r: 0.5, b: 0.5 };
    const center = { x: ((l + 1 - r) / 2) * w, y: ((t + 1 - b) / 2) * h };
    const radius = Math.hypot(Math.max(center.x, w - center.x), Math.max(center.y, h - center.y));
    const [x, y] = at(center.x, center.y);
    return { ...look, type: 'radial', coords: { x1: x, y1: y, r1: 0, x2: x, y2: y, r2: rounded(radius) } };
  }
  const radians = (angle / 60_000 / 180) * Math.PI;
  // A scaled gradient is stretched with the shape, so that 45 degrees lead from corner to corner.
  const [dx, dy] = scaled ? [Math.cos(radians) / w, Math.sin(radians) / h] : [Math.cos(radians), Math.sin(radians)];
  const length = Math.hypot(dx, dy);
  const half = (Math.abs(dx) * w + Math.abs(dy) * h) / 2 / length;
  const [x, y] = [(dx / length) * half, (dy / length) * half];
  const [x1, y1] = at(w / 2 - x, h / 2 - y);
  const [x2, y2] = at(w / 2 + x, h / 2 + y);
  return { ...look, type: 'linear', coords: { x1, y1, x2, y2 } };
}
