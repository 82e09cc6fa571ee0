/** Calculates which part of the document the canvas shows. */
import type { Point, Size } from '../../../shared/board/model.ts';

/** `x` and `y` are the position of the document's upper left corner on the canvas, in CSS pixels. */
export interface View extends Point {
  zoom: number;
}

const MIN_ZOOM = 0.01;
const MAX_ZOOM = 32;
export const ZOOM_STEP = 1.25;
const MARGIN = 24;
/** The part of the document that always stays visible when the user scrolls, in CSS pixels. */
const KEPT = 40;

export function fittedView({ width, height }: Size, room: Size): View {
  const space = { width: Math.max(1, room.width - 2 * MARGIN), height: Math.max(1, room.height - 2 * MARGIN) };
  const zoom = clampZoom(Math.min(1, space.width / width, space.height / height));
  return { x: Math.round((room.width - width * zoom) / 2), y: Math.round((room.height - height * zoom) / 2), zoom };
}

export function clampZoom(zoom: number): number {
  return Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom));
}

/** Zooms, and keeps the point of the document under `anchor` at the same position. */
export function zoomedTo(view: View, zoom: number, anchor: Point): View {
  const next = clampZoom(zoom);
  const factor = next / view.zoom;
  return { x: anchor.x - (anchor.x - view.x) * factor, y: anchor.y - (anchor.y - view.y) * factor, zoom: next };
}

export function keptInView({ x, y, zoom }: View, { width, height }: Size, room: Size): View {
  const within = (start: number, length: number, space: number) =>
    Math.min(space - KEPT, Math.max(KEPT - length * zoom, start));
  return { x: within(x, width, room.width), y: within(y, height, room.height), zoom };
}

export function toDocument({ x, y, zoom }: View, point: Point): Point {
  return { x: (point.x - x) / zoom, y: (point.y - y) / zoom };
}

export function toCanvas({ x, y, zoom }: View, point: Point): Point {
  return { x: point.x * zoom + x, y: point.y * zoom + y };
}
