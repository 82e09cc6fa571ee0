/** Draws pen marks into copied photos. Pages and other programs can't show strokes on a photo, and would lose them. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { FlowStroke } from '../../../shared/board/model.ts';
import { createScene } from '../canvas/scene.ts';
import { drawnLine, paintLines, strokesOfDrawing } from '../nodes/drawing/drawings.ts';
import { marksOn } from '../strokes/marks.ts';
import { type BoardClip, isImage } from './boardClip.ts';

export interface ImageMarks {
  /** The place of the image on the board. */
  place: Rect;
  strokes: readonly FlowStroke[];
}

/** Returns the marks by the id of their image. Images without marks are not included. */
export function marksOnImages({ nodes, strokes }: Pick<BoardClip, 'nodes' | 'strokes'>): Map<string, ImageMarks> {
  const { items } = createScene(nodes);
  const drawings = items.filter(({ node }) => node.type === 'drawNode');
  const combined = drawings.flatMap((item) => strokesOfDrawing(item.node, item));
  const images = items.filter(({ node }) => isImage(node));
  const marks = Map.groupBy(marksOn(images, [...strokes, ...combined]), ([, item]) => item);
  return new Map([...marks].map(([place, on]) => [place.id, { place, strokes: on.map(([stroke]) => stroke) }]));
}

/** `surface` shows the image as it is on the board, in any size. */
export function drawMarks(surface: OffscreenCanvas, { place, strokes }: ImageMarks): void {
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  // On the board, an image with other proportions than its node is cut off at two sides.
  const scale = Math.min(surface.width / place.width, surface.height / place.height);
  const x = surface.width / 2 - (place.x + place.width / 2) * scale;
  const y = surface.height / 2 - (place.y + place.height / 2) * scale;
  pen.setTransform(scale, 0, 0, scale, x, y);
  paintLines(pen, strokes.map(drawnLine));
}
