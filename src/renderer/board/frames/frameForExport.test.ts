// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { BoardNode, FlowStroke } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import type { BoardDocuments } from '../files/boardDocuments.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { frameExport, openFrameExport } from './frameExportState.ts';
import { countArrivingOn } from './frameForExport.ts';

const _node = (id: string, x: number): BoardNode => ({
  id,
  type: 'mediaNode',
  data: {},
  position: { x, y: 100 },
  style: { width: 200, height: 100 },
});

const openCanvas = (nodes: BoardNode[], flowStrokes: FlowStroke[] = []) => {
  const backEnd = createMemoryBackEnd({ boardId: 'b', body: { nodes, flowStrokes } });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  return createCanvas({ board, assets: createMemoryAssets(), features: [] });
};

const _strokeAt = (x: number): FlowStroke => ({
  id: 'line',
  points: [
    { x, y: 0 },
    { x: x + 50, y: 50 },
  ],
});

const room: BoardNode = {
  id: 'room',
  type: 'frameNode',
  data: {},
  position: { x: 0, y: 0 },
  style: { width: 800, height: 400 },
};

test('counts the images and documents that are still being added on a frame', () => {
  const canvas = openCanvas([room]);
  const areaAt = (x: number) => ({ id: `at ${x}`, x, y: 0, width: 100, height: 100 });
  const images = [100, 900].map((x) => ({ item: { ...areaAt(x), frame: false }, preview: null }));
  canvas.state.setState({ arriving: images });
  canvas.assets.documents = { arriving: createStore(() => [areaAt(300), areaAt(1200)]) } as unknown as BoardDocuments;
  expect(countArrivingOn(canvas, canvas.state.getState().scene.frames)).toBe(2);
});

test.each<[string, Record<string, [x: number, y: number, height: number]>]>([
  // The names are in the expected order.
  ['a short frame that starts a little higher', { plan: [0, 60, 1080], legend: [2000, 0, 100] }],
  ['two frames beside a tall one', { tall: [0, 0, 1080], first: [2010, 0, 500], second: [2000, 520, 500] }],
  ['rows of different heights', { a: [0, 0, 1080], b: [2000, 0, 1500], c: [0, 1150, 1080], d: [2000, 1600, 1080] }],
  ['rows that overlap a little', { a: [0, 0, 1000], b: [2000, 50, 1000], c: [0, 980, 1000], d: [2000, 1020, 1000] }],
])('exports %s in reading order', (_case, places) => {
  const frames = Object.entries(places).map(([id, [x, y, height]]): BoardNode => {
    return { id, type: 'frameNode', data: {}, position: { x, y }, style: { width: 1920, height } };
  });
  openFrameExport(openCanvas(frames.toReversed()));
  expect(frameExport.getState().open?.frames.map(({ id }) => id)).toEqual(Object.keys(places));
});
