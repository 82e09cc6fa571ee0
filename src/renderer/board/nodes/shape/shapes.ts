/** The outlines that shapes can have, drawn into the size of their node. */
import type { Size } from '../../../../shared/board/model.ts';

export const SHAPES = ['rectangle', 'rounded', 'ellipse', 'triangle', 'diamond', 'line', 'arrow'] as const;
export type ShapeKind = (typeof SHAPES)[number];

export function normalizeShape(shape: unknown): ShapeKind {
  return SHAPES.find((known) => known === shape) ?? 'rectangle';
}

/** Lines have no inside. */
export function isOpenShape(shape: ShapeKind): boolean {
  return shape === 'line' || shape === 'arrow';
}

export function shapePath(shape: ShapeKind, { width, height }: Size, strokeWidth: number): string {
  const inset = strokeWidth / 2;
  const [left, top, right, bottom] = [inset, inset, Math.max(inset, width - inset), Math.max(inset, height - inset)];
  const [middleX, middleY] = [width / 2, height / 2];
  switch (shape) {
    case 'ellipse': {
      const [rx, ry] = [(right - left) / 2, (bottom - top) / 2];
      return `M${left} ${middleY}A${rx} ${ry} 0 1 1 ${right} ${middleY}A${rx} ${ry} 0 1 1 ${left} ${middleY}Z`;
    }
    case 'rounded': {
      const radius = Math.min(16, (right - left) / 2, (bottom - top) / 2);
      const corner = `a${radius} ${radius} 0 0 1`;
      return [
        `M${left + radius} ${top}H${right - radius}${corner} ${radius} ${radius}`,
        `V${bottom - radius}${corner} ${-radius} ${radius}H${left + radius}`,
        `${corner} ${-radius} ${-radius}V${top + radius}${corner} ${radius} ${-radius}Z`,
      ].join('');
    }
    case 'triangle':
      return `M${middleX} ${top}L${right} ${bottom}H${left}Z`;
    case 'diamond':
      return `M${middleX} ${top}L${right} ${middleY}L${middleX} ${bottom}L${left} ${middleY}Z`;
    case 'line':
      return `M${left} ${middleY}H${right}`;
    case 'arrow': {
      const head = Math.min(strokeWidth * 4 + 4, width / 2);
      return `M${left} ${middleY}H${right}M${right - head} ${middleY - head / 2}L${right} ${middleY}L${right - head} ${middleY + head / 2}`;
    }
    default:
      return `M${left} ${top}H${right}V${bottom}H${left}Z`;
  }
}

export const STROKE_DASHES: Readonly<Record<string, (width: number) => string>> = {
  solid: () => '',
  dashed: (width) => `${width * 4} ${width * 3}`,
  dotted: (width) => `0 ${width * 2.5}`,
};
