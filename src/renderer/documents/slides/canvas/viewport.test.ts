import type { Canvas, TMat2D } from 'fabric';
import { expect, test } from 'vitest';
import { createViewport } from './viewport.ts';

test('restores the zoom of each page', () => {
  const canvas = {
    width: 880,
    height: 680,
    viewportTransform: [1, 0, 0, 1, 0, 0],
    on() {},
    setViewportTransform: (next: TMat2D) => Object.assign(canvas, { viewportTransform: next }),
    zoomToPoint: (_at: unknown, zoom: number) => canvas.setViewportTransform([zoom, 0, 0, zoom, 5, 6]),
  };
  const view = createViewport(canvas as unknown as Canvas, () => {});
  const show = (page: string) => {
    view.showPage({ width: 800, height: 600 }, page);
    return view.get();
  };
  const fitted = { zoom: 1, panX: 40, panY: 40 };
  expect(show('plan')).toEqual(fitted);
  view.zoomTo(3);
  expect(show('elevation')).toEqual(fitted);
  expect(show('plan')).toEqual({ zoom: 3, panX: 5, panY: 6 });
  view.showWhole();
  expect([show('elevation'), show('plan')]).toEqual([fitted, fitted]);
});
