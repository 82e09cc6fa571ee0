// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { coreFeature } from '../coreFeature.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';

const node = (id: string, x: number, size = 100): BoardNode => ({
  id,
  type: 'mediaNode',
  data: {},
  position: { x, y: 0 },
  style: { width: size, height: size },
});
const SOFA = { x: 50, y: 50 };
const LAMP = { x: 450, y: 50 };
const FREE = { x: 250, y: 300 };

test.each([
  ['an edge between two items', SOFA, LAMP, { edges: 1, arrows: 0 }],
  ['an arrow from an item to a free place', SOFA, FREE, { edges: 0, arrows: 1 }],
  ['an arrow between free places', FREE, { x: 600, y: 400 }, { edges: 0, arrows: 1 }],
  ['an arrow within one item', SOFA, { x: 90, y: 90 }, { edges: 0, arrows: 1 }],
  ['an arrow from a note to a place on the photo below it', { x: 410, y: 10 }, LAMP, { edges: 0, arrows: 1 }],
  ['nothing if an item is only clicked', SOFA, { x: 51, y: 50 }, { edges: 0, arrows: 0 }],
])('the connection tool draws %s', (_case, from, to, drawn) => {
  const backEnd = createMemoryBackEnd({
    boardId: 'b',
    body: { nodes: [node('sofa', 0), node('lamp', 400), node('note', 400, 20)] },
  });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  const event = new MouseEvent('pointerdown') as PointerEvent;
  const gesture = canvas.features.tools.find(({ id }) => id === 'connect')?.gesture?.({ canvas, point: from, event });
  gesture?.move(to, event);
  gesture?.end(event);
  const { edges, nodes } = canvas.content();
  expect({ edges: edges.length, arrows: nodes.filter(({ type }) => type === 'shapeNode').length }).toEqual(drawn);
});
