import { useState } from 'react';
import type { Point, Size } from '../../../../shared/board/model.ts';
import { clampZoom, type Viewport, zoomedAbout } from '../../../board/canvas/viewportControl.ts';

/** The visible part of a picture. Two viewers that share this object move together. */
export interface PictureView {
  viewport: Viewport;
  /** True if the whole picture is visible. It then stays fitted when the window is resized. */
  isFitted: boolean;
  set: (viewport: Viewport) => void;
  fit: () => void;
}

const ZOOM_STEP = 1.25;

export function usePictureView(): PictureView {
  const [viewport, setViewport] = useState<Viewport | null>(null);
  return {
    viewport: viewport ?? { x: 0, y: 0, zoom: 1 },
    isFitted: viewport === null,
    set: setViewport,
    fit: () => setViewport(null),
  };
}

/** The height of the buttons at the lower edge of the viewer, including their margins. */
const TOOLS_HEIGHT = 58;

/**
 * Fits the picture into the viewer. Small pictures are not enlarged beyond their own size, and the buttons don't cover
 * any part of the picture.
 */
export function fittedViewport(picture: Size, room: Size): Viewport {
  const free = Math.max(1, room.height - TOOLS_HEIGHT);
  const zoom = clampZoom(Math.min(1, room.width / picture.width, free / picture.height));
  const height = picture.height * zoom;
  return {
    x: (room.width - picture.width * zoom) / 2,
    y: Math.min((room.height - height) / 2, free - height),
    zoom,
  };
}

export function zoomedBy(viewport: Viewport, steps: number, anchor: Point): Viewport {
  return zoomedAbout(viewport, clampZoom(viewport.zoom * ZOOM_STEP ** steps), anchor);
}

/** Keeps a part of the picture near the middle, so that the user can't lose it. */
export function keptInView({ x, y, zoom }: Viewport, picture: Size, room: Size): Viewport {
  const within = (start: number, length: number, space: number) =>
    Math.min(space / 2, Math.max(space / 2 - length * zoom, start));
  return { x: within(x, picture.width, room.width), y: within(y, picture.height, room.height), zoom };
}
