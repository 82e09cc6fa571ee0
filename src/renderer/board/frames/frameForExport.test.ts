// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { overlaps } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import type { BoardDocuments } from '../files/boardDocuments.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { frameExport, openFrameExport } from './frameExportState.ts';
import { addFrameAroundContent, countArrivingOn, hasContentOutsideFrames } from './frameForExport.ts';

const node = (id: string, x: number): BoardNode => ({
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

test.each([
  ['everything', [], ['sofa', 'lamp'], { width: 696, height: 196 }],
  ['the selection', ['lamp'], ['lamp'], { width: 296, height: 196 }],
])('adds a frame around %s', (_case, selected, members, style) => {
  const canvas = openCanvas([node('sofa', 0), node('lamp', 400)]);
  canvas.select({ nodes: selected });
  addFrameAroundContent(canvas);
  const { nodes } = canvas.content();
  const frame = nodes.find(({ type }) => type === 'frameNode');
  expect(frame?.style).toEqual(style);
  expect(nodes.filter(({ parentId }) => parentId === frame?.id).map(({ id }) => id)).toEqual(members);
});

test('shows the whole frame while the user types its name', () => {
  const canvas = openCanvas([node('sofa', -300), node('lamp', 900)]);
  canvas.viewport.setFrame({ x: 0, y: 0, width: 800, height: 600 });
  addFrameAroundContent(canvas, { editsText: true });
  const { x, width } = canvas.viewport.visible();
  expect(x).toBeLessThan(-348);
  expect(x + width).toBeGreaterThan(1_148);
});

const strokeAt = (x: number): FlowStroke => ({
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

test.each([
  ['stays in the frame of the items', ['sofa', 'lamp'], 'room'],
  ['takes in items of different frames', ['sofa', 'chair'], undefined],
])('a frame around the selection %s', (_case, selected, parentId) => {
  const inRoom = [node('sofa', 10), node('lamp', 300)].map((item) => ({ ...item, parentId: 'room' }));
  const canvas = openCanvas([room, ...inRoom, node('chair', 900)]);
  canvas.select({ nodes: selected });
  addFrameAroundContent(canvas);
  const { nodes } = canvas.content();
  const frame = nodes.find(({ id, type }) => type === 'frameNode' && id !== 'room');
  expect(frame?.parentId).toBe(parentId);
  expect(nodes.filter((item) => item.parentId === frame?.id).map(({ id }) => id)).toEqual(selected);
  canvas.board.undo();
  expect(canvas.content().nodes).toEqual([room, ...inRoom, node('chair', 900)]);
});

test.each([
  ['a locked item on a frame', [{ ...node('plan', 100), data: { locked: true } }], [], false],
  ['an item beside the frame', [node('chair', 900)], [], true],
  ['a stroke on the frame', [], [strokeAt(100)], false],
  ['a stroke beside the frame', [], [strokeAt(900)], true],
])('knows whether %s is missing in the export', (_case, nodes, strokes, isMissing) => {
  expect(hasContentOutsideFrames(openCanvas([room, ...nodes], strokes))).toBe(isMissing);
});

test('counts the images and documents that are still being added on a frame', () => {
  const canvas = openCanvas([room]);
  const areaAt = (x: number) => ({ id: `at ${x}`, x, y: 0, width: 100, height: 100 });
  const images = [100, 900].map((x) => ({ item: { ...areaAt(x), frame: false }, preview: null }));
  canvas.state.setState({ arriving: images });
  canvas.assets.documents = { arriving: createStore(() => [areaAt(300), areaAt(1200)]) } as unknown as BoardDocuments;
  expect(countArrivingOn(canvas, canvas.state.getState().scene.frames)).toBe(2);
});

test.each([
  ['the selection', ['sofa', 'lamp']],
  ['everything', []],
])('a locked floor plan does not cover the items in a frame around %s', (_case, selected) => {
  const plan = { ...node('plan', 0), data: { locked: true }, style: { width: 2000, height: 900 } };
  const canvas = openCanvas([plan, node('sofa', 100), node('lamp', 400)]);
  canvas.select({ nodes: selected });
  addFrameAroundContent(canvas);
  const order = canvas.state.getState().scene.items.map(({ id }) => id);
  expect(order.indexOf('plan')).toBeLessThan(order.indexOf('sofa'));
});

test.each([
  ['next to the selection', [node('sofa', 0), node('lamp', 210)]],
  ['next to the selection, on another frame', [room, node('sofa', 0), node('lamp', 210)]],
  ['on the selection', [node('sofa', 0), node('lamp', 50)]],
])('a frame around the selection does not cover an item %s', (_case, nodes) => {
  const canvas = openCanvas(nodes);
  canvas.select({ nodes: ['sofa'] });
  addFrameAroundContent(canvas);
  expect(canvas.state.getState().scene.items.at(-1)?.id).toBe('lamp');
});

test('frames around neighboring items do not overlap', () => {
  const canvas = openCanvas([node('sofa', 0), node('lamp', 224)]);
  for (const id of ['sofa', 'lamp']) {
    canvas.select({ nodes: [id] });
    addFrameAroundContent(canvas);
  }
  const [first, second] = canvas.state.getState().scene.frames;
  expect(first && second && overlaps(first, second)).toBe(false);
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
