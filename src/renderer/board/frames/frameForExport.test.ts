// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { addFrameAroundContent } from './frameForExport.ts';

const node = (id: string, x: number): BoardNode => ({
  ...{ id, type: 'mediaNode', data: {} },
  ...{ position: { x, y: 100 }, style: { width: 200, height: 100 } },
});

test.each([
  ['everything', [], ['sofa', 'lamp'], { width: 696, height: 196 }],
  ['the selection', ['lamp'], ['lamp'], { width: 296, height: 196 }],
])('adds a frame around %s', (_case, selected, members, style) => {
  const backEnd = createMemoryBackEnd({ boardId: 'b', body: { nodes: [node('sofa', 0), node('lamp', 400)] } });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: selected });
  addFrameAroundContent(canvas);
  const { nodes } = canvas.content();
  const frame = nodes.find(({ type }) => type === 'frameNode');
  expect(frame?.style).toEqual(style);
  expect(nodes.filter(({ parentId }) => parentId === frame?.id).map(({ id }) => id)).toEqual(members);
});
