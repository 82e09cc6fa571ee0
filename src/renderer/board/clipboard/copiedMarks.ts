/** Draws copied pen marks into images. Pages and other programs can't show strokes, and would lose them. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke } from '../../../shared/board/model.ts';
import { createScene, type SceneItem } from '../canvas/scene.ts';
import { createDrawNode, drawingOf, drawnLine, paintLines, strokesOfDrawing } from '../nodes/drawing/drawings.ts';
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
  const images = items.filter(({ node }) => isImage(node));
  const marks = Map.groupBy(marksOn(images, withDrawings(strokes, items)), ([, item]) => item);
  return new Map([...marks].map(([place, on]) => [place.id, { place, strokes: on.map(([stroke]) => stroke) }]));
}

/** Returns everything that was drawn beside the other copied items as one drawing, or null if there is nothing. */
export function sketchOf({ nodes, strokes }: Pick<BoardClip, 'nodes' | 'strokes'>): BoardNode | null {
  const { items } = createScene(nodes);
  const others = items.filter(({ node }) => node.type !== 'drawNode' && node.type !== 'frameNode');
  const all = withDrawings(strokes, items);
  const marks = marksOn(others, all);
  return createDrawNode(all.filter((stroke) => !marks.has(stroke)));
}

function withDrawings(strokes: readonly FlowStroke[], items: readonly SceneItem[]): FlowStroke[] {
  const drawings = items.filter(({ node }) => node.type === 'drawNode');
  return [...strokes, ...drawings.flatMap((item) => strokesOfDrawing(item.node, item))];
}

/** In pixels. A sketch can cover a large part of the board. */
const LONGEST_SIDE = 2048;
/** Pixels for each unit of the board, so that thin lines stay sharp in print. */
const SHARPNESS = 2;

export function drawSketch(sketch: BoardNode): OffscreenCanvas {
  const { width, height, lines } = drawingOf(sketch);
  const scale = Math.min(SHARPNESS, LONGEST_SIDE / Math.max(width, height));
  const surface = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  pen.setTransform(scale, 0, 0, scale, 0, 0);
  paintLines(pen, lines);
  return surface;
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
