// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { exportFrames } from './frameExport.ts';

vi.mock('../../bridge/index.ts', () => ({ invokeMain: async () => ({ success: true, base64: '' }) }));
vi.mock('../../platform/downloads/downloadActivity.ts', () => ({ saveDownload: async () => ({ success: true }) }));
vi.mock('../../platform/closing/holdWindowDuring.ts', () => ({ holdWindowDuring: (work: unknown) => work }));
vi.mock('./pageStyles.ts', () => ({ pageStyles: async () => '' }));

test('exports frames at their current place, without those that a colleague has deleted', async () => {
  const frame = (id: string, x: number) => ({ id, x, y: 0, width: 100, height: 100, node: { id, data: {} } }) as never;
  const board = new Map<string, never>([['kitchen', frame('kitchen', 500)]]);
  const show = vi.fn(() => document.createElement('div'));
  await exportFrames({
    frames: [frame('kitchen', 0), frame('bathroom', 200)],
    find: (id) => board.get(id),
    options: { format: 'pdf', background: 'white', footer: false },
    projectName: 'House',
    unnamed: 'Frame',
    show,
    tell: () => {},
    signal: new AbortController().signal,
  });
  expect(show.mock.calls).toEqual([[expect.objectContaining({ id: 'kitchen', x: 500 }), expect.any(Number)]]);
});
