// @vitest-environment jsdom
import { Group, Rect } from 'fabric';
import { expect, test } from 'vitest';
import './directDrawing.ts';

const part = (left: number, width: number) =>
  new Rect({ originX: 'left', originY: 'top', left, top: 0, width, height: 10, strokeWidth: 0 });

test.each([
  ['sharply in a group that starts between two pixels', 1, [part(0.5, 2), part(5, 10)], { 4: 0, 5: 255 }],
  ['without showing through each other if they are transparent', 0.5, [part(0, 10), part(5, 10)], { 2: 128, 7: 128 }],
])('draws objects %s', (_case, opacity, parts, expected) => {
  const surface = Object.assign(document.createElement('canvas'), { width: 20, height: 10 });
  const pen = surface.getContext('2d');
  new Group(parts, { opacity }).render(pen as CanvasRenderingContext2D);
  for (const [x, alpha] of Object.entries(expected)) {
    expect(pen?.getImageData(Number(x), 5, 1, 1).data[3]).toBeCloseTo(alpha, -1);
  }
});
