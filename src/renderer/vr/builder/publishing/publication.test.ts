import { afterEach, expect, it, vi } from 'vitest';
import { cancelPublication, publication, startPublication } from './publication.ts';

const bridge = vi.hoisted(() => ({ invokeMain: vi.fn(), onMainEvent: () => () => {} }));
vi.mock('../../../bridge/index.ts', () => bridge);
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));
afterEach(() => void vi.useRealTimers());

it('repeats a request to cancel until the main process accepts it', async () => {
  vi.useFakeTimers();
  let finish = (_answer: object) => {};
  const answers = [false, false, true];
  bridge.invokeMain.mockImplementation((channel: string) => {
    if (channel !== 'vr-builder:publish-v2-cancel') return new Promise((resolve) => (finish = resolve));
    return Promise.resolve({ success: true, cancelRequested: answers.shift() });
  });
  const publishing = startPublication({ projectId: 'vr_project_1', slug: 'loft', months: 1, mode: 'new' });
  await vi.advanceTimersByTimeAsync(0);
  const canceling = cancelPublication();
  await vi.advanceTimersByTimeAsync(5_000);
  await canceling;
  expect(answers).toEqual([]);
  finish({ success: false, code: 'vr_publish_cancelled' });
  await publishing;
  expect(publication.getState()).toEqual({ status: 'idle' });
});
