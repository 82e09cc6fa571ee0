import { expect, test } from 'vitest';
import { contains, overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { freeInView } from '../../board/canvas/freePlaces.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { placeAgain, placeBeside } from './places.ts';

const nodeAt = (id: string, type: string, { x, y, width, height }: Rect, parentId?: string): BoardNode => ({
  id,
  type,
  position: { x, y },
  style: { width, height },
  data: {},
  ...(parentId && { parentId }),
});
const PICTURE = { x: 100, y: 100, width: 300, height: 200 };
const picture = nodeAt('picture', 'mediaNode', PICTURE);

function open(nodes: BoardNode[], zoom = 1) {
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes } }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.viewport.setFrame({ x: 0, y: 0, width: 1000, height: 800 });
  canvas.viewport.set({ x: 0, y: 0, zoom });
  const { scene } = canvas.state.getState();
  const source = scene.byId.get('picture');
  if (!source) throw new Error('The board has no picture');
  return { canvas, scene, source };
}

test.each<[string, BoardNode[], string | undefined]>([
  ['beside a close neighbor', [picture, nodeAt('n', 'textNode', { x: 745, y: 90, width: 90, height: 30 })], undefined],
  [
    'in the frame of its source',
    [
      nodeAt('frame', 'frameNode', { x: 0, y: 0, width: 900, height: 400 }),
      nodeAt('picture', 'mediaNode', PICTURE, 'frame'),
    ],
    'frame',
  ],
  [
    'outside a frame that is too small',
    [
      nodeAt('frame', 'frameNode', { x: 0, y: 0, width: 650, height: 400 }),
      nodeAt('picture', 'mediaNode', PICTURE, 'frame'),
    ],
    undefined,
  ],
  [
    'outside the frame of other pictures',
    [picture, nodeAt('frame', 'frameNode', { x: 420, y: 0, width: 900, height: 900 })],
    undefined,
  ],
  [
    'near its source on a crowded board',
    Array.from({ length: 60 }, (_, index) =>
      nodeAt(index === 20 ? 'picture' : `p${index}`, 'mediaNode', {
        ...PICTURE,
        x: 100 + (index % 20) * 340,
        y: 100 + Math.floor(index / 20) * 240,
      }),
    ),
    undefined,
  ],
])('places a result %s', (_case, nodes, parentId) => {
  const { canvas, scene, source } = open(nodes);
  const { rect, ...place } = placeBeside(canvas, source);
  const { x = 0, y = 0 } = scene.byId.get(place.parentId ?? '') ?? {};
  const result = { ...rect, x: rect.x + x, y: rect.y + y };
  expect(place.parentId).toBe(parentId);
  const covered = scene.items.filter((item) => overlaps(item, result) && !contains(item, result));
  expect(covered).toEqual([]);
  expect(Math.hypot(result.x - source.x, result.y - source.y)).toBeLessThan(1_000);
});

test('does not place a new picture across the edge of a frame', () => {
  const { canvas, scene } = open([picture, nodeAt('frame', 'frameNode', { x: 500, y: 0, width: 300, height: 900 })]);
  const free = freeInView(canvas, { width: 360, height: 360 });
  expect(scene.items.filter((item) => overlaps(item, free))).toEqual([]);
});

test('places a result beside earlier ones, also after the user has left the board', () => {
  const { canvas, source } = open([picture]);
  canvas.dispose();
  const { rect } = placeBeside(canvas, source);
  canvas.edit([{ type: 'nodes.add', nodes: [nodeAt('result', 'mediaNode', rect)] }]);
  expect(overlaps(placeBeside(canvas, source).rect, rect)).toBe(false);
  const first = freeInView(canvas, { width: 360, height: 360 });
  canvas.edit([{ type: 'nodes.add', nodes: [nodeAt('from history', 'mediaNode', first)] }]);
  expect(overlaps(freeInView(canvas, { width: 360, height: 360 }), first)).toBe(false);
});

test('keeps the view while the user is dragging', () => {
  const { canvas, source } = open([picture], 2.5);
  const before = canvas.viewport.get();
  canvas.isGestureRunning.current = true;
  placeBeside(canvas, source);
  expect(canvas.viewport.get()).toEqual(before);
});

test.each([0.5, 1, 2.5])('keeps the source in view at zoom %d', (zoom) => {
  const { canvas, source } = open([picture], zoom);
  const { rect } = placeBeside(canvas, source);
  const seen = canvas.viewport.visible();
  expect([contains(seen, source), contains(seen, rect)]).toEqual([true, true]);
  expect(canvas.viewport.get().zoom).toBeLessThanOrEqual(zoom);
});

test('starts a refused run again at its place, or beside the result that has taken it since', () => {
  const frame = nodeAt('frame', 'frameNode', { x: 100, y: 0, width: 900, height: 400 });
  const rect = { x: 20, y: 20, width: 300, height: 200 };
  const placeWith = (...nodes: BoardNode[]) => {
    const { board } = open([picture, frame, ...nodes]).canvas;
    return placeAgain({ kind: 'node', board, rect: { ...rect, x: 420 }, parentId: 'frame' });
  };
  expect(placeWith()).toMatchObject({ rect: { ...rect, x: 420 }, parentId: 'frame' });
  const taken = placeWith(nodeAt('result', 'mediaNode', { ...rect, x: 420 }, 'frame'));
  expect(taken).toMatchObject({ rect: { x: expect.any(Number), y: 20 } });
  expect(taken.rect.x).toBeGreaterThan(720);
});
