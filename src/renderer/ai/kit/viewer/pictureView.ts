import { useState } from 'react';
import type { Point, Size } from '../../../../shared/board/model.ts';
import { clampZoom, type Viewport, zoomedAbout } from '../../../board/canvas/viewportControl.ts';

/** Which part of a picture is shown. Two viewers with the same view move together. */
export interface PictureView {
  viewport: Viewport;
  /** The picture is shown as a whole, also after the window has changed its size. */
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

/** The buttons over the lower edge of the viewer, with the space around them. */
const TOOLS_HEIGHT = 58;

/** Small pictures are not enlarged to more than their own size. The buttons cover no part that somebody may want to paint on. */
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

/** At least a part of the picture stays in the middle, so that nobody loses it. */
export function keptInView({ x, y, zoom }: Viewport, picture: Size, room: Size): Viewport {
  const within = (start: number, length: number, space: number) =>
    Math.min(space / 2, Math.max(space / 2 - length * zoom, start));
  return { x: within(x, picture.width, room.width), y: within(y, picture.height, room.height), zoom };
}
