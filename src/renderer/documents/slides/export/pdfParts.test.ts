import { expect, test, vi } from 'vitest';
import { createMediaReader, withPageReadTimeout } from './pageReads.ts';

test('settles with the page, the cancellation or the timeout, whichever comes first', async () => {
  vi.useFakeTimers();
  const never = new Promise<never>(() => {});
  const late = expect(withPageReadTimeout(never)).rejects.toThrow('drawing_pdf_export_page_read_timeout');
  await vi.advanceTimersByTimeAsync(30_000);
  await late;
  await expect(withPageReadTimeout('page', AbortSignal.abort())).rejects.toMatchObject({ name: 'AbortError' });
  expect(await withPageReadTimeout('page')).toBe('page');
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test('waits for images that are still being downloaded, but only once for lost ones', async () => {
  vi.useFakeTimers();
  const arrivals: Record<string, number> = { photo: Date.now() + 20_000, plan: Date.now() + 45_000 };
  const read = createMediaReader(async (mediaId) => {
    if (Date.now() < (arrivals[mediaId] ?? Infinity)) throw new Error('ENOENT');
    return mediaId;
  }, new AbortController().signal);
  const lost = expect(read('lost')).rejects.toThrow('ENOENT');
  const arrived = Promise.all([read('photo'), read('plan')]);
  await vi.advanceTimersByTimeAsync(90_000);
  expect(await arrived).toEqual(['photo', 'plan']);
  await lost;
  await expect(read('also lost')).rejects.toThrow('ENOENT');
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
