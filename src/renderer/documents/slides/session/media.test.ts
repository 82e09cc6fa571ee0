import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { callDrawings } from './drawingCalls.ts';
import { createDocumentMedia } from './media.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('shows an image that was still being downloaded as soon as it arrives', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let hasArrived = false;
  const ask = vi.fn(async () => {
    if (!hasArrived) throw new Error('ENOENT');
    return { buffer: new Uint8Array([1]), media: { mimeType: 'image/png' } };
  });
  const onArrival = vi.fn();
  const place = { documentSpace: { kind: 'personal' }, id: 'drawing_1' } as const;
  const media = createDocumentMedia(place, { ask: ask as unknown as typeof callDrawings, onArrival });
  expect(await media.address('plan')).toBeNull();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(onArrival).not.toHaveBeenCalled();
  hasArrived = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onArrival).toHaveBeenCalledOnce();
  expect(media.missing.size).toBe(0);
  expect(await media.address('plan')).toMatch(/^blob:/);
  const reads = ask.mock.calls.length;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(ask).toHaveBeenCalledTimes(reads);
});

test('shows the next image soon after the first of several has arrived', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const arrived = new Set<string>();
  const ask = vi.fn(async (_channel: string, { mediaId }: { mediaId: string }) => {
    if (!arrived.has(mediaId)) throw new Error('ENOENT');
    return { buffer: new Uint8Array([1]), media: { mimeType: 'image/png' } };
  });
  const onArrival = vi.fn();
  const place = { documentSpace: { kind: 'personal' }, id: 'drawing_1' } as const;
  const media = createDocumentMedia(place, { ask: ask as unknown as typeof callDrawings, onArrival });
  await Promise.all(['plan', 'photo'].map(media.address));
  await vi.advanceTimersByTimeAsync(120_000);
  for (const mediaId of ['plan', 'photo']) {
    arrived.add(mediaId);
    await vi.advanceTimersByTimeAsync(2_000);
  }
  expect(onArrival).toHaveBeenCalledTimes(2);
  expect(media.missing.size).toBe(0);
});
