// @vitest-environment jsdom
import { afterEach, expect, it, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { IDLE_MS, releaseWhenIdle } from './idleTour.ts';
import { tourSession } from './tourSession.ts';

const bridge = vi.hoisted(() => ({ invokeMain: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => bridge);
vi.mock('../../../ui/index.ts', () => ({}));
afterEach(() => {
  tourSession.close();
  vi.useRealTimers();
});

it('releases a tour that nobody uses, and opens it again with the next input', async () => {
  vi.useFakeTimers();
  const project = { ...createEmptyVrProject('Loft'), personalSource: { userId: 'ann', revision: 1, assetIds: {} } };
  bridge.invokeMain.mockResolvedValue({ success: true, project, readOnly: false });
  tourSession.open({ project, readOnly: false });
  const stop = releaseWhenIdle();
  await vi.advanceTimersByTimeAsync(IDLE_MS - 1);
  dispatchEvent(new Event('keydown'));
  await vi.advanceTimersByTimeAsync(IDLE_MS - 1);
  expect(bridge.invokeMain).not.toHaveBeenCalled();

  await vi.advanceTimersByTimeAsync(1);
  const released = { action: 'release', projectId: project.id };
  expect(bridge.invokeMain.mock.calls).toEqual([['vr-builder:team-source', released]]);
  expect(tourSession.store.getState().source.readOnly).toBe(true);

  dispatchEvent(new Event('pointermove'));
  await vi.advanceTimersByTimeAsync(0);
  expect(bridge.invokeMain).toHaveBeenLastCalledWith('vr-builder:load-project', { projectId: project.id });
  expect(tourSession.store.getState().source.readOnly).toBe(false);
  stop();
});
