// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { exportFrames } from './frameExport.ts';

const print = vi.fn(async (_channel: string, _request: { html: string }) => ({ success: true, base64: '' }));
vi.mock('../../bridge/index.ts', () => ({ invokeMain: (...request: Parameters<typeof print>) => print(...request) }));
vi.mock('../../platform/downloads/downloadActivity.ts', () => ({ saveDownload: async () => ({ success: true }) }));
vi.mock('../../platform/closing/holdWindowDuring.ts', () => ({ holdWindowDuring: (work: unknown) => work }));
vi.mock('./pageStyles.ts', () => ({ pageStyles: async () => '' }));

const settings = {
  options: { format: 'pdf', background: 'white', footer: false },
  projectName: 'House',
  unnamed: 'Frame',
  finishImports: async () => 0,
  tell: () => {},
  signal: new AbortController().signal,
} as const;
const frame = (id: string, x: number) => ({ id, x, y: 0, width: 100, height: 100, node: { id, data: {} } }) as never;

test('exports frames at their current place, without those that a colleague has deleted', async () => {
  const board = new Map<string, never>([['kitchen', frame('kitchen', 500)]]);
  const show = vi.fn(() => document.createElement('div'));
  const frames = [frame('kitchen', 0), frame('bathroom', 200)];
  await exportFrames({ ...settings, frames, find: (id) => board.get(id), show });
  expect(show.mock.calls).toEqual([[expect.objectContaining({ id: 'kitchen', x: 500 }), expect.any(Number)]]);
});

test('exports the images that are still being added to the board', async () => {
  const kitchen = frame('kitchen', 0);
  const show = vi.fn(() => document.createElement('div'));
  const { promise: added, resolve: finish } = Promise.withResolvers<number>();
  const missing = exportFrames({
    ...settings,
    frames: [kitchen],
    finishImports: () => added,
    find: () => kitchen,
    show,
  });
  await new Promise((resolve) => setTimeout(resolve));
  expect(show).not.toHaveBeenCalled();
  finish(3);
  expect(await missing).toBe(3);
});

test('counts cards that are still loading as missing, because their content is not exported', async () => {
  vi.useFakeTimers();
  const kitchen = frame('kitchen', 0);
  const show = () => {
    const content = document.createElement('div');
    content.innerHTML = '<div aria-busy="true"></div><div aria-busy="false"></div><div data-missing-picture></div>';
    return content;
  };
  const missing = exportFrames({ ...settings, frames: [kitchen], find: () => kitchen, show });
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  expect(await missing).toBe(2);
});

test.each([
  ['a4-landscape', { width: 1188, height: 840 }, [297, 210]],
  ['a4-landscape', { width: 594, height: 420 }, [297, 210]],
  ['a3-landscape', { width: 1680, height: 1188 }, [420, 297]],
  ['free', { width: 960, height: 540 }, [254, 142.9]],
])('prints the frame "%s" with the size %o on a page of %o mm', async (presetId, size, expected) => {
  const sheet = { id: 'sheet', x: 0, y: 0, ...size, node: { id: 'sheet', data: { presetId } } } as never;
  const show = vi.fn((_frame: unknown, _density: number) => document.createElement('div'));
  await exportFrames({ ...settings, frames: [sheet], find: () => sheet, show });
  const sides = /size:([\d.]+)px ([\d.]+)px/.exec(print.mock.lastCall?.[1].html ?? '')?.slice(1);
  expect(sides?.map((side) => Math.round((Number(side) / 96) * 254) / 10)).toEqual(expected);
  const pixels = size.width * (show.mock.lastCall?.[1] ?? 0);
  expect(Math.round((pixels / (expected[0] ?? 0)) * 25.4), 'dpi').toBe(300);
});
