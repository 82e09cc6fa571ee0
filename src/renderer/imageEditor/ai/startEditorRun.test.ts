import { expect, test, vi } from 'vitest';
import { maskFileOf } from './startEditorRun.ts';

test('fills overlapping areas separately, so that they do not cancel each other', async () => {
  const pen = { fillRect() {}, scale() {}, translate() {}, fill: vi.fn() };
  vi.stubGlobal(
    'Path2D',
    class {
      readonly path: string;
      constructor(path: string) {
        this.path = path;
      }
    },
  );
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => pen;
      convertToBlob = async () => new Blob();
    },
  );
  const size = { width: 40, height: 20 };
  await maskFileOf(['sofa', 'cushion'], { size, box: { x: 0, y: 0, ...size } });
  expect(pen.fill.mock.calls).toEqual([[{ path: 'sofa' }], [{ path: 'cushion' }]]);
});
