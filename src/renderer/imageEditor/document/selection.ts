/** The selected part of a document, in document pixels. */

import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { Canvas } from './surfaces.ts';

export type Selection =
  | ({ kind: 'rect' | 'ellipse' } & Rect)
  | { kind: 'polygon'; points: readonly Point[] }
  /** `mask` covers the box, and its alpha channel is the selection. `outline` is an SVG path in document pixels. */
  | ({ kind: 'pixels'; mask: Canvas; outline: string } & Rect);

/** Returns the outline as the `d` attribute of an SVG path. */
export function selectionOutlinePath(selection: Selection): string {
  if (selection.kind === 'pixels') return selection.outline;
  if (selection.kind === 'polygon') return closedPath(selection.points);
  const { x, y, width, height } = selection;
  const [right, bottom] = [x + width, y + height];
  if (selection.kind === 'rect') {
    return closedPath([
      { x, y },
      { x: right, y },
      { x: right, y: bottom },
      { x, y: bottom },
    ]);
  }
  const [middle, radii] = [y + height / 2, `${width / 2} ${height / 2}`];
  return `M${x} ${middle}A${radii} 0 0 1 ${right} ${middle}A${radii} 0 0 1 ${x} ${middle}Z`;
}

function closedPath(points: readonly Point[]): string {
  return points.length === 0 ? '' : `M${points.map(({ x, y }) => `${x} ${y}`).join('L')}Z`;
}
