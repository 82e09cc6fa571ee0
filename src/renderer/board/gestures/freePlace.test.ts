// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { overlaps } from '../../../shared/board/geometry/rects.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { findFreePlace } from './freePlace.ts';

it.each(['images', 'documents'])('finds a place beside %s that are still being saved', (kind) => {
  const image = { x: -180, y: -120, width: 360, height: 240 };
  const state = { getState: () => ({ arriving: kind === 'images' ? [{ item: image }] : [] }) };
  const assets = { documents: { arriving: { getState: () => (kind === 'documents' ? [image] : []) } } };
  const storedScene = () => ({ items: [], frames: [] });
  const canvas = { state, storedScene, assets, viewport: { visible: () => ({ x: 0, y: 0, width: 0, height: 0 }) } };
  const size = { width: 240, height: 320 };
  const place = findFreePlace(canvas as unknown as BoardCanvasCore, size, { x: 0, y: 0 });
  expect(overlaps({ ...place, ...size }, image)).toBe(false);
});
