/*
 * Checks that repairing parents moves just the necessary nodes to the board, even if frames are
 * nested very deeply.
 */
import { expect, test } from 'vitest';
import { repairParents } from './nodeTree.ts';

const frame = (id: string, parentId?: string) => ({
  ...{ id, type: 'frameNode', position: { x: 0, y: 0 }, data: {} },
  ...(parentId && { parentId }),
});

test('frees lost nodes and the first node of each cycle, also beside thousands of nested frames', () => {
  const nested = Array.from({ length: 20_000 }, (_, level) =>
    frame(`level ${level}`, level ? `level ${level - 1}` : ''),
  );
  // `inside` leads into the cycle but isn't part of it, so it keeps its parent. `a` comes before
  // `b`.
  const broken = [frame('lost', 'gone'), frame('inside', 'b'), frame('a', 'b'), frame('b', 'a')];
  const outside = repairParents([...nested, ...broken]).filter(({ parentId }) => !parentId);
  expect(outside.map(({ id }) => id)).toEqual(['level 0', 'lost', 'a']);
});
