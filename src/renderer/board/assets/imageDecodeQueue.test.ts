import { expect, test, vi } from 'vitest';
import { createImageDecodeQueue } from './imageDecodeQueue.ts';

const settled = () => new Promise((resolve) => setTimeout(resolve));

test('decodes images one at a time by priority and skips canceled requests', async () => {
  const decoded: string[] = [];
  const frames: (() => void)[] = [];
  const { requestImage } = createImageDecodeQueue({
    decode: async (src) => {
      decoded.push(src);
      return src as never;
    },
    nextFrame: (go) => void frames.push(go),
  });
  let wanted = true;
  const first = requestImage({ src: 'first', priority: 9 });
  const others = [5, 1, 3].map((priority) => requestImage({ src: `p${priority}`, priority }));
  const forgotten = requestImage({ src: 'forgotten', priority: 0, isCurrent: () => wanted });
  wanted = false;
  await first;
  expect(decoded).toEqual(['first']);
  for (let frame = 0; frame < 4; frame += 1) {
    frames.shift()?.();
    await settled();
  }
  expect(decoded).toEqual(['first', 'p1', 'p3', 'p5']);
  expect(await forgotten).toBeNull();
  expect(await Promise.all(others)).toEqual(['p5', 'p1', 'p3']);
});

test('retries an image that cannot be decoded, then rejects and goes on with the next one', async () => {
  const decode = vi.fn(async (src: string) => {
    if (src === 'broken') throw new Error('not an image');
    return src as never;
  });
  const { requestImage } = createImageDecodeQueue({ decode, nextFrame: (go) => go() });
  const broken = expect(requestImage({ src: 'broken', priority: 1, retries: 2 })).rejects.toThrow('decode failed');
  expect(await requestImage({ src: 'sound', priority: 2 })).toBe('sound');
  await broken;
  expect(decode).toHaveBeenCalledTimes(4);
});
