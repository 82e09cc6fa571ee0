import { expect, it } from 'vitest';
import { edgeEnds } from './boardEdges.ts';

const sofa = { x: 0, y: 0, width: 100, height: 60 };

it.each([
  ['horizontal', { x: 200, y: 30 }, { x: 100, y: 30 }],
  ['vertical', { x: 50, y: 200 }, { x: 50, y: 60 }],
  ['diagonal', { x: 250, y: 150 }, { x: 100, y: 60 }],
  ['empty', { x: 50, y: 30 }, { x: 50, y: 30 }],
])('ends a new %s edge at the pointer', (_direction, pointer, from) => {
  expect(edgeEnds(sofa, { ...pointer, width: 0, height: 0 })).toEqual({ from, to: pointer });
});
