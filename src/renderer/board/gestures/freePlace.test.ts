// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { overlaps } from '../../../shared/board/geometry/rects.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { type BoardCanvasCore, createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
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

it.each([
  ['beside a frame whose border is in the middle of the window', 0, false],
  ['inside a frame that fills the window', -2000, true],
])('puts a new node %s', (_case, left, isInside) => {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const { x, y, width, height } = canvas.viewport.visible();
  const area = { x: x + width / 2 + left, y: y + height / 2 - 2000, width: 4000, height: 4000 };
  const style = { width: area.width, height: area.height };
  canvas.edit([{ type: 'nodes.add', nodes: [{ id: 'frame', type: 'frameNode', position: area, style, data: {} }] }]);
  const size = { width: 240, height: 320 };
  expect(overlaps({ ...findFreePlace(canvas, size), ...size }, area)).toBe(isInside);
});
